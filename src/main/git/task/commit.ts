// Lists a task's uncommitted files, and commits the chosen ones and nothing else, whatever is staged.
import { lstat, readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { sentenceOf } from '../../../contract/channel.js';
import type { TaskIdentity } from '../../../contract/task.js';
import {
  commitProblem,
  type CommitInput,
  type CommitLimits,
  type CommitResult,
  type StatusEntry,
  type TaskStatusResult,
} from '../../../contract/taskgit.js';
import { parentsOf } from '../parents-of.js';
import { pushBranch } from '../push.js';
import { NETWORK_TIMEOUT_MS, git, gitOutput, joinWithZeros, runRaw, splitAtZeros } from '../run.js';
import { MAX_STATUS_FILES, readStatus } from '../status.js';
import { NO_TASK_BRANCH, taskCheckout } from './branch.js';

const MAX_COMMIT_MESSAGE_CHARS = 5000;
const MAX_COMMIT_PATHS = 1000;
const LIMITS: CommitLimits = { maxMessage: MAX_COMMIT_MESSAGE_CHARS, maxPaths: MAX_COMMIT_PATHS };
const NOT_CHECKED_OUT = 'The task branch is not checked out anywhere, so there is nothing to commit.';
const PATHS_FROM_INPUT = ['--pathspec-from-file=-', '--pathspec-file-nul'];

export async function taskStatus(folder: string, task: TaskIdentity): Promise<TaskStatusResult> {
  const { branch, checkout } = await taskCheckout(folder, task);
  const nothing = { branch: branch?.name ?? null, files: [], limits: LIMITS };
  if (!checkout) return { ...nothing, unavailable: branch ? NOT_CHECKED_OUT : NO_TASK_BRANCH };
  return { ...nothing, files: (await readStatus(checkout, 'all')).slice(0, MAX_STATUS_FILES), unavailable: null };
}

const noChanges = (path: string) => new Error(`${path} has no uncommitted changes. Refresh and try again.`);

/** Git knows no such path once the deletion is staged, and would refuse the whole commit for it. */
const isAddedThenDeleted = ({ index, worktree }: StatusEntry): boolean => worktree === 'D' && 'ARC'.includes(index);

const isDeleted = ({ index, worktree }: StatusEntry): boolean => index === 'D' || worktree === 'D';

interface CommitPlan {
  toStage: string[];
  toCommit: string[];
  /** Those of the committed paths that the commit is to remove. */
  deleted: string[];
}

/** Fails when the commit would not be exactly the choice. */
function planCommit(status: StatusEntry[], chosen: string[]): CommitPlan {
  const entries = new Map(status.map(entry => [entry.path, entry]));
  const toStage: string[] = [];
  const present: string[] = [];
  const deleted: string[] = [];
  for (const path of chosen) {
    const entry = entries.get(path);
    if (!entry) throw noChanges(path);
    if (entry.conflicted) throw new Error(`${path} has merge conflicts. Resolve them first.`);
    // The commit takes all other files from the disk by itself. If it fails, those that were partly staged still are.
    if (entry.untracked || isAddedThenDeleted(entry)) toStage.push(path);
    if (!isAddedThenDeleted(entry)) (isDeleted(entry) ? deleted : present).push(path);
    // An old path with an entry of its own is another file by now, which is committed only when it is chosen too.
    if (entry.oldPath && !entries.has(entry.oldPath)) deleted.push(entry.oldPath);
  }
  if (present.length + deleted.length === 0) throw noChanges(chosen[0]!);

  // Where a file and a folder have swapped places, git takes the path for all that lies below it too.
  const named = new Set([...toStage, ...present, ...deleted]);
  for (const { path } of status.filter(entry => !named.has(entry.path))) {
    const above = parentsOf(path).find(parent => named.has(parent));
    if (above) throw new Error(`${above} cannot be committed without ${path}. Choose both.`);
  }
  // Git fails on a deleted file in whose place there is a folder now. It drops the file with the commit of what is in there.
  const folders = new Set(present.flatMap(parentsOf));
  return { toStage, toCommit: [...present, ...deleted.filter(path => !folders.has(path))], deleted };
}

/** Whether a file has exactly this name. Some disks also find "README" as "readme". */
async function isFile(path: string): Promise<boolean> {
  const found = await lstat(path).catch(() => null);
  return found !== null && !found.isDirectory() && (await readdir(dirname(path))).includes(basename(path));
}

/** Such as a file with secrets that git is to ignore from now on. A commit of its path would hold its content. */
async function refuseFilesThatStay(checkout: string, deleted: string[]): Promise<void> {
  for (const path of deleted)
    if (await isFile(join(checkout, path)))
      throw new Error(
        `${path} is still on the disk, so its content would be committed, not its removal. Leave it out here, and commit the removal in a terminal.`,
      );
}

/** The option --literal-pathspecs would reach the repository's hooks, and turn off their patterns. */
const literally = (paths: string[]): string => joinWithZeros(paths.map(path => `:(literal)${path}`));

/** A hook that formats files and adds them does so for the commit alone. The user's index would go on listing them as changed. */
async function bringIndexUpTo(commit: string, checkout: string): Promise<void> {
  const args = ['diff-tree', '--root', '-r', '--no-commit-id', '--no-renames', '--name-only', '-z', commit];
  const committed = splitAtZeros((await runRaw('git', checkout, args)).out);
  // Without a path, all that the user has staged would be unstaged.
  if (committed.length > 0)
    await runRaw('git', checkout, ['reset', '--quiet', ...PATHS_FROM_INPUT], { input: literally(committed) });
}

export async function taskCommit(folder: string, task: TaskIdentity, input: CommitInput): Promise<CommitResult> {
  const message = input.message.trim();
  const chosen = [...new Set(input.paths)];
  const problem = commitProblem(message, chosen.length, LIMITS);
  if (problem) throw new Error(problem);
  const { branch, checkout } = await taskCheckout(folder, task);
  if (!branch || !checkout) throw new Error(branch ? NOT_CHECKED_OUT : NO_TASK_BRANCH);
  const { toStage, toCommit, deleted } = planCommit(await readStatus(checkout, 'all'), chosen);
  await refuseFilesThatStay(checkout, deleted);

  if (toStage.length > 0) await gitOutput(checkout, ['add', '-A', ...PATHS_FROM_INPUT], { input: literally(toStage) });
  const withHooks = { input: literally(toCommit), timeLimit: NETWORK_TIMEOUT_MS };
  await gitOutput(checkout, ['commit', '-m', message, ...PATHS_FROM_INPUT], withHooks);

  const commit = await git(checkout, ['rev-parse', '--short', 'HEAD']);
  await bringIndexUpTo(commit, checkout);
  const pushError = input.push ? await pushBranch(folder, branch.name).then(() => null, sentenceOf) : null;
  return { branch: branch.name, commit, pushed: input.push && pushError === null, pushError };
}
