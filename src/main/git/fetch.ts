import type { RepositoryFacts } from '../../contract/taskgit.js';
import { createKeyedQueue } from '../../contract/keyed-queue.js';
import { ORIGIN_HEAD, localRef, originRef, refExists } from './refs.js';
import { repository } from './repository.js';
import { NETWORK_TIMEOUT_MS, gitErrorLine, run } from './run.js';

/** If two fetches run at once, one of them cannot lock the refs. */
const oneFetchAtATime = createKeyedQueue();

/** Finds out origin's default branch. A clone does not know it after it was renamed, or if the clone was set up by hand. */
async function learnDefaultBranch(root: string): Promise<void> {
  if (await refExists(root, ORIGIN_HEAD)) return;
  const { stdout } = await run('git', root, ['ls-remote', '--symref', 'origin', 'HEAD'], NETWORK_TIMEOUT_MS);
  const [, name] = /^ref: refs\/heads\/(\S+)\tHEAD$/m.exec(stdout) ?? [];
  if (!name) return;
  const copy = originRef(name);
  // A clone of a single branch may follow another one.
  if (!(await refExists(root, copy)))
    await run('git', root, ['fetch', 'origin', `+${localRef(name)}:${copy}`], NETWORK_TIMEOUT_MS);
  if (await refExists(root, copy)) await run('git', root, ['symbolic-ref', ORIGIN_HEAD, copy]);
}

/** Fetches one refspec, or everything that the clone follows. Returns why that failed, or null. */
export function fetchFailure(
  { root, mainRoot }: RepositoryFacts,
  refspec?: string,
  alsoFollow: readonly string[] = [],
): Promise<string | null> {
  const following = alsoFollow.flatMap(name => ['-c', `remote.origin.fetch=+${localRef(name)}*:${originRef(name)}*`]);
  return oneFetchAtATime(mainRoot, async () => {
    const args = [...following, 'fetch', 'origin', refspec ?? '--prune'];
    const { ok, stderr } = await run('git', root, args, NETWORK_TIMEOUT_MS);
    if (!ok) return gitErrorLine(stderr) || 'git fetch failed';
    if (!refspec) await learnDefaultBranch(root);
    return null;
  });
}

/**
 * Returns whether origin was fetched. Never fails. A clone of a single branch also gets the branches whose names begin with one
 * of `alsoFollow`, such as a task's that a colleague may have pushed.
 */
export async function fetchOrigin(folder: string | null, ...alsoFollow: string[]): Promise<boolean> {
  const repo = await repository(folder);
  return repo !== null && repo.remoteUrl !== null && (await fetchFailure(repo, undefined, alsoFollow)) === null;
}
