import { validBranchName } from './branches.js';
import { localRef } from './refs.js';
import { repository } from './repository.js';
import { NETWORK_TIMEOUT_MS, git } from './run.js';

/** Pushes the branch under its own name, never by force, and makes origin's copy its upstream. */
export async function pushBranch(folder: string, branch: string): Promise<{ branch: string }> {
  const repo = await repository(folder);
  if (!repo || !(await validBranchName(repo.root, branch))) throw new Error('Unknown branch.');
  await git(repo.root, ['push', '-u', 'origin', `${localRef(branch)}:${localRef(branch)}`], NETWORK_TIMEOUT_MS);
  return { branch };
}
