import { validBranchName } from './branches.js';
import { fetchFailure } from './fetch.js';
import { aheadBehind, localRef, originRef } from './refs.js';
import { repository } from './repository.js';
import { NETWORK_TIMEOUT_MS, refusalOf, runRaw } from './run.js';

/** Pushes the branch under its own name, never by force, and sets its upstream. */
export async function pushBranch(folder: string, branch: string): Promise<{ branch: string }> {
  const repo = await repository(folder);
  if (!repo || !(await validBranchName(repo.root, branch))) throw new Error('Unknown branch.');
  const refspec = `${localRef(branch)}:${localRef(branch)}`;
  const pushed = await runRaw('git', repo.root, ['push', '-u', 'origin', refspec], { timeLimit: NETWORK_TIMEOUT_MS });
  const readOrigin = () => fetchFailure(repo, `+${localRef(branch)}:${originRef(branch)}`);
  if (!pushed.ok) {
    if (pushed.stderr.includes('[rejected]')) await readOrigin(); // a colleague was faster; the task shows by how many commits
    throw new Error(refusalOf('push', pushed));
  }
  // Git records the push only for branches that the clone follows. A shallow clone, for example, follows only the default one.
  const { ahead } = await aheadBehind(repo.root, localRef(branch), originRef(branch));
  if (ahead !== 0) await readOrigin();
  return { branch };
}
