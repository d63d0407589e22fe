import { existsSync } from 'node:fs';
import { readFile, realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { localRef } from './refs.js';
import { mainRootOf } from './repository.js';
import { git, gitErrorLine, linesOf, run, runRaw } from './run.js';

const WORKTREES_SUFFIX = '-worktrees';
const BRANCH_LINE = 'branch refs/heads/';

/** An entry of git's list. Whether the worktree is still there, `worktreeOf` finds out. */
export interface Worktree {
  path: string;
  /** Null when its HEAD is detached. */
  branch: string | null;
  /** Git never forgets it, as it may lie on a disk that is not connected. */
  locked: boolean;
}

/** The folder beside a checkout that holds its task worktrees. */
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

/** Where a worktree's `.git` file says that its repository keeps it. Null for any other folder. */
async function repositoryLink(folder: string): Promise<string | null> {
  const text = await readFile(join(folder, '.git'), 'utf8').catch(() => '');
  const [, target] = /^gitdir: (.+)/.exec(text) ?? [];
  return target ? resolve(folder, target.trim()) : null;
}

/** Whether the worktree was cut off when its repository, or a folder above it, was renamed. */
async function isCutOff(folder: string): Promise<boolean> {
  const link = await repositoryLink(folder);
  return link !== null && !existsSync(link);
}

/** Connects a worktree with the repository again, unless git would take those of another repository along, whose copy this one is. */
async function reconnect(root: string, commonFolder: string, listed: Worktree[], folder: string): Promise<void> {
  const links = await Promise.all(listed.map(({ path }) => repositoryLink(path)));
  const elsewhere = links.some(link => link !== null && existsSync(link) && dirname(dirname(link)) !== commonFolder);
  if (!elsewhere) await run('git', root, ['worktree', 'repair', folder]);
}

/**
 * Git goes on listing a worktree that was deleted, also when a program has made its folder again for a cache. Fails when git gives
 * no answer, as the branch would then be checked out a second time.
 */
async function isCheckoutOf(folder: string, commonFolder: string, branch: string): Promise<boolean> {
  if (!existsSync(join(folder, '.git'))) return false;
  const args = ['rev-parse', '--git-common-dir', '--symbolic-full-name', 'HEAD'];
  const { ok, out, err } = await runRaw('git', folder, args);
  if (!ok && /not a git repository/.test(err)) return false;
  if (!ok) throw new Error(gitErrorLine(err));
  const [shared = '', head] = linesOf(out);
  return head === localRef(branch) && (await realpath(resolve(folder, shared))) === (await realpath(commonFolder));
}

/** The folder in which the branch is checked out, and git works. */
export async function worktreeOf(root: string, branch: string): Promise<string | null> {
  const [listed, commonFolder] = await Promise.all([listWorktrees(root), commonFolderOf(root)]);
  const besideRepository = worktreesFolder(mainRootOf(root, commonFolder));
  for (const { path } of listed.filter(worktree => worktree.branch === branch)) {
    // When a folder above both was renamed, the worktree still lies beside the repository.
    for (const folder of new Set([path, join(besideRepository, basename(path))])) {
      if (await isCutOff(folder)) await reconnect(root, commonFolder, listed, folder);
      if (await isCheckoutOf(folder, commonFolder, branch)) return folder;
    }
  }
  return null;
}

/** Where a git folder notes the branch that a rebase or a bisect has left for the time being. */
const LEFT_BRANCH_FILES = ['rebase-merge/head-name', 'rebase-apply/head-name', 'BISECT_START'];

/** The folder in which the branch is in the middle of a rebase or a bisect. Git lists it without a branch. */
export async function unfinishedAt(root: string, branch: string): Promise<string | null> {
  const [listed, commonFolder] = await Promise.all([listWorktrees(root), commonFolderOf(root)]);
  for (const { path } of listed.filter(worktree => worktree.branch === null)) {
    const gitFolder = (await repositoryLink(path)) ?? commonFolder;
    const notes = LEFT_BRANCH_FILES.map(file => readFile(join(gitFolder, file), 'utf8').catch(() => ''));
    const isLeft = (await Promise.all(notes)).some(note => [localRef(branch), branch].includes(note.trim()));
    // In a submodule git lists its git folder in place of the checkout.
    if (isLeft) return path === commonFolder ? mainRootOf(root, commonFolder) : path;
  }
  return null;
}
