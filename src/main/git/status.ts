import type { StatusEntry } from '../../contract/taskgit.js';
import { gitOutput, splitAtZeros, type CommandOptions } from './run.js';

export const MAX_STATUS_FILES = 2000;
export const STATUS_UNTRACKED = '?';
/** The letters after which a second path follows. */
export const RENAME_CODES = new Set(['R', 'C']);
const UNMERGED_CODES = new Set(['DD', 'AU', 'UD', 'UA', 'DU', 'AA', 'UU']);

function parseStatus(output: string): StatusEntry[] {
  const fields = splitAtZeros(output);
  const entries: StatusEntry[] = [];
  for (let at = 0; at < fields.length; at++) {
    const field = fields[at]!;
    const [index, worktree] = [field.charAt(0), field.charAt(1)];
    const untracked = index === STATUS_UNTRACKED;
    entries.push({
      path: field.slice(3),
      oldPath: RENAME_CODES.has(index) || RENAME_CODES.has(worktree) ? fields[++at] || null : null,
      index,
      worktree,
      staged: !untracked && index !== ' ',
      unstaged: !untracked && worktree !== ' ',
      untracked,
      conflicted: UNMERGED_CODES.has(index + worktree),
    });
  }
  return entries;
}

/** With `normal`, an untracked folder is one entry. Fails with git's last error line. */
export const readStatus = async (
  checkout: string,
  untrackedFiles: 'all' | 'normal' | 'no',
  options?: CommandOptions,
): Promise<StatusEntry[]> =>
  parseStatus(await gitOutput(checkout, ['status', '--porcelain=v1', '-z', `--untracked-files=${untrackedFiles}`], options));

/** The number of uncommitted entries, including those that the user's configuration hides. Null if git fails. */
export const countChanges = (checkout: string): Promise<number | null> =>
  readStatus(checkout, 'normal').then(
    entries => entries.length,
    () => null,
  );

/** Whether a tracked file differs from the commit that is checked out. Fails with git's last error line. */
export const hasTrackedChanges = async (checkout: string): Promise<boolean> => (await readStatus(checkout, 'no')).length > 0;
