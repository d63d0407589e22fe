import { existsSync } from 'node:fs';
import { readFile, realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { localRef } from './refs.js';
import { mainRootOf } from './repository.js';
import { git, gitErrorLine, linesOf, run, runRaw } from './run.js';

const WORKTREES_SUFFIX = '-worktrees';
const BRANCH_LINE = 'branch refs/heads/';

/** An entry in git's list. The worktree itself may no longer exist: see `worktreeOf`. */
export interface Worktree {
  path: string;
  /** Null if its HEAD is detached. */
  branch: string | null;
  /** Git never forgets a locked worktree, which may be on a disk that is not connected. */
  locked: boolean;
}

/** The folder beside a checkout with its task worktrees. */
export const worktreesFolder = (checkout: string): string => join(dirname(checkout), basename(checkout) + WORKTREES_SUFFIX);

/** The git folder that all worktrees of a repository share. Fails with git's last error line. */
export const commonFolderOf = async (root: string): Promise<string> =>
  resolve(root, await git(root, ['rev-parse', '--git-common-dir']));

/** The main checkout comes first. Fails with git's last error line. */
export async function listWorktrees(root: string): Promise<Worktree[]> {
  const listing = await git(root, ['worktree', 'list', '--porcelain']);
  return listing.split(/(?:\r?\n){2}/).map(block => {
    const [first = '', ...lines] = linesOf(block);
    return {
      path: resolve(first.replace(/^worktree /, '')),
      branch: lines.find(line => line.startsWith(BRANCH_LINE))?.slice(BRANCH_LINE.length) ?? null,
      locked: lines.some(line => /^locked\b/.test(line)),
    };
  });
}

/** The git folder that a worktree's `.git` file names; null for any other folder. */
async function repositoryLink(folder: string): Promise<string | null> {
  const text = await readFile(join(folder, '.git'), 'utf8').catch(() => '');
  const [, target] = /^gitdir: (.+)/.exec(text) ?? [];
  return target ? resolve(folder, target.trim()) : null;
}

/** Whether the worktree has lost its repository, because that or a folder above it was renamed. */
async function isCutOff(folder: string): Promise<boolean> {
  const link = await repositoryLink(folder);
  return link !== null && !existsSync(link);
}

/** Connects a worktree with its repository again, but not in a copy of it: git would take over the original's worktrees. */
async function reconnect(root: string, commonFolder: string, listed: Worktree[], folder: string): Promise<void> {
  const links = await Promise.all(listed.map(({ path }) => repositoryLink(path)));
  const elsewhere = links.some(link => link !== null && existsSync(link) && dirname(dirname(link)) !== commonFolder);
  if (!elsewhere) await run('git', root, ['worktree', 'repair', folder]);
}

/**
 * Whether the branch is checked out in this folder. Git still lists a deleted worktree, even if a program has created its folder
 * again for a cache. Fails if git gives no answer, since the branch would otherwise be checked out twice.
 */
async function isCheckoutOf(folder: string, commonFolder: string, branch: string): Promise<boolean> {
  if (!existsSync(join(folder, '.git'))) return false;
  const args = ['rev-parse', '--git-common-dir', '--symbolic-full-name', 'HEAD'];
  const { ok, stdout, stderr } = await runRaw('git', folder, args);
  if (!ok && /not a git repository/.test(stderr)) return false;
  if (!ok) throw new Error(gitErrorLine(stderr));
  const [shared = '', head] = linesOf(stdout);
  return head === localRef(branch) && (await realpath(resolve(folder, shared))) === (await realpath(commonFolder));
}

/** The folder in which the branch is checked out; null if there is none, or git does not work there. */
export async function worktreeOf(root: string, branch: string): Promise<string | null> {
  const [listed, commonFolder] = await Promise.all([listWorktrees(root), commonFolderOf(root)]);
  const besideRepository = worktreesFolder(mainRootOf(root, commonFolder));
  for (const { path } of listed.filter(worktree => worktree.branch === branch)) {
    // If a folder above both was renamed, the worktree is still beside the repository.
    for (const folder of new Set([path, join(besideRepository, basename(path))])) {
      if (await isCutOff(folder)) await reconnect(root, commonFolder, listed, folder);
      if (await isCheckoutOf(folder, commonFolder, branch)) return folder;
    }
  }
  return null;
}

/** The files in which git stores the branch during a rebase or a bisect. */
const LEFT_BRANCH_FILES = ['rebase-merge/head-name', 'rebase-apply/head-name', 'BISECT_START'];

/** The folder in which the branch is in the middle of a rebase or a bisect. Git lists that worktree without a branch. */
export async function unfinishedAt(root: string, branch: string): Promise<string | null> {
  const [listed, commonFolder] = await Promise.all([listWorktrees(root), commonFolderOf(root)]);
  for (const { path } of listed.filter(worktree => worktree.branch === null)) {
    const gitFolder = (await repositoryLink(path)) ?? commonFolder;
    const notes = LEFT_BRANCH_FILES.map(file => readFile(join(gitFolder, file), 'utf8').catch(() => ''));
    const isLeft = (await Promise.all(notes)).some(note => [localRef(branch), branch].includes(note.trim()));
    // For a submodule, git lists its git folder instead of the checkout.
    if (isLeft) return path === commonFolder ? mainRootOf(root, commonFolder) : path;
  }
  return null;
}
