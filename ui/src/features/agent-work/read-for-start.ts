import type { AgentProfile } from '../../api/agent-board-records.js';
import { sentenceOf } from '../../api/sentence.js';
import { isV4 } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { fetchTaskDetail } from '../../api/tasks.js';
import { loadActiveProfiles } from '../../shared/agents/agent-profiles.js';

export type TaskRef = Pick<TaskDetail, 'id' | 'source'>;

/** Fails without an answer, since the profile may contain rules such as never to push to the main branch. */
async function loadProfiles(): Promise<AgentProfile[]> {
  try {
    return (await loadActiveProfiles()).filter(({ cli }) => cli);
  } catch (e) {
    throw new Error(`Could not load the agents' instructions: ${sentenceOf(e)}`, { cause: e });
  }
}

/**
 * Loads the task and the profiles that have an agent tool, since the data on a screen may be hours old. Agents have no profiles
 * for tasks of v4.
 */
export async function readForStart({ id, source }: TaskRef): Promise<{ task: TaskDetail; profiles: AgentProfile[] }> {
  const [task, profiles] = await Promise.all([fetchTaskDetail(id, source), isV4({ source }) ? [] : loadProfiles()]);
  return { task, profiles };
}
