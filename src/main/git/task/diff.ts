// What a task has changed, as a list of files and one diff text. Both are limited, however large the change is.
import type { TaskIdentity } from '../../../contract/task.js';
import type { ChangedFile, TaskDiffResult } from '../../../contract/taskgit.js';
import { DIFF_COMMAND, MAX_DIFF_BYTES, wholeFilesOf } from '../diff-text.js';
import { localRef, originRef, refExists } from '../refs.js';
import { gitOutput, gitPrefix, run, splitAtZeros } from '../run.js';
import { RENAME_CODES } from '../status.js';
import { withIndexCopy, type IndexEnvironment } from '../temporary-index.js';
import { NO_TASK_BRANCH, refOf, taskCheckout } from './branch.js';
import { untrackedChanges, untrackedPaths, type Changes } from './untracked.js';

/**
 * This limit is passed to the command that makes the diff text, not to the two listings beside it.
 */
const DIFF_TIMEOUT_MS = 30_000;
const MAX_DIFF_FILES = 2000;
const NOT_CHECKED_OUT = 'The task branch is not checked out anywhere, so it has no uncommitted changes.';

type LineCounts = Pick<ChangedFile, 'additions' | 'deletions' | 'binary'>;

/**
 * The map is keyed by a file's current path, under which changedFiles looks the counts up.
 */
function parseNumstat(output: string): Map<string, LineCounts> {
  const fields = splitAtZeros(output);
  const counts = new Map<string, LineCounts>();
  for (let at = 0; at < fields.length; at++) {
    // With -z, an ordinary file is one field, such as "3\t1\tsrc/a.ts". A rename leaves the path
    // empty here. The s flag lets a path contain a line break.
    const [, added, removed, ownPath] = /^(\d+|-)\t(\d+|-)\t(.*)$/s.exec(fields[at]!) ?? [];
    // The count "0" passes, since it is a non-empty string.
    if (!added) continue;
    // From a rename at index 4, this reads the new path at 6, and the loop goes on at 7.
    const path = ownPath || fields[(at += 2)]!; // for a rename, the next two fields are the old and the new path
    // Binary files have "-" for both counts, which Number turns into NaN and `|| 0` into 0.
    counts.set(path, { additions: Number(added) || 0, deletions: Number(removed) || 0, binary: added === '-' });
  }
  return counts;
}

/**
 * Walks fields such as "M", "a.ts", "R100", "old.ts", "new.ts": a status, then one path, or two
 * for the codes in RENAME_CODES. The order of the `++at` steps has to follow that.
 */
function changedFiles(nameStatus: string, counts: Map<string, LineCounts>, truncated: boolean): ChangedFile[] {
  const fields = splitAtZeros(nameStatus);
  const files: ChangedFile[] = [];
  for (let at = 0; at < fields.length && files.length < MAX_DIFF_FILES; at++) {
    const status = fields[at]!.charAt(0);
    const oldPath = RENAME_CODES.has(status) ? fields[++at]! : null;
    const path = fields[++at]!;
    const lines = counts.get(path) ?? { additions: 0, deletions: 0, binary: false };
    // A truncated text marks each file that isn't binary as cut, because nothing here tells which
    // sections are missing.
    files.push({ path, oldPath, status, ...lines, omitted: lines.binary, cut: truncated && !lines.binary, untracked: false });
  }
  return files;
}

/** If even the first file exceeds the limit, its complete lines are kept. */
const trimToFiles = (text: string): string => wholeFilesOf(text) || text.slice(0, text.lastIndexOf('\n') + 1);

/**
 * The three commands need the same range and -M. Otherwise a rename could be paired in one output
 * and not in another, and its counts would not be found.
 */
async function trackedChanges(folder: string, range: string[], index?: IndexEnvironment): Promise<Changes> {
  const env = { ...index };
  const listing = (form: string) =>
    gitOutput(folder, ['diff', form, '-z', '--no-ext-diff', '--no-textconv', '-M', ...range, '--'], { env });
  const [{ text, truncated }, numstat, nameStatus] = await Promise.all([
    gitPrefix(folder, [...DIFF_COMMAND, '-M', ...range, '--'], { env, timeLimit: DIFF_TIMEOUT_MS, outputLimit: MAX_DIFF_BYTES }),
    listing('--numstat'),
    listing('--name-status'),
  ]);
  const files = changedFiles(nameStatus, parseNumstat(numstat), truncated);
  return { files, diff: truncated ? trimToFiles(text) : text, truncated };
}

async function workingChanges(checkout: string): Promise<Changes> {
  // Comparing with HEAD covers staged and unstaged edits alike. Untracked files are not part of
  // that diff, so they are listed separately.
  const [tracked, paths] = await Promise.all([
    // `git diff` locks the index to refresh it, even if optional locks are turned off.
    withIndexCopy(checkout, index => trackedChanges(checkout, ['HEAD'], index)),
    untrackedPaths(checkout),
  ]);
  // Has to wait for the tracked diff, whose length decides how much of the limit is left.
  const untracked = await untrackedChanges(checkout, paths, MAX_DIFF_BYTES - tracked.diff.length);
  // Tracked files come first, so the limit drops untracked ones: of 1950 tracked and 100 untracked
  // files, 50 untracked ones stay.
  return {
    files: [...tracked.files, ...untracked.files].slice(0, MAX_DIFF_FILES),
    diff: tracked.diff + untracked.diff,
    truncated: tracked.truncated || untracked.truncated,
  };
}

/** Every mode except "branch" counts as "working". */
export async function taskDiff(folder: string, task: TaskIdentity, askedMode: string): Promise<TaskDiffResult> {
  const { repo, branch, checkout } = await taskCheckout(folder, task);
  const mode = askedMode === 'branch' ? 'branch' : 'working';
  const empty: TaskDiffResult = {
    mode,
    branch: branch?.name ?? null,
    base: null,
    files: [],
    diff: '',
    truncated: false,
    unavailable: null,
  };
  if (!branch) return { ...empty, unavailable: NO_TASK_BRANCH };
  if (mode === 'working') return { ...empty, ...(checkout ? await workingChanges(checkout) : { unavailable: NOT_CHECKED_OUT }) };

  const { root, defaultBranch: base } = repo;
  const baseRef = (await refExists(root, originRef(base))) ? originRef(base) : localRef(base);
  // Starting from the common ancestor leaves out what the base has gained since. Compared with the
  // base's tip, those commits would appear as undone by the task.
  const { stdout: mergeBase } = await run('git', root, ['merge-base', baseRef, refOf(branch)]);
  if (!mergeBase) return { ...empty, base, unavailable: `The branch shares no history with ${base}.` };
  // Both ends are commits, so the index plays no part and no copy of it is needed.
  return { ...empty, base, ...(await trackedChanges(root, [mergeBase, refOf(branch)])) };
}
