// Due dates and sprints are days, not moments: they are read in the user's own time zone.

/** Midnight of the day that the first ten characters name; null for none, or for what is no date. */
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

/** Whole days from one midnight to another, also over a change of the clocks. */
export const daysBetween = (from: Date, to: Date): number => Math.round((to.getTime() - from.getTime()) / 86_400_000);

/** "May 10", and "May 10, 2025" in another year. */
const formatDay = (date: Date): string =>
  date.toLocaleDateString(undefined, {
    month: 'short',
    day: 'numeric',
    ...(date.getFullYear() !== new Date().getFullYear() && { year: 'numeric' }),
  });

/** As `formatDay`; what is no date shows as it came. */
export function formatDueDate(value: string | null | undefined): string {
  const day = localDay(value);
  return day ? formatDay(day) : (value ?? '');
}

/** A task is overdue from the first moment of the day after its due date. */
export function isPast(value: string | null | undefined, now: number): boolean {
  const day = localDay(value);
  return day !== null && day < today(now);
}

/** A server's time in milliseconds; one without a zone is UTC. Null for none. */
export function parseServerTime(value: string | null | undefined): number | null {
  const text = value ?? '';
  const zoned = /z/i.test(text) || /[+-]\d\d:?\d\d$/.test(text);
  const time = Date.parse(zoned ? text : `${text.replace(' ', 'T')}Z`);
  return Number.isNaN(time) ? null : time;
}
