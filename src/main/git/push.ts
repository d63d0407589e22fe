import { takeInCommand } from '../../contract/taskgit.js';
import { validBranchName } from './branches.js';
import { fetchFailure } from './fetch.js';
import { aheadBehind, localRef, originRef } from './refs.js';
import { repository } from './repository.js';
import { NETWORK_TIMEOUT_MS, gitErrorLine, run } from './run.js';

/** Git's words depend on whether it knows the commits that are missing here. */
const LACKS_COMMITS = /^ ! \[rejected\] .*\((fetch first|non-fast-forward)\)$/m;

function pushFailure(branch: string, stderr: string): Error {
  if (!LACKS_COMMITS.test(stderr)) return new Error(gitErrorLine(stderr) || 'git push failed');
  return new Error(`Origin has commits of ${branch} that are missing here. Take them in first: ${takeInCommand(branch)}`);
}

/** Pushes the branch under its own name, never by force, and makes origin's copy its upstream. */
export async function pushBranch(folder: string, branch: string): Promise<{ branch: string }> {
  const repo = await repository(folder);
  if (!repo || !(await validBranchName(repo.root, branch))) throw new Error('Unknown branch.');
  const refspec = `${localRef(branch)}:${localRef(branch)}`;
  const { ok, stderr } = await run('git', repo.root, ['push', '-u', 'origin', refspec], NETWORK_TIMEOUT_MS);
  if (!ok) throw pushFailure(branch, stderr);
  // Git notes the push only for branches that the clone follows. A shallow clone, for one, follows no other than the default.
  const { ahead } = await aheadBehind(repo.root, localRef(branch), originRef(branch));
  if (ahead !== 0) await fetchFailure(repo, `+${localRef(branch)}:${originRef(branch)}`);
  return { branch };
}
