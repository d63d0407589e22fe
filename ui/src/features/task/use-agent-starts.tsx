import type { AgentTool } from '#contract/tools.js';
import type { AgentProfile } from '../../api/agent-board-records.js';
import { sentenceOf } from '../../api/sentence.js';
import { isV4 } from '../../api/source.js';
import { taskKeyOf } from '../../api/tasks.js';
import { useTools } from '../../api/tools.js';
import { toast } from '../../kit/toaster.js';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';
import { profileIconId } from '../../shared/agents/agent-icons.js';
import { QA_KIND, useAgentProfiles } from '../../shared/agents/agent-profiles.js';
import type { CommandEntry } from '../../shared/search/CommandSections.js';
import { launchTaskAgent, moveToInProgress, openToolForTask, startAgentOnTask, startOnce } from '../agent-work/index.js';
import { modelLabel } from '../../shared/agents/models.js';
import {
  assignTaskAgentIfUnset,
  TASK_AGENT_NO_RIGHTS_MESSAGE,
  useCanEditTaskAgent,
  useTaskAgents,
} from '../../shared/agents/task-agents.js';
import { agentEntry, missingAgents, workspaceEntry } from '../../shared/agents/tool-entries.js';
import type { TaskDetail } from '../../api/task-detail.js';

/** The profile that an agent tool starts with when the user has chosen none. */
function profileFor(toolId: string, profiles: readonly AgentProfile[]): AgentProfile | undefined {
  const own = profiles.filter(({ cli, kind }) => cli === toolId && kind !== QA_KIND);
  return own.find(profile => profile.is_builtin) ?? own[0];
}

async function startProfile(task: TaskDetail, profile: AgentProfile): Promise<void> {
  try {
    await launchTaskAgent({ task, purpose: 'work', profile });
  } catch (e) {
    toast.error(sentenceOf(e));
    return;
  }
  toast.success(`${profile.name} started on ${taskKeyOf(task)}`);
  await moveToInProgress(task);
  if (isV4(task)) return;
  try {
    await assignTaskAgentIfUnset(task, profile.id);
  } catch (e) {
    toast.error(`Could not set ${profile.name} as the task's agent: ${sentenceOf(e)}`);
  }
}

async function startTool<Tool>(
  start: (tool: Tool, task: TaskDetail) => Promise<void>,
  tool: Tool,
  task: TaskDetail,
): Promise<void> {
  try {
    await start(tool, task);
  } catch (e) {
    toast.error(sentenceOf(e));
    return;
  }
  await moveToInProgress(task);
}

/** Everything that can be started on a task, and the task's own agent when it is ready to go. */
export function useAgentStarts(task: TaskDetail) {
  const { agents = [], workspaces = [] } = useTools() ?? {};
  const profiles = useAgentProfiles();
  const agent = useTaskAgents([task.id], task.source).get(task.id);
  const mayStart = useCanEditTaskAgent(task.id, task.source);

  // An agent that only worked on the task, without being assigned, is not its own agent.
  const own = agent?.assigned === false ? undefined : profiles.find(({ id }) => id === agent?.id);
  const installed = agents.filter(agent => agent.installed);
  const ready = installed.some(({ id }) => id === own?.cli);
  const refusal = mayStart ? undefined : TASK_AGENT_NO_RIGHTS_MESSAGE;

  const once = (start: () => Promise<void>) => void startOnce(`task-${task.source}-${task.id}`, start);

  const ownEntry = (profile: AgentProfile): CommandEntry => ({
    id: `assigned-${profile.id}`,
    label: `${profile.name} (assigned)`,
    hint: refusal ?? (ready ? modelLabel(profile.model) || 'Assigned to this task' : 'Its CLI is not installed here'),
    keywords: ['assigned', profile.cli ?? '', profile.model ?? ''],
    icon: <AgentIcon id={profileIconId(profile)} />,
    disabled: !mayStart || !ready,
    onSelect: () => once(() => startProfile(task, profile)),
  });
  const startAgent = (tool: AgentTool) => {
    const profile = isV4(task) ? undefined : profileFor(tool.id, profiles);
    once(() => (profile ? startProfile(task, profile) : startTool(startAgentOnTask, tool, task)));
  };
  const sections: CommandEntry[][] = [
    own ? [ownEntry(own)] : [],
    installed.map(tool => ({
      ...agentEntry(tool, () => startAgent(tool)),
      ...(refusal && { hint: refusal, disabled: true }),
    })),
    workspaces
      .filter(tool => tool.installed)
      .map(tool => workspaceEntry(tool, () => once(() => startTool(openToolForTask, tool, task)))),
    missingAgents(agents),
  ];
  return {
    own: own && mayStart && ready ? { profile: own, start: () => once(() => startProfile(task, own)) } : null,
    sections,
  };
}
