import { existsSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { git, linesOf } from './run.js';

const WORKTREES_SUFFIX = '-worktrees';
const BRANCH_LINE = 'branch refs/heads/';

export interface Worktree {
  path: string;
  /** Null when its HEAD is detached. */
  branch: string | null;
  /** Git goes on listing a worktree whose folder was deleted. */
  exists: boolean;
}

/** The folder beside a checkout that holds its task worktrees. */
export const worktreesFolder = (checkout: string): string => join(dirname(checkout), basename(checkout) + WORKTREES_SUFFIX);

/** The main checkout comes first. Fails with git's last error line. */
export async function listWorktrees(root: string): Promise<Worktree[]> {
  const listing = await git(root, ['worktree', 'list', '--porcelain']);
  return listing.split(/(?:\r?\n){2}/).map(block => {
    const [first = '', ...lines] = linesOf(block);
    const path = resolve(first.replace(/^worktree /, ''));
    const branch = lines.find(line => line.startsWith(BRANCH_LINE))?.slice(BRANCH_LINE.length) ?? null;
    return { path, branch, exists: existsSync(path) };
  });
}

/** The folder in which the branch is checked out. Never fails. */
export async function worktreeOf(root: string, branch: string): Promise<string | null> {
  const worktrees = await listWorktrees(root).catch(() => []);
  return worktrees.find(worktree => worktree.exists && worktree.branch === branch)?.path ?? null;
}
