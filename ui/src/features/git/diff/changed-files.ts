// What a card says about a changed file, and whether it is open at first.
import type { ChangedFile } from '#contract/taskgit.js';
import { withVisibleControls } from '#contract/text.js';
import type { Tone } from '../../../kit/tone.js';

const MAX_EXPANDED_FILES = 10;
const MAX_EXPANDED_FILE_LINES = 400;
const MAX_EXPANDED_LINES = 2000;
const TOO_LARGE = 'The diff of this file is too large to show here.';

const DIFF_STATUS_LETTERS = new Map<string, { letter: string; label: string; tone: Tone }>([
  ['A', { letter: 'A', label: 'Added', tone: 'ok' }],
  ['?', { letter: 'U', label: 'Untracked', tone: 'ok' }],
  ['M', { letter: 'M', label: 'Modified', tone: 'warning' }],
  ['D', { letter: 'D', label: 'Deleted', tone: 'danger' }],
  ['R', { letter: 'R', label: 'Renamed', tone: 'info' }],
  ['C', { letter: 'C', label: 'Copied', tone: 'info' }],
  ['T', { letter: 'T', label: 'Type changed', tone: 'warning' }],
]);

export const statusLetter = (status: string) =>
  DIFF_STATUS_LETTERS.get(status) ?? { letter: status, label: status, tone: 'muted' as const };

export const pathLabel = ({ path, oldPath }: { path: string; oldPath: string | null }): string =>
  withVisibleControls(oldPath ? `${oldPath} -> ${path}` : path);

const changedLines = (file: ChangedFile) => file.additions + file.deletions;

export const shouldExpandDiffFile = (file: ChangedFile, all: readonly ChangedFile[]): boolean =>
  !file.omitted &&
  all.length <= MAX_EXPANDED_FILES &&
  changedLines(file) <= MAX_EXPANDED_FILE_LINES &&
  all.reduce((sum, other) => sum + changedLines(other), 0) <= MAX_EXPANDED_LINES;

/** The text that is shown if there is no diff. `parsed`: the diff has a section for the file, but no changed line. */
export function diffFileNote({ binary, omitted, status, cut }: ChangedFile, parsed: boolean): string {
  if (binary) return 'Binary file not shown.';
  if (omitted) return TOO_LARGE;
  if (parsed) return status === 'R' ? 'Renamed without content changes.' : 'No content changes.';
  return cut ? 'Not shown (change set truncated).' : TOO_LARGE;
}
