// Which agents a task has, and whether the user may change them. Only the desktop server has agents: tasks of v4 have none.
import { fetchTaskAgent, fetchTaskAgentRights, fetchTaskAgents, fetchTaskQaAgents, setTaskAgent } from '../../api/agent-board.js';
import type { TaskAgent } from '../../api/agent-board-records.js';
import { onPageEvent, tellPage } from '../../api/page-events.js';
import { FRESH_MS } from '../../api/renewal.js';
import type { Source } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { SOURCE_V4 } from '#contract/data.js';
import { BatchedLookup, useLookup } from './batched-lookup.js';

const AGENT_RIGHTS_TTL_MS = 300_000;
export const TASK_AGENT_CHANGED_EVENT = 'qv:task-agent-changed';
export const TASK_AGENT_NO_RIGHTS_MESSAGE =
  'Your role cannot edit this task, so you cannot assign an agent or start agent work on it.';

interface TaskAgents {
  agent: TaskAgent | null;
  qaAgent: TaskAgent | null;
}

const agentOf = (entry: TaskAgents | undefined) => entry?.agent ?? null;
const qaAgentOf = (entry: TaskAgents | undefined) => entry?.qaAgent ?? null;

const agents: BatchedLookup<TaskAgents> = new BatchedLookup(async ids => {
  const qa = fetchTaskQaAgents(ids).catch(() => null);
  const [dev, qaAgents] = await Promise.all([fetchTaskAgents(ids), qa]);
  return id => ({
    agent: dev[id] ?? null,
    qaAgent: qaAgents ? (qaAgents[id] ?? null) : qaAgentOf(agents.get(id)),
  });
}, FRESH_MS);
onPageEvent(TASK_AGENT_CHANGED_EVENT, () => agents.outdate());

const rights = new BatchedLookup<boolean>(async ids => {
  const allowed = await fetchTaskAgentRights(ids);
  return id => allowed[id] === true;
}, AGENT_RIGHTS_TTL_MS);

const NO_IDS: readonly number[] = [];
const rightOf = (entry: boolean | undefined) => entry;
const asked = (taskIds: readonly number[], source: Source) => (source === SOURCE_V4 ? NO_IDS : taskIds);

export type TaskAgentMap = ReadonlyMap<number, TaskAgent | null>;

/** The agents by task id. There is no entry for a task without an agent, for tasks of v4, or before the answer. */
export const useTaskAgents = (taskIds: readonly number[], source: Source): TaskAgentMap =>
  useLookup(agents, asked(taskIds, source), agentOf);
export const useTaskQaAgents = (taskIds: readonly number[], source: Source): TaskAgentMap =>
  useLookup(agents, asked(taskIds, source), qaAgentOf);

/** Whether the user may change the agent of each task; nothing until it is known. */
export const useTaskAgentRights = (taskIds: readonly number[], source: Source): ReadonlyMap<number, boolean | undefined> =>
  useLookup(rights, asked(taskIds, source), rightOf);

/** True until the server says otherwise; it checks again on saving. */
export function useCanEditTaskAgent(taskId: number, source: Source): boolean {
  return useTaskAgentRights([taskId], source).get(taskId) !== false;
}

/** Null removes the agent. */
export async function assignTaskAgent(
  { id, uniq_id }: Pick<TaskDetail, 'id' | 'uniq_id'>,
  profileId: number | null,
): Promise<void> {
  const profile = await setTaskAgent(uniq_id, profileId);
  tellPage(TASK_AGENT_CHANGED_EVENT, uniq_id);
  // Shown at once; the next lookup completes it.
  agents.set(id, {
    agent: profile && { id: profile.id, name: profile.name, cli: profile.cli, kind: profile.kind, assigned: true },
    qaAgent: qaAgentOf(agents.get(id)),
  });
}

/** False when the task had an agent already. */
export async function assignTaskAgentIfUnset(task: Pick<TaskDetail, 'id' | 'uniq_id'>, profileId: number): Promise<boolean> {
  if (await fetchTaskAgent(task.uniq_id)) return false;
  await assignTaskAgent(task, profileId);
  return true;
}
