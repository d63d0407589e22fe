// Lists a task's uncommitted files, and commits exactly the chosen ones, whatever else is staged.
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { sentenceOf } from '../../../contract/channel.js';
import type { TaskIdentity } from '../../../contract/task.js';
import {
  commitProblem,
  isStagedRemoval,
  type CommitInput,
  type CommitLimits,
  type CommitResult,
  type StatusEntry,
  type TaskStatusResult,
} from '../../../contract/taskgit.js';
import { currentBranch } from '../branches.js';
import { parentsOf } from '../parents-of.js';
import { pushBranch } from '../push.js';
import { refExists } from '../refs.js';
import { git } from '../run.js';
import { MAX_STATUS_FILES, readStatus } from '../status.js';
import { NO_TASK_BRANCH, taskCheckout } from './branch.js';
import { HEAD_MOVED, commitExactly, type CommitChoice } from './commit-exactly.js';

const MAX_COMMIT_MESSAGE_CHARS = 5000;
const MAX_COMMIT_PATHS = 1000;
const LIMITS: CommitLimits = { maxMessage: MAX_COMMIT_MESSAGE_CHARS, maxPaths: MAX_COMMIT_PATHS };
const NOT_CHECKED_OUT = 'The task branch is not checked out anywhere, so there is nothing to commit.';

export async function taskStatus(folder: string, task: TaskIdentity): Promise<TaskStatusResult> {
  const { branch, checkout } = await taskCheckout(folder, task);
  const nothing = { branch: branch?.name ?? null, files: [], limits: LIMITS };
  if (!checkout) return { ...nothing, unavailable: branch ? NOT_CHECKED_OUT : NO_TASK_BRANCH };
  const files = await readStatus(checkout, 'all');
  return { ...nothing, files: files.slice(0, MAX_STATUS_FILES), unavailable: null };
}

const noChanges = (path: string) => new Error(`${path} has no uncommitted changes. Refresh and try again.`);

/** Git also lists a submodule as changed if only its own files are, which a commit of this repository cannot contain. */
async function nothingToCommit(checkout: string, path: string): Promise<Error> {
  const isFolder = (await lstat(join(checkout, path)).catch(() => null))?.isDirectory();
  return isFolder ? new Error(`${path} is a repository of its own. Commit its changes there first.`) : noChanges(path);
}

/** The chosen entries of git's status. A file that git is to stop tracking, but that stays on the disk, has two. */
function chosenEntries(status: StatusEntry[], { paths, removals }: CommitInput): StatusEntry[] {
  const removed = new Map(status.filter(isStagedRemoval).map(entry => [entry.path, entry]));
  const others = new Map(status.filter(entry => !isStagedRemoval(entry)).map(entry => [entry.path, entry]));
  function entryOf(path: string, entry: StatusEntry | undefined): StatusEntry {
    if (!entry) throw noChanges(path);
    if (entry.conflicted) throw new Error(`${path} has merge conflicts. Resolve them first.`);
    return entry;
  }
  return [
    ...removals.map(path => entryOf(path, removed.get(path))),
    ...paths.map(path => entryOf(path, others.get(path) ?? removed.get(path))),
  ];
}

const isDeleted = (entry: StatusEntry): boolean => isStagedRemoval(entry) || entry.worktree === 'D';

/** What the entries change in the branch. */
function changesOf(entries: StatusEntry[]): CommitChoice {
  const moved = entries.filter(({ index, worktree }) => index === 'R' || worktree === 'R');
  const [deleted, present] = [entries.filter(isDeleted), entries.filter(entry => !isDeleted(entry))];
  return {
    removed: [...deleted.map(({ path }) => path), ...moved.flatMap(({ oldPath }) => oldPath ?? [])],
    written: present.filter(({ worktree }) => worktree !== ' ').map(({ path }) => path.replace(/\/$/, '')), // without a nested repository's slash
    staged: present.filter(({ worktree }) => worktree === ' ').map(({ path }) => path),
  };
}

/** A branch cannot contain a file and a folder with the same name. */
function assertPlaceIsFree(status: StatusEntry[], { removed, written, staged }: CommitChoice): void {
  const [goes, added] = [new Set(removed), new Set([...written, ...staged])];
  const stays = new Set(changesOf(status).removed.filter(path => !goes.has(path)));
  const clashes = [
    ...[...added].map(path => ({ path, other: parentsOf(path).find(parent => stays.has(parent)) })),
    ...[...stays].map(other => ({ path: parentsOf(other).find(parent => added.has(parent)), other })),
  ];
  const clash = clashes.find(({ path, other }) => path && other);
  if (clash) throw new Error(`${clash.path} cannot be committed without ${clash.other}. Choose both.`);
}

/** With chosen files, git would drop everything else that a merge has brought, and forget the message of a revert. */
async function assertNoMerge(checkout: string, branch: string): Promise<void> {
  const merging = await Promise.all(['MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REVERT_HEAD'].map(ref => refExists(checkout, ref)));
  const isOnBranch = (await currentBranch(checkout)) === branch; // false during a rebase
  if (merging.includes(true) || !isOnBranch)
    throw new Error('Git is in the middle of a merge here, which has to be committed as a whole. Finish it in a terminal.');
}

export async function taskCommit(folder: string, task: TaskIdentity, input: CommitInput): Promise<CommitResult> {
  const message = input.message.trim();
  const problem = commitProblem(message, new Set([...input.paths, ...input.removals]).size, LIMITS);
  if (problem) throw new Error(problem);
  const { branch, checkout } = await taskCheckout(folder, task);
  if (!branch || !checkout) throw new Error(branch ? NOT_CHECKED_OUT : NO_TASK_BRANCH);
  const status = await readStatus(checkout, 'all');
  const choice = changesOf(chosenEntries(status, input));
  assertPlaceIsFree(status, choice);
  await assertNoMerge(checkout, branch.name);
  const made = await commitExactly(checkout, choice, message);
  if (made === HEAD_MOVED) return taskCommit(folder, task, input); // the branch may be another one now, so everything is checked again
  if (made === null) throw await nothingToCommit(checkout, [...input.removals, ...input.paths][0]!);

  const commit = await git(checkout, ['rev-parse', '--short', made]);
  const pushError = input.push ? await pushBranch(folder, branch.name).then(() => null, sentenceOf) : null;
  return { branch: branch.name, commit, pushed: input.push && pushError === null, pushError };
}
