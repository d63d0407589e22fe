// Due dates and sprints are days, not points in time: they are read in the user's own time zone.

/** Midnight of the day in the first ten characters; null if they are no date. */
export function localDay(value: string | null | undefined): Date | null {
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)/.exec(value ?? '') ?? [];
  const date = new Date(Number(year), Number(month) - 1, Number(day));
  return date.getDate() === Number(day) ? date : null;
}

export function today(now = Date.now()): Date {
  const date = new Date(now);
  date.setHours(0, 0, 0, 0);
  return date;
}

/** Whole days from one midnight to another, even if the clocks change in between. */
export const daysBetween = (from: Date, to: Date): number => Math.round((to.getTime() - from.getTime()) / 86_400_000);

/** "May 10", and "May 10, 2025" in another year. */
const formatDay = (date: Date): string =>
  date.toLocaleDateString(undefined, {
    month: 'short',
    day: 'numeric',
    ...(date.getFullYear() !== new Date().getFullYear() && { year: 'numeric' }),
  });

/** Like `formatDay`. A text that is no date is returned as it is. */
export function formatDueDate(value: string | null | undefined): string {
  const day = localDay(value);
  return day ? formatDay(day) : (value ?? '');
}

/** A task is overdue from the first moment of the day after its due date. */
export function isPast(value: string | null | undefined, now: number): boolean {
  const day = localDay(value);
  return day !== null && day < today(now);
}

/** A server's time in milliseconds. Without a time zone it is in UTC. Null if there is none. */
export function parseServerTime(value: string | null | undefined): number | null {
  const text = value ?? '';
  const zoned = /z/i.test(text) || /[+-]\d\d:?\d\d$/.test(text);
  const time = Date.parse(zoned ? text : `${text.replace(' ', 'T')}Z`);
  return Number.isNaN(time) ? null : time;
}
