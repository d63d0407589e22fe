import { plainDigits } from '#contract/text.js';

/**
 * Formats local times. The browser's format is created when it is first used, as this takes a while, and would stay in the time
 * zone of that moment even if the computer travels. So it is in UTC, and gets the local time as if it were that.
 */
export function timeFormat(options: Intl.DateTimeFormatOptions): (time: Date | number) => string {
  let format: Intl.DateTimeFormat | undefined;
  return time => {
    format ??= new Intl.DateTimeFormat(undefined, { ...options, timeZone: 'UTC' });
    const date = new Date(time);
    return format.format(date.getTime() - date.getTimezoneOffset() * 60_000);
  };
}

/** "May 10, 2026", as the user's system writes it. */
export const formatDate = timeFormat({ year: 'numeric', month: 'short', day: 'numeric' });

/** The system's language for dates. The app itself is in English, so a field for a number or a time needs this as its `lang`. */
export const dateLocale = (): string => new Intl.DateTimeFormat().resolvedOptions().locale;

const numericFormat = () =>
  new Intl.DateTimeFormat(undefined, {
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    calendar: 'gregory',
    numberingSystem: 'latn',
  });

/** "1/15/2027" for 2027-01-15, in the order that the user's system uses. `readDate` can read it. */
export const typedDate = (date: string): string =>
  numericFormat()
    .format(new Date(`${date}T00:00`))
    .replace(/[^\d./-]/g, ''); // some languages add a word or blanks

const PARTS = ['year', 'month', 'day'];
const DAY_MS = 24 * 3_600_000;
const HALF_A_YEAR_MS = 183 * DAY_MS;

/**
 * Year, month and day of a text such as "1/5/27" or "010527", in the order that the user's system uses. Two numbers are a month
 * and a day, one number is a day. A year of four digits in front or a month above 12 shows that the order is another one.
 */
function numbersOf(text: string): (string | undefined)[] {
  const order = numericFormat()
    .formatToParts()
    .flatMap(({ type }) => (PARTS.includes(type) ? type : []));
  const withoutSeparators = order[0] === 'year' ? /^(\d{4}|\d\d)?(\d\d)(\d\d)$/ : /^(\d\d)(\d\d)(\d{4}|\d\d)?$/;
  const typed = (withoutSeparators.exec(text)?.slice(1) ?? text.split(/[\s./-]+/)).filter(Boolean);
  if (typed.length > 3) return [];

  let given = typed[0]?.length === 4 ? PARTS : order;
  if (typed.length === 2) given = order.filter(part => part !== 'year');
  if (typed.length === 1) given = ['day'];
  const [year, month, day] = PARTS.map(part => typed[given.indexOf(part)]);
  return Number(month) > 12 ? [year, day, month] : [year, month, day];
}

/**
 * The year of a date such as "01-12" that was typed without one. It is the year of the date before, or one that is closer to it
 * and not past: in December, "1/12" is a day in next January, and "12/31" after that is a day in this December.
 */
function yearOf(day: string, before: string | null): string {
  const timeIn = (year: number) => Date.parse(`${year}-${day}`);
  let year = before ? Number(before.slice(0, 4)) : new Date().getFullYear();
  while (timeIn(year) < Date.now() - HALF_A_YEAR_MS) year++;
  const isNearer = timeIn(year - 1) > Date.parse(before ?? '') - HALF_A_YEAR_MS;
  const isPast = timeIn(year - 1) <= Date.now() - 2 * DAY_MS; // not past while it is still today in some time zone
  return String(isNearer && !isPast ? year - 1 : year);
}

/** The typed date as YYYY-MM-DD. A single number is a day in the month of `before`, the date that it replaces. */
export function readDate(text: string, before: string | null): string | null {
  let [year, month, day] = numbersOf(plainDigits(text));
  if (!month) [year, month] = before?.split('-') ?? [];
  if (!month || !day) return null;
  const dayOfYear = `${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  year ??= yearOf(dayOfYear, before);
  if (year.length === 2) year = `20${year}`;
  const date = `${year}-${dayOfYear}`;
  const exists = /^[1-9]\d{3}-\d\d-\d\d$/.test(date) && new Date(`${date}T00:00`).getDate() === Number(day);
  return exists ? date : null;
}
