// Agents and workspace apps as entries of a list that starts them.
import { counted } from '#contract/counted.js';
import type { AgentTool, WorkspaceTool } from '#contract/tools.js';
import { AgentIcon } from './AgentIcon.js';
import type { CommandEntry } from '../search/CommandSections.js';

export const agentEntry = ({ id, name, vendor, bin }: AgentTool, onSelect: () => void): CommandEntry => ({
  id: `agent-${id}`,
  label: name,
  hint: vendor,
  keywords: [bin, 'agent'],
  icon: <AgentIcon id={id} />,
  onSelect,
});

export const workspaceEntry = ({ id, name, mode }: WorkspaceTool, onSelect: () => void): CommandEntry => ({
  id: `workspace-${id}`,
  label: name,
  hint: mode === 'terminal' ? 'In a tab' : 'Own window',
  keywords: ['workspace'],
  icon: <AgentIcon id={id} />,
  onSelect,
});

/** One line that cannot be chosen; none when every agent is installed. */
export function missingAgents(agents: readonly AgentTool[]): CommandEntry[] {
  const missing = agents.filter(({ installed }) => !installed).length;
  if (missing === 0) return [];
  return [
    {
      id: 'agents-missing',
      label: `${counted(missing, 'more agent')} supported`,
      icon: <span className="size-4" />,
      disabled: true,
      muted: true,
      onSelect: () => {},
    },
  ];
}
