import type { BranchList } from '../../contract/taskgit.js';
import { git, linesOf, run } from './run.js';

/** Git would also accept "@{-1}", and print the name of the branch that it stands for. */
export async function validBranchName(folder: string, name: string): Promise<boolean> {
  if (!name || name.startsWith('-')) return false;
  const { ok, stdout } = await run('git', folder, ['check-ref-format', '--branch', name]);
  return ok && stdout === name;
}

/** The branch with the newest commit comes first. Fails with git's last error line. */
async function namesUnder(root: string, prefix: string): Promise<string[]> {
  const args = ['for-each-ref', '--format=%(refname)', prefix];
  // Sorting fails if the commit of a single branch is missing, although git still knows all names.
  const listing = await git(root, [...args, '--sort=-committerdate']).catch(() => git(root, args));
  return linesOf(listing).map(ref => ref.slice(prefix.length));
}

export const localBranches = (root: string): Promise<string[]> => namesUnder(root, 'refs/heads/');

export const originBranches = async (root: string): Promise<string[]> =>
  (await namesUnder(root, 'refs/remotes/origin/')).filter(name => name !== 'HEAD');

/** "HEAD" when detached; null in a repository without commits. */
export async function currentBranch(root: string, timeLimit?: number): Promise<string | null> {
  const { ok, stdout } = await run('git', root, ['rev-parse', '--symbolic-full-name', 'HEAD'], timeLimit);
  return ok ? stdout.replace(/^refs\/heads\//, '') : null;
}

/** Fails with git's last error line. */
export async function branches(root: string): Promise<BranchList> {
  const [local, remote, current] = await Promise.all([localBranches(root), originBranches(root), currentBranch(root)]);
  return { local, remote, current };
}
