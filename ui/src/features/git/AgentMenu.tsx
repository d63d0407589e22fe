/*
 * Draws a button with a menu of agents and hands the picked one to the caller. The answer of
 * useTools is filtered to the agents that are installed and take a prompt as an argument, and that
 * list fills the menu and decides whether the button can be used.
 */
import { ChevronDown } from 'lucide-react';
import { agentHas } from '#contract/agent-tools.js';
import type { AgentTool } from '#contract/tools.js';
import { useTools } from '../../api/tools.js';
import { Button } from '../../kit/button.js';
import { Menu } from '../../kit/menu.js';
import { AgentBoardIcon } from '../../shared/agents/agent-board-icon.js';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';

const NO_AGENT = 'Install Claude Code, Codex, Cursor Agent or OpenCode to send work to an agent';

interface AgentMenuProps {
  label: string;
  /** The chosen agent is starting. */
  busy?: boolean;
  onPick: (agent: AgentTool) => void;
}

/** The installed agents that can start with a prompt. The caller starts the chosen one. */
export function AgentMenu({ label, busy = false, onPick }: AgentMenuProps) {
  const tools = useTools();
  // Until the tools are known, this list is empty as well. The button is then disabled, but it
  // gets no advice to install an agent, because the title also requires `tools`.
  const agents = tools?.agents.filter(({ id, installed }) => installed && agentHas(id, 'promptArg')) ?? [];
  return (
    <Menu.Root>
      <Menu.Trigger asChild disabled={agents.length === 0 || busy}>
        <Button
          size="sm"
          busy={busy}
          icon={<AgentBoardIcon />}
          trailing={<ChevronDown className="size-3" />}
          title={tools && agents.length === 0 ? NO_AGENT : undefined}
        >
          {label}
        </Button>
      </Menu.Trigger>
      <Menu.Content align="start">
        {agents.map(agent => (
          <Menu.Item key={agent.id} icon={<AgentIcon id={agent.id} />} onSelect={() => onPick(agent)}>
            {agent.name}
          </Menu.Item>
        ))}
      </Menu.Content>
    </Menu.Root>
  );
}
