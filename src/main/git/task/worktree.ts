// Gives a task a working copy of its own beside the repository. Only local git is used: nothing is fetched or pushed.
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { TaskIdentity } from '../../../contract/task.js';
import type { TaskWorktree } from '../../../contract/taskgit.js';
import { createKeyedQueue } from '../../../system/keyed-queue.js';
import { currentBranch } from '../branches.js';
import { writeMarker } from '../marker.js';
import { localRef, originRef } from '../refs.js';
import { NOT_A_REPOSITORY, mainRootOf } from '../repository.js';
import { git, run, runRaw } from '../run.js';
import { listWorktrees, worktreesFolder, type Worktree } from '../worktrees.js';
import { assertTask, branchFor, usableKey } from './naming.js';

const GIT_TIMEOUT_MS = 30_000;
/** The checkout of a large repository takes minutes on Windows. */
const WORKTREE_ADD_TIMEOUT_MS = 600_000;
/** Git for Windows cannot handle long worktree paths. */
const FOLDER_NAME_MAX = 24;

export const NO_LINKED_FOLDER = 'Link a code folder to this project first.';

/** By common git folder. Two adds at once would both fail, and each would roll the other back. */
const oneAddAtATime = createKeyedQueue();

async function isOccupied(path: string): Promise<boolean> {
  try {
    return (await readdir(path)).length > 0;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ENOENT';
  }
}

/** Only git's plain "no" counts, for a branch taken as new is deleted when the add fails. */
async function isNewBranch(root: string, branch: string): Promise<boolean> {
  const args = ['rev-parse', '--verify', '--quiet', localRef(branch)];
  return (await runRaw('git', root, args, { timeLimit: GIT_TIMEOUT_MS })).code === 1;
}

/** Git would make the base the upstream, and then advise whoever runs `git push` to push the task's work to it. */
export const trackingOf = (branch: string, start: string): string[] => (start === originRef(branch) ? [] : ['--no-track']);

async function addWorktree(root: string, listed: Worktree[], path: string, branch: string, start: string): Promise<void> {
  if (listed.some(other => other.exists && other.path === path && other.branch === null))
    throw new Error(`${path} has no branch checked out, as in a rebase or a bisect. Finish it or check out ${branch} there.`);
  if (await isOccupied(path)) throw new Error(`${path} already exists and is not a worktree of this repository.`);
  // Git holds on to the branch and the path of a worktree whose folder was deleted. It refuses to forget a locked one.
  for (const stale of listed.filter(other => !other.exists && (other.branch === branch || other.path === path)))
    await run('git', root, ['worktree', 'remove', '--force', stale.path], GIT_TIMEOUT_MS);
  const wasListed = (await listWorktrees(root)).some(other => other.path === path);

  const isNew = await isNewBranch(root, branch);
  const target = isNew ? [...trackingOf(branch, start), '-b', branch, path, start] : [path, branch];
  try {
    await git(root, ['-c', 'core.longpaths=true', 'worktree', 'add', '--quiet', ...target], WORKTREE_ADD_TIMEOUT_MS);
  } catch (error) {
    // An interrupted add leaves its worktree locked, which takes the second --force.
    if (!wasListed) await run('git', root, ['worktree', 'remove', '--force', '--force', path], GIT_TIMEOUT_MS);
    if (isNew) await run('git', root, ['branch', '-D', branch], GIT_TIMEOUT_MS);
    throw error;
  }
}

/** Reuses the worktree that holds the branch, which may be the main checkout. `start` counts only for a new branch. */
export async function createTaskWorktree(
  repoFolder: string,
  task: TaskIdentity & { branchName?: string },
  start = 'HEAD',
): Promise<TaskWorktree> {
  if (!existsSync(repoFolder)) throw new Error(NO_LINKED_FOLDER);
  assertTask(task);
  const top = await run('git', repoFolder, ['rev-parse', '--show-toplevel'], GIT_TIMEOUT_MS);
  if (!top.ok) throw new Error(NOT_A_REPOSITORY);
  const root = resolve(top.stdout);
  const commonFolder = resolve(root, await git(root, ['rev-parse', '--git-common-dir'], GIT_TIMEOUT_MS));
  const branch = task.branchName || branchFor(task);
  const folderName = usableKey(task) ?? branch.slice(0, FOLDER_NAME_MAX);

  return oneAddAtATime(commonFolder, async () => {
    const [listed, current] = await Promise.all([listWorktrees(root), currentBranch(root)]);
    const reused = current === branch ? root : listed.find(other => other.exists && other.branch === branch)?.path;
    const path = reused ?? resolve(join(worktreesFolder(mainRootOf(root, commonFolder)), folderName));
    if (!reused) await addWorktree(root, listed, path, branch, start);
    await writeMarker(path, { task_ref: task.taskUniqId, task_id: task.taskId ?? null });
    return { path, branch, created: !reused };
  });
}
