// What screens that show changed files have in common.
import type { ChangedFile } from '#contract/taskgit.js';

/** There is no file left to look at. */
export const DELETED_STATUS_LETTER = 'D';

export const COMPARE_CHOICES = [
  { value: 'working', label: 'Uncommitted' },
  { value: 'branch', label: 'Branch vs base' },
] as const;
export const DIFF_LAYOUTS = [
  { value: 'unified', label: 'Unified' },
  { value: 'split', label: 'Split' },
] as const;

const TOO_LARGE = 'The diff of this file is too large to show here.';

/** Stands in place of a diff. `parsed`: the diff has a section for the file, although without a changed line. */
export function diffReasonText({ binary, omitted, status, cut }: ChangedFile, parsed: boolean): string {
  if (binary) return 'Binary file not shown.';
  if (omitted) return TOO_LARGE;
  if (parsed) return status === 'R' ? 'Renamed without content changes.' : 'No content changes.';
  return cut ? 'Not shown (change set truncated).' : TOO_LARGE;
}

/** A line of a diff: an unchanged one has a number on each side. */
export type DiffLine =
  { type: 'insert' | 'delete'; lineNumber: number } | { type: 'normal'; oldLineNumber: number; newLineNumber: number };

/** The line that a review note names: where it stands now, or stood before it was deleted. */
export const changeLineNumber = (line: DiffLine): number => (line.type === 'normal' ? line.newLineNumber : line.lineNumber);

let notes = 0;
/** Unique as long as the page lives. */
export const nextNoteId = (): string => `note-${++notes}`;
