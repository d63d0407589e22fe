// Converts a provider's record of a rate limit to the form that the page shows.
import type { UsageWindow } from '../../../contract/usage.js';
import { numberOf, recordOf, textOf } from '../../../contract/values.js';

export const MINUTES_5H = 300;
export const MINUTES_WEEK = 10_080;
const MINUTES_DAY = 1440;
/** A larger number is in milliseconds, a smaller one in seconds. */
const EPOCH_MS_THRESHOLD = 1e12;

/** Converts epoch seconds, epoch milliseconds or a date as text to milliseconds. */
export function timeOf(value: unknown): number | null {
  if (typeof value !== 'number') return numberOf(Date.parse(textOf(value)));
  return numberOf(value > EPOCH_MS_THRESHOLD ? value : value * 1000);
}

export function windowLabel(minutes: number | null): string {
  if (!minutes) return 'limit';
  if (minutes === MINUTES_WEEK) return 'wk';
  if (minutes % MINUTES_DAY === 0) return `${minutes / MINUTES_DAY}d`;
  return minutes % 60 === 0 ? `${minutes / 60}h` : 'limit';
}

/** Empty when the record contains no percentage. */
export function usageWindow(label: string, reported: unknown, minutes: number | null, now: number): UsageWindow[] {
  const limit = recordOf(reported);
  const used = [limit['used_percentage'], limit['utilization'], limit['used_percent']].find(value => typeof value === 'number');
  if (used === undefined) return [];
  const resetsAt = timeOf(limit['resets_at'] ?? limit['resetsAt']);
  const resetSinceUpdate = resetsAt !== null && resetsAt < now;
  const usedPercent = resetSinceUpdate ? 0 : Math.min(100, Math.max(0, used));
  return [{ label, usedPercent, windowMinutes: numberOf(limit['window_minutes']) ?? minutes, resetsAt, resetSinceUpdate }];
}
