import type { BranchList } from '../../contract/taskgit.js';
import { linesOf, run } from './run.js';

const MAX_BRANCHES = 300;

/** Git accepts "@{-1}" too, and prints the name of the branch that it stands for. */
export async function validBranchName(folder: string, name: string): Promise<boolean> {
  if (!name || name.startsWith('-')) return false;
  const { ok, stdout } = await run('git', folder, ['check-ref-format', '--branch', name]);
  return ok && stdout === name;
}

/** The one with the newest commit first. */
async function namesUnder(root: string, prefix: string): Promise<string[]> {
  const { ok, stdout } = await run('git', root, ['for-each-ref', '--sort=-committerdate', '--format=%(refname)', prefix]);
  return ok ? linesOf(stdout).map(ref => ref.slice(prefix.length)) : [];
}

export const originBranches = async (root: string): Promise<string[]> =>
  (await namesUnder(root, 'refs/remotes/origin/')).filter(name => name !== 'HEAD');

/** "HEAD" when it is detached; null in a repository without commits. */
export async function currentBranch(root: string, timeLimit?: number): Promise<string | null> {
  const { ok, stdout } = await run('git', root, ['rev-parse', '--symbolic-full-name', 'HEAD'], timeLimit);
  return ok ? stdout.replace(/^refs\/heads\//, '') : null;
}

export async function branches(root: string): Promise<BranchList> {
  const [local, remote, current] = await Promise.all([
    namesUnder(root, 'refs/heads/'),
    originBranches(root),
    currentBranch(root),
  ]);
  return { local: local.slice(0, MAX_BRANCHES), remote: remote.slice(0, MAX_BRANCHES), current };
}
