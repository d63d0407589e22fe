/*
 * Gathers what can be started on a task into sections for a command list. It joins the tools of
 * this computer, the user's agent profiles, the agent recorded for the task and the right to
 * change that task. Lack of rights disables the agents but leaves the workspaces usable. The
 * task's own agent is also returned separately, for a direct start, but only when it could really
 * run.
 */
import { isolated } from '#contract/text.js';
import type { AgentProfile } from '../../api/agent-board-records.js';
import { useTools } from '../../api/tools.js';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';
import { profileIconId } from '../../shared/agents/agent-icons.js';
import { useAgentProfiles } from '../../shared/agents/agent-profiles.js';
import type { CommandEntry } from '../../shared/search/CommandSections.js';
import { openToolForTask, startAgentOnTask, startProfileOnTask } from '../agent-work/index.js';
import { modelLabel } from '../../shared/agents/models.js';
import { TASK_AGENT_NO_RIGHTS_MESSAGE, useCanEditTaskAgent, useTaskAgents } from '../../shared/agents/task-agents.js';
import { agentEntry, missingAgents, workspaceEntry } from '../../shared/agents/tool-entries.js';
import type { TaskDetail } from '../../api/task-detail.js';

/** Everything that can be started on a task, and the task's own agent if it is ready. */
export function useAgentStarts(task: TaskDetail) {
  const tools = useTools();
  // Until the tools have loaded, both lists are empty, and only the task's own agent can have an
  // entry.
  const { agents = [], workspaces = [] } = tools ?? {};
  const profiles = useAgentProfiles();
  const agent = useTaskAgents([task.id], task.source).get(task.id);
  const mayStart = useCanEditTaskAgent(task.id, task.source);

  // An agent that has worked on the task without being assigned to it is not the task's own.
  const own = agent?.assigned === false ? undefined : profiles.find(({ id }) => id === agent?.id);
  const installed = agents.filter(agent => agent.installed);
  // Stays false while there is no own agent, since no tool has an undefined id.
  const ready = installed.some(({ id }) => id === own?.cli);
  const refusal = mayStart ? undefined : TASK_AGENT_NO_RIGHTS_MESSAGE;

  // Does nothing without an own agent. The promise is dropped on purpose, so callers cannot wait
  // for the start.
  const start = () => own && void startProfileOnTask(own.id, task);
  const ownEntry = (profile: AgentProfile): CommandEntry => ({
    id: `assigned-${profile.id}`,
    label: `${isolated(profile.name)} (assigned)`,
    hint: refusal ?? (ready || !tools ? modelLabel(profile.model) || 'Assigned to this task' : 'Its CLI is not installed here'),
    keywords: ['assigned', profile.cli ?? '', profile.model ?? ''],
    icon: <AgentIcon id={profileIconId(profile)} />,
    disabled: !mayStart || !ready,
    onSelect: start,
  });
  // The refusal is spread after the entry so that it replaces the tool's own hint. Workspaces do
  // not get it.
  const sections: CommandEntry[][] = [
    own ? [ownEntry(own)] : [],
    installed.map(tool => ({
      ...agentEntry(tool, () => void startAgentOnTask(tool, task)),
      ...(refusal && { hint: refusal, disabled: true }),
    })),
    workspaces.filter(tool => tool.installed).map(tool => workspaceEntry(tool, () => void openToolForTask(tool, task))),
    missingAgents(agents),
  ];
  // The own agent is null if none is assigned, if the user has no rights, or if its tool is not
  // installed or not yet known.
  return {
    own: own && mayStart && ready ? { profile: own, start } : null,
    sections,
  };
}
