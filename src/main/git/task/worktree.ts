// Gives a task a working copy of its own beside the repository. Only local git is used: nothing is fetched or pushed.
import { existsSync } from 'node:fs';
import { lstat, readFile, readdir, realpath, rmdir } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { sentenceOf } from '../../../contract/channel.js';
import type { TaskIdentity } from '../../../contract/task.js';
import type { TaskWorktree } from '../../../contract/taskgit.js';
import { isInside } from '../../../system/inside.js';
import { createKeyedQueue } from '../../../system/keyed-queue.js';
import { currentBranch } from '../branches.js';
import { writeMarker } from '../marker.js';
import { localRef, originRef } from '../refs.js';
import { mainRootOf, requireTopFolder } from '../repository.js';
import { git, run, runRaw } from '../run.js';
import { commonFolderOf, listWorktrees, worktreeOf, worktreesFolder, type Worktree } from '../worktrees.js';
import { branchOwners, rememberOwner } from './branch-owner.js';
import { assertTask, newBranchFor, usableKey, withOwnId } from './naming.js';

const GIT_TIMEOUT_MS = 30_000;
/** The checkout of a large repository takes minutes on Windows. */
const WORKTREE_ADD_TIMEOUT_MS = 600_000;
/** Git for Windows cannot handle long worktree paths. */
const FOLDER_NAME_MAX = 24;

/** Tried for one task. None is free where a file stands in place of the folder that they would lie in. */
const MAX_FOLDERS = 20;

export const NO_LINKED_FOLDER = 'Link a code folder to this project first.';

/** By common git folder. Two adds at once would both fail, and each would roll the other back. */
const oneAddAtATime = createKeyedQueue();

async function isOccupied(path: string): Promise<boolean> {
  const entries = await readdir(path).catch(() => null);
  if (entries) return entries.length > 0;
  // It may be a file, or a link to a disk that is not connected.
  return lstat(path).then(
    () => true,
    (error: NodeJS.ErrnoException) => error.code !== 'ENOENT',
  );
}

/** Only git's plain "no" counts, for a branch taken as new is deleted when the add fails. */
async function isNewBranch(root: string, branch: string): Promise<boolean> {
  const args = ['rev-parse', '--verify', '--quiet', localRef(branch)];
  return (await runRaw('git', root, args, { timeLimit: GIT_TIMEOUT_MS })).code === 1;
}

/** Git would make the base the upstream, and then advise whoever runs `git push` to push the task's work to it. */
export const trackingOf = (branch: string, start: string): string[] => (start === originRef(branch) ? [] : ['--no-track']);

/** Forgetting a missing worktree deletes what was staged there, and without a branch its commits lose their only name. */
async function canBeForgotten(commonFolder: string, { path, branch }: Worktree): Promise<boolean> {
  const folders = await readdir(join(commonFolder, 'worktrees')).catch(() => []);
  for (const name of folders) {
    const gitFolder = join(commonFolder, 'worktrees', name);
    const checkout = dirname((await readFile(join(gitFolder, 'gitdir'), 'utf8').catch(() => '')).trim());
    if (resolve(gitFolder, checkout) !== path) continue; // newer versions of git may write a relative path
    const args = [`--git-dir=${gitFolder}`, 'diff-index', '--cached', '--quiet', 'HEAD', '--'];
    return branch !== null && (await run('git', commonFolder, args, GIT_TIMEOUT_MS)).ok;
  }
  return false;
}

/** The first is the one that the task is to have. */
function* folderNames(name: string, task: TaskIdentity): Generator<string> {
  yield name;
  const own = withOwnId(name, task.taskUniqId);
  yield own;
  for (let n = 2; n <= MAX_FOLDERS; n++) yield `${own}-${n}`;
}

interface Place {
  path: string;
  insteadOf?: string;
}

/** Whatever lies in a folder already is left alone, be it a cache or a worktree in which an agent has switched the branch. */
async function findPlace(
  folder: string,
  commonFolder: string,
  listed: Worktree[],
  branch: string,
  names: Iterable<string>,
): Promise<Place> {
  async function isFree(path: string): Promise<boolean> {
    const entry = listed.find(other => other.path === path);
    if (entry && (entry.branch !== branch || !(await canBeForgotten(commonFolder, entry)))) return false;
    return !(await isOccupied(path));
  }
  // A worktree that was deleted is made again where it was.
  for (const { path } of listed.filter(other => other.branch === branch && isInside(other.path, folder)))
    if (await isFree(path)) return { path };

  let wanted: string | undefined;
  for (const name of names) {
    const path = resolve(folder, name);
    if (await isFree(path)) return { path, ...(wanted && { insteadOf: wanted }) };
    wanted ??= path;
  }
  throw new Error(`There is no free folder in ${folder}.`);
}

/**
 * Whether a failed add has made the worktree all the same, and only a hook failed after it, as one does that finds no npm. Git keeps a
 * new worktree locked until all of its files are there, and removes it when that fails.
 */
async function isComplete(root: string, path: string): Promise<boolean> {
  if (!existsSync(join(path, '.git'))) return false; // git may still list a worktree that was deleted
  const made = await realpath(path);
  return (await listWorktrees(root)).some(other => other.path === made && !other.locked);
}

/** `listed` may hold the branch, but only in worktrees that are gone. Answers whether the branch is new. */
async function addWorktree(root: string, listed: Worktree[], path: string, branch: string, start: string): Promise<boolean> {
  const holders = listed.filter(other => other.branch === branch);
  const locked = holders.find(other => other.locked);
  if (locked)
    throw new Error(
      `${branch} is checked out in ${locked.path}, which is locked and not there, like a disk that is not connected.`,
    );
  if (holders.some(other => other.path === path)) {
    await rmdir(path).catch(() => {}); // git forgets a deleted worktree only if its empty folder has gone too
    await run('git', root, ['worktree', 'remove', '--force', path], GIT_TIMEOUT_MS);
  }
  // Only here, for it would also check out a branch that is in the middle of a rebase.
  const force = holders.some(other => other.path !== path) ? ['--force'] : [];

  const isNew = await isNewBranch(root, branch);
  const target = isNew ? [...trackingOf(branch, start), '-b', branch, path, start] : [...force, path, branch];
  try {
    await git(root, ['-c', 'core.longpaths=true', 'worktree', 'add', '--quiet', ...target], WORKTREE_ADD_TIMEOUT_MS);
    return isNew;
  } catch (error) {
    if (await isComplete(root, path).catch(() => false)) return isNew;
    // An interrupted add leaves its worktree locked, which takes the second --force.
    await run('git', root, ['worktree', 'remove', '--force', '--force', path], GIT_TIMEOUT_MS);
    if (isNew) await run('git', root, ['branch', '-D', branch], GIT_TIMEOUT_MS);
    const [, busy] = /already (?:checked out|used by worktree) at '(.*)'/.exec(sentenceOf(error)) ?? [];
    if (busy)
      throw new Error(`${busy} is in the middle of a rebase or a bisect of ${branch}. Finish it there first.`, { cause: error });
    throw error;
  }
}

interface WorktreeOptions {
  /** Without it the branch gets the task's generated name. */
  branchName?: string;
  /** Without it the folder is called by the task's key, or else like the branch. */
  folderName?: string;
}

/** Reuses the worktree that holds the branch, which may be the main checkout. `start` counts only for a new branch. */
export async function createTaskWorktree(
  repoFolder: string,
  task: TaskIdentity & WorktreeOptions,
  start = 'HEAD',
): Promise<TaskWorktree> {
  if (!existsSync(repoFolder)) throw new Error(NO_LINKED_FOLDER);
  assertTask(task);
  const root = await requireTopFolder(repoFolder);
  const commonFolder = await commonFolderOf(root);
  const marker = { task_ref: task.taskUniqId, task_id: task.taskId ?? null };

  return oneAddAtATime(commonFolder, async () => {
    const branch = task.branchName || newBranchFor(task, await branchOwners(root));
    const reused = (await currentBranch(root)) === branch ? root : await worktreeOf(root, branch);
    if (reused) {
      await writeMarker(reused, marker);
      return { path: reused, branch, created: false };
    }
    const listed = await listWorktrees(root);
    const name = task.folderName ?? usableKey(task) ?? branch.slice(0, FOLDER_NAME_MAX);
    const folder = worktreesFolder(mainRootOf(root, commonFolder));
    const place = await findPlace(folder, commonFolder, listed, branch, folderNames(name, task));
    const isNew = await addWorktree(root, listed, place.path, branch, start);
    if (isNew) await rememberOwner(root, branch, task);
    await writeMarker(place.path, marker);
    return { ...place, branch, created: true };
  });
}
