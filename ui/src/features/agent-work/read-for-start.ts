import type { AgentProfile } from '../../api/agent-board-records.js';
import { sentenceOf } from '../../api/sentence.js';
import { isV4 } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { fetchTaskDetail } from '../../api/tasks.js';
import { loadActiveProfiles } from '../../shared/agents/agent-profiles.js';

export type TaskRef = Pick<TaskDetail, 'id' | 'source'>;

/** Without an answer nobody knows what the agent must not do: its profile may say never to push to the main branch. */
async function loadProfiles(): Promise<AgentProfile[]> {
  try {
    return (await loadActiveProfiles()).filter(({ cli }) => cli);
  } catch (e) {
    throw new Error(`Could not load the agents' instructions: ${sentenceOf(e)}`, { cause: e });
  }
}

/**
 * The task and the profiles with an agent tool, as the servers have them now: what a screen shows may be from this morning.
 * Agents have no profiles for tasks of v4.
 */
export async function readForStart({ id, source }: TaskRef): Promise<{ task: TaskDetail; profiles: AgentProfile[] }> {
  const [task, profiles] = await Promise.all([fetchTaskDetail(id, source), isV4({ source }) ? [] : loadProfiles()]);
  return { task, profiles };
}
