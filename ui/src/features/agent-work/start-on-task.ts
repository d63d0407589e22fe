// Starts an agent or a workspace app on a task for the user, and updates the task.
import { taskKeyOf } from '#contract/task.js';
import type { WorkspaceTool } from '#contract/tools.js';
import type { AgentProfile } from '../../api/agent-board-records.js';
import { sentenceOf } from '../../api/sentence.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { fetchTaskDetail, notifyTaskUpdated, startTaskIfNew } from '../../api/tasks.js';
import { toast, UNTIL_DISMISSED } from '../../kit/toaster.js';
import { QA_KIND } from '../../shared/agents/agent-profiles.js';
import { assignTaskAgentIfUnset } from '../../shared/agents/task-agents.js';
import { openTaskTerminal } from '../../shared/tabs/open-terminal.js';
import { userAsks, type Asked } from '../../shared/tabs/user-asks.js';
import { withRules } from './agent-brief.js';
import { launchTaskAgent, profileWithId, startProfile, type Started } from './launch-task-agent.js';
import { readForStart, type TaskRef } from './read-for-start.js';
import { startOnce, taskStartKey } from './start-once.js';
import { taskStartPrompt } from './task-start-prompt.js';
import { agentWorkFolder, branchRuleIn, taskFolder } from './work-folder.js';

type ToolRef = Pick<WorkspaceTool, 'id' | 'name'>;

const titleFor = ({ name }: ToolRef, { case_no }: TaskDetail) => `${name} #${case_no}`;

/** The profile for an agent tool if the user has not chosen one. */
function profileFor(toolId: string, profiles: readonly AgentProfile[]): AgentProfile | undefined {
  const fitting = profiles.filter(({ cli, kind }) => cli === toolId && kind !== QA_KIND);
  return fitting.find(profile => profile.is_builtin) ?? fitting[0];
}

/** Changes the status of a task that gets an agent, unless somebody has changed it meanwhile. Never fails. */
async function moveToInProgress({ id, source }: TaskDetail): Promise<void> {
  try {
    const task = await fetchTaskDetail(id, source); // preparing the agent's folder may have taken minutes
    if (await startTaskIfNew(task)) notifyTaskUpdated(id, source);
  } catch (e) {
    toast.error(`The agent started, but the task could not be moved to In Progress: ${sentenceOf(e)}`);
  }
}

async function assignProfile(task: TaskDetail, { id, name }: AgentProfile): Promise<void> {
  try {
    await assignTaskAgentIfUnset(task, id);
  } catch (e) {
    toast.error(`Could not set ${name} as the task's agent: ${sentenceOf(e)}`);
  }
}

/** Shows in a message that the start is under way, and its result. Never fails. Does nothing during another start on the task. */
const putToWork = (ref: TaskRef, start: () => Promise<Started>): Promise<void> =>
  startOnce(taskStartKey(ref), async () => {
    const told = toast.loading('Starting...');
    try {
      const { task, profile } = await start();
      if (profile) toast.success(`${profile.name} started on ${taskKeyOf(task)}`, { id: told });
      else toast.dismiss(told);
      await moveToInProgress(task);
      if (profile) await assignProfile(task, profile);
    } catch (e) {
      toast.error(sentenceOf(e), { id: told, ...UNTIL_DISMISSED });
    }
  });

/** Starts the agent that the user has chosen by its name. */
export const startProfileOnTask = (profileId: number, ref: TaskRef): Promise<void> =>
  putToWork(ref, () => launchTaskAgent({ task: ref, choose: profileWithId(profileId), asked: userAsks(), purpose: 'work' }));

async function openWithShortPrompt(tool: ToolRef, task: TaskDetail, asked: Asked): Promise<void> {
  const folder = await agentWorkFolder(task);
  const prompt = withRules(taskStartPrompt(task, tool.name), branchRuleIn(folder), null);
  openTaskTerminal(task, { title: titleFor(tool, task), toolId: tool.id, cwd: folder.path, prompt, asked });
}

/** A simple start: the server records no agent, and the task is assigned to none. */
export const startToolOnTask = (tool: ToolRef, ref: TaskRef): Promise<void> =>
  putToWork(ref, async () => {
    const asked = userAsks();
    const task = await fetchTaskDetail(ref.id, ref.source);
    await openWithShortPrompt(tool, task, asked);
    return { task };
  });

/** Starts an agent tool with its profile on the server. Without a profile, the agent gets a short prompt. */
export const startAgentOnTask = (tool: ToolRef, ref: TaskRef): Promise<void> =>
  putToWork(ref, async () => {
    const asked = userAsks();
    const { task, profiles } = await readForStart(ref);
    const profile = profileFor(tool.id, profiles);
    if (profile) await startProfile(task, profile, { asked, purpose: 'work' });
    else await openWithShortPrompt(tool, task, asked);
    return { task, profile };
  });

export const openToolForTask = (tool: ToolRef & Pick<WorkspaceTool, 'mode'>, ref: TaskRef): Promise<void> =>
  putToWork(ref, async () => {
    const asked = userAsks();
    const task = await fetchTaskDetail(ref.id, ref.source);
    const cwd = await taskFolder(task);
    if (tool.mode === 'terminal') {
      const session = await window.qv.agentTaskSession(`qv-${task.case_no || task.uniq_id}`, task.uniq_id);
      openTaskTerminal(task, { title: titleFor(tool, task), toolId: tool.id, cwd, session, asked });
    } else await window.qv.launchExternal(tool.id, cwd);
    return { task };
  });

interface AgentRequest {
  title: string;
  prompt: string;
  /** The folder in which the task's branch is checked out, if known. */
  checkout: string | null;
  /** The task that the terminal links to, if it is not the one whose code the agent gets. */
  openFor?: Parameters<typeof openTaskTerminal>[0];
}

/** Starts an agent tool with one request about a task. Fails with a sentence for the user, and then no tab has opened. */
export async function startAgentWithRequest(tool: ToolRef, task: TaskDetail, request: AgentRequest): Promise<void> {
  const { title, prompt, checkout, openFor = task } = request;
  const asked = userAsks();
  const { path: cwd } = await agentWorkFolder(task, { known: checkout, needsCode: true });
  openTaskTerminal(openFor, { title, toolId: tool.id, cwd, prompt, asked });
}
