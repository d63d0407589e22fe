/*
 * Turns a duration and an ISO date into short texts, with "0ms" or an empty text for unusable
 * input.
 */
import { timeFormat } from '../../kit/dates.js';

const MINUTE_MS = 60_000;

/** "2.5s", "42s", "1m 5s" */
export function formatElapsed(ms: number): string {
  if (!Number.isFinite(ms) || ms < 0) return '0ms';
  if (ms < 1000) return `${Math.max(1, Math.round(ms))}ms`;
  // Rounded before the comparison: 9999 ms gives 100 tenths, so it becomes "10s", not "10.0s".
  const tenths = Math.round(ms / 100);
  if (tenths < 100) return `${(tenths / 10).toFixed(1)}s`;
  const seconds = Math.round(ms / 1000);
  if (ms < MINUTE_MS) return `${seconds}s`;
  // 7,203,000 ms gives h 2, m 0, s 3, and the zero is dropped: "2h 3s".
  const units = { h: Math.floor(seconds / 3600), m: Math.floor(seconds / 60) % 60, s: seconds % 60 };
  return Object.entries(units)
    .flatMap(([unit, count]) => (count > 0 ? `${count}${unit}` : []))
    .join(' ');
}

const messageTime = timeFormat({ month: '2-digit', day: '2-digit', hour: 'numeric', minute: '2-digit' });

export function formatMessageTime(iso: string): string {
  const time = Date.parse(iso);
  return Number.isNaN(time) ? '' : messageTime(time);
}
