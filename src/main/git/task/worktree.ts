// Creates a task's own worktree beside the repository. This is done locally: nothing is fetched or pushed.
import { existsSync } from 'node:fs';
import { lstat, readFile, readdir, realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import type { TaskIdentity } from '../../../contract/task.js';
import type { TaskWorktree } from '../../../contract/taskgit.js';
import { isInside } from '../../../system/inside.js';
import { createKeyedQueue } from '../../../contract/keyed-queue.js';
import { currentBranch } from '../branches.js';
import { writeMarker } from '../marker.js';
import { localRef, originRef } from '../refs.js';
import { mainRootOf, requireTopFolder } from '../repository.js';
import { gitOutput, run, runRaw } from '../run.js';
import { commonFolderOf, listWorktrees, unfinishedAt, worktreeOf, worktreesFolder, type Worktree } from '../worktrees.js';
import { branchOwners, rememberOwner, type BranchOwners } from './branch-owner.js';
import { assertTask, newBranchFor, usableKey, withOwnId } from './naming.js';

const GIT_TIMEOUT_MS = 30_000;
/** On Windows, checking out a large repository takes minutes. */
const WORKTREE_ADD_TIMEOUT_MS = 600_000;
/** Git for Windows cannot handle long worktree paths. */
const FOLDER_NAME_MAX = 24;

export const NO_LINKED_FOLDER = 'Link a code folder to this project first.';

/** By the common git folder. Two adds at the same time would both fail, and each would undo the other. */
const oneAddAtATime = createKeyedQueue();

async function isOccupied(path: string): Promise<boolean> {
  const entries = await readdir(path).catch(() => null);
  if (entries) return entries.length > 0;
  // It may be a file, or a link to a disk that is not connected.
  return lstat(path).then(
    () => true,
    () => false,
  );
}

/** Only git's plain "no" counts, since a new branch is deleted if the add fails. */
async function isNewBranch(root: string, branch: string): Promise<boolean> {
  const args = ['rev-parse', '--verify', '--quiet', localRef(branch)];
  return (await runRaw('git', root, args, { timeLimit: GIT_TIMEOUT_MS })).code === 1;
}

/** Otherwise git would make the base the upstream, and `git push` would suggest pushing the task's work there. */
export const trackingOf = (branch: string, start: string): string[] => (start === originRef(branch) ? [] : ['--no-track']);

/** Forgetting a missing worktree deletes what was staged there. Without a branch, its commits could not be found any more. */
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

/** A deleted worktree is created again in the same place. One that belongs to another task with the same key is left alone. */
function placeOf({ taskUniqId }: TaskIdentity, branch: string, wanted: string, listed: Worktree[], owners: BranchOwners): string {
  const earlier = listed.find(other => other.branch === branch && isInside(other.path, dirname(wanted)));
  if (earlier) return earlier.path;
  const there = listed.find(other => other.path === wanted)?.branch;
  const owner = there && owners.get(there);
  return owner && owner !== taskUniqId ? withOwnId(wanted, taskUniqId) : wanted;
}

/** Fails if there is anything in the folder, be it a cache, or a worktree in which an agent has switched the branch. */
async function assertFree(path: string, entry: Worktree | undefined, commonFolder: string): Promise<void> {
  if (await isOccupied(path)) {
    const isWorktree = entry && existsSync(join(path, '.git'));
    const holds = isWorktree
      ? `has ${entry.branch ? `the branch ${entry.branch}` : 'no branch'} checked out`
      : 'is not a worktree of this repository';
    throw new Error(`${path} already exists and ${holds}.`);
  }
  if (entry && !(await canBeForgotten(commonFolder, entry)))
    throw new Error(`${path} is gone, but git still has work of it. Move it back, or give it up with: git worktree prune`);
}

/**
 * Whether a failed add has created the worktree nevertheless, and only a hook has failed, for example because it did not find
 * npm. Git keeps a new worktree locked until all its files are there, and removes it if that fails.
 */
async function isComplete(root: string, path: string): Promise<boolean> {
  if (!existsSync(join(path, '.git'))) return false; // git may still list a worktree that was deleted
  const made = await realpath(path);
  return (await listWorktrees(root)).some(other => other.path === made && !other.locked);
}

/** Worktrees in `listed` that have the branch or the folder must be missing on disk. Returns whether the branch is new. */
async function addWorktree(root: string, listed: Worktree[], path: string, branch: string, start: string): Promise<boolean> {
  const gone = listed.filter(other => other.branch === branch || other.path === path);
  const locked = gone.find(other => other.locked);
  if (locked) throw new Error(`${locked.path} is locked as a worktree, and not there, like one on a disk that is not connected.`);
  // Used only here: it would also check out a branch that a rebase elsewhere is going to move.
  const force = gone.length > 0 ? ['--force'] : [];

  const isNew = await isNewBranch(root, branch);
  const target = isNew ? [...trackingOf(branch, start), '-b', branch, path, start] : [path, branch];
  const args = ['-c', 'core.longpaths=true', 'worktree', 'add', '--quiet', ...force, ...target];
  try {
    // If the app quits meanwhile, git deletes what it has made. The child that writes the files must have stopped by then.
    await gitOutput(root, args, { timeLimit: WORKTREE_ADD_TIMEOUT_MS, withChildren: true });
    return isNew;
  } catch (error) {
    if (await isComplete(root, path).catch(() => false)) return isNew;
    // An interrupted add leaves its worktree locked. The second --force removes it nevertheless.
    await run('git', root, ['worktree', 'remove', '--force', '--force', path], GIT_TIMEOUT_MS);
    if (isNew) await run('git', root, ['branch', '-D', branch], GIT_TIMEOUT_MS);
    throw error;
  }
}

interface WorktreeOptions {
  /** The default is the task's generated name. */
  branchName?: string;
  /** The default is the task's key, or else the branch's name. */
  folderName?: string;
}

/** Uses an existing worktree with the branch, which may be the main checkout. `start` matters only for a new branch. */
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
    const owners = await branchOwners(root);
    const branch = task.branchName || newBranchFor(task, owners);
    const reused = (await currentBranch(root)) === branch ? root : await worktreeOf(root, branch);
    if (reused) {
      await writeMarker(reused, marker);
      return { path: reused, branch, created: false };
    }
    const busy = await unfinishedAt(root, branch);
    if (busy) throw new Error(`${busy} is in the middle of a rebase or a bisect of ${branch}. Finish it there first.`);

    const listed = await listWorktrees(root);
    const name = task.folderName ?? usableKey(task) ?? branch.slice(0, FOLDER_NAME_MAX);
    const wanted = resolve(worktreesFolder(mainRootOf(root, commonFolder)), name);
    const path = placeOf(task, branch, wanted, listed, owners);
    const entry = listed.find(other => other.path === path);
    await assertFree(path, entry, commonFolder);
    const isNew = await addWorktree(root, listed, path, branch, start);
    if (isNew) await rememberOwner(root, branch, task);
    await writeMarker(path, marker);
    return { path, branch, created: true };
  });
}
