// Ages and durations. The wordings differ on purpose: a row has less room than a sentence.

const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const JUST_NOW_MS = 45 * SECOND;

/** "5 min ago". Both times in milliseconds. */
export function timeAgo(time: number | null | undefined, now: number): string {
  if (!time) return '-';
  const age = Math.max(0, now - time);
  if (age < JUST_NOW_MS) return 'just now';
  if (age < HOUR) return `${Math.floor(age / MINUTE)} min ago`;
  if (age < DAY) return `${Math.floor(age / HOUR)} h ago`;
  const days = Math.floor(age / DAY);
  return days < 30 ? `${days} d ago` : `${Math.floor(days / 30)} mo ago`;
}

/** "5m ago". Takes a time in any form that `Date` accepts. */
export function formatAgo(time: string | number | Date | null | undefined): string {
  const age = Math.max(0, Date.now() - new Date(time || NaN).getTime());
  if (Number.isNaN(age)) return '-';
  if (age < MINUTE) return 'just now';
  if (age < HOUR) return `${Math.floor(age / MINUTE)}m ago`;
  return age < DAY ? `${Math.floor(age / HOUR)}h ago` : `${Math.floor(age / DAY)}d ago`;
}

/** "now", "5m ago"; after `maxDays` the date. For a column of a table; `time` is in milliseconds. */
export function formatUpdatedAgo(time: number, now = Date.now(), maxDays = 30): string {
  const age = Math.max(0, now - time);
  if (age < MINUTE) return 'now';
  if (age < HOUR) return `${Math.floor(age / MINUTE)}m ago`;
  if (age < DAY) return `${Math.floor(age / HOUR)}h ago`;
  if (age < maxDays * DAY) return `${Math.floor(age / DAY)}d ago`;
  return formatMonthDay(time);
}

/** "May 10", in any year. */
export const formatMonthDay = (time: number): string =>
  new Date(time).toLocaleDateString(undefined, { month: 'short', day: 'numeric' });

/** "10:30 AM"; empty without a time. */
export const formatClock = (time: string | number | null): string =>
  time ? new Date(time).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' }) : '';

/** "Jun 18, 10:30 AM" */
export const formatMoment = (time: number): string =>
  new Date(time).toLocaleString(undefined, { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });

/** "now", "5m", "2d"; empty without a time. For a card; both times in milliseconds. */
export function compactAge(time: number | null, now: number): string {
  if (!time) return '';
  const age = now - time;
  if (age < MINUTE) return 'now';
  if (age < HOUR) return `${Math.floor(age / MINUTE)}m`;
  return age < DAY ? `${Math.floor(age / HOUR)}h` : `${Math.floor(age / DAY)}d`;
}

/** "12m", "1h 05m" */
export function formatSeconds(seconds: number): string {
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return `${minutes}m`;
  return `${Math.floor(minutes / 60)}h ${String(minutes % 60).padStart(2, '0')}m`;
}

/** The age to show, and the whole date for its tooltip. */
export function formatWikiDate(value: string | number | null | undefined, now: number): { short: string; full: string } {
  const date = new Date(value ?? NaN);
  const time = date.getTime();
  return Number.isNaN(time) ? { short: '', full: '' } : { short: timeAgo(time, now), full: date.toLocaleString() };
}
