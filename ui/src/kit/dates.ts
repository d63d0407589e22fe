/** Made at its first use, since that takes a while. */
let day: Intl.DateTimeFormat | undefined;
const dayFormat = () => (day ??= new Intl.DateTimeFormat(undefined, { year: 'numeric', month: 'short', day: 'numeric' }));

/** "May 10, 2026", as the user's system writes it. */
export const formatDate = (date: Date | number): string => dayFormat().format(date);

/** The system's language for dates. The app's words are English, so a field for a number or a time needs this as its `lang`. */
export const dateLocale = (): string => dayFormat().resolvedOptions().locale;

const numericFormat = () =>
  new Intl.DateTimeFormat(undefined, {
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    calendar: 'gregory',
    numberingSystem: 'latn',
  });

/** "1/15/2027" for 2027-01-15, in the order of the user's system: `readDate` can read it. */
export const typedDate = (date: string): string =>
  numericFormat()
    .format(new Date(`${date}T00:00`))
    .replace(/[^\d./-]/g, ''); // some languages add a word or blanks

const PARTS = ['year', 'month', 'day'];
const DAY_MS = 24 * 3_600_000;
const HALF_A_YEAR_MS = 183 * DAY_MS;

/**
 * Year, month and day of "1/5/27" or "010527" in the order of the user's system. Two numbers are a month and a day, and one is a
 * day. Another order is recognised by a year of four digits in front, or a month above 12.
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
 * The year of a day such as "01-12" that was typed without one. It is that of the date before, but not long past: who postpones a
 * task to "1/12" in December means next January, and who then wants it by "12/31" means this December.
 */
function yearOf(day: string, before: string | null): string {
  const timeIn = (year: number) => Date.parse(`${year}-${day}`);
  let year = before ? Number(before.slice(0, 4)) : new Date().getFullYear();
  while (timeIn(year) < Date.now() - HALF_A_YEAR_MS) year++;
  const isNearer = timeIn(year - 1) > Date.parse(before ?? '') - HALF_A_YEAR_MS;
  const isPast = timeIn(year - 1) <= Date.now() - 2 * DAY_MS; // not yet while it is today in some time zone
  return String(isNearer && !isPast ? year - 1 : year);
}

/** The date that was typed in place of `before`, as YYYY-MM-DD. A day alone is one of the same month. */
export function readDate(text: string, before: string | null): string | null {
  let [year, month, day] = numbersOf(text);
  if (!month) [year, month] = before?.split('-') ?? [];
  if (!month || !day) return null;
  const dayOfYear = `${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  year ??= yearOf(dayOfYear, before);
  if (year.length === 2) year = `20${year}`;
  const date = `${year}-${dayOfYear}`;
  const exists = /^[1-9]\d{3}-\d\d-\d\d$/.test(date) && new Date(`${date}T00:00`).getDate() === Number(day);
  return exists ? date : null;
}
