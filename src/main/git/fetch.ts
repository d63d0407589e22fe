import type { RepositoryFacts } from '../../contract/taskgit.js';
import { createKeyedQueue } from '../../system/keyed-queue.js';
import { repository } from './repository.js';
import { NETWORK_TIMEOUT_MS, gitErrorLine, run } from './run.js';

/** Of two fetches at once, one fails to lock the refs that the other updates. */
const oneFetchAtATime = createKeyedQueue();

/** Fetches one refspec, or all of origin. Answers why that failed, or null. */
export async function fetchFailure({ root, mainRoot }: RepositoryFacts, refspec?: string): Promise<string | null> {
  const args = ['fetch', 'origin', refspec ?? '--prune'];
  const { ok, stderr } = await oneFetchAtATime(mainRoot, () => run('git', root, args, NETWORK_TIMEOUT_MS));
  return ok ? null : gitErrorLine(stderr) || 'git fetch failed';
}

/** Whether origin was fetched. Never fails. */
export async function fetchOrigin(folder: string | null): Promise<boolean> {
  const repo = await repository(folder);
  return repo !== null && repo.remoteUrl !== null && (await fetchFailure(repo)) === null;
}
