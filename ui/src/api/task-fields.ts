// Checks the fields of a task, and formats estimates.
import { plainDigits } from '#contract/text.js';
import { numberOf } from '#contract/values.js';

export const PRIORITY_OPTIONS = [
  { value: 0, label: 'High' },
  { value: 1, label: 'Medium' },
  { value: 2, label: 'Low' },
] as const;

/** A task without a priority counts as having the middle one. */
export const readPriority = (value: unknown): number => numberOf(value) ?? 1;

/** Hours and minutes: "2:30", "120:00". */
const DURATION_PATTERN = /^(\d{1,3}):([0-5]\d)$/;
const TITLE_MAX_CHARS = 255;

// Each check returns a sentence for the user, or null if the text is valid.

export function checkTaskTitle(text: string): string | null {
  const { length } = text.trim();
  if (length === 0) return 'Title cannot be empty';
  return length > TITLE_MAX_CHARS ? `Title cannot exceed ${TITLE_MAX_CHARS} characters` : null;
}

export const checkStoryPoints = (text: string): string | null =>
  /^\d*$/.test(plainDigits(text)) ? null : 'Story points must be a whole number (0 or more)';

export const checkDuration = (text: string): string | null =>
  text.trim() === '' || DURATION_PATTERN.test(plainDigits(text)) ? null : 'Use HH:MM, e.g. 2:30';

/** Empty if there is no estimate. */
export function formatDuration(seconds: number | null | undefined): string {
  if (!seconds) return '';
  const minutes = Math.round(seconds / 60);
  return `${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, '0')}`;
}

/** In seconds; 0 if the text is not a duration. */
export function parseDuration(text: string): number {
  const [, hours, minutes] = DURATION_PATTERN.exec(plainDigits(text)) ?? [];
  return Number(hours ?? 0) * 3600 + Number(minutes ?? 0) * 60;
}
