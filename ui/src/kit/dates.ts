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
 * The date that "1/5/27" or "010527" means in the order of the user's system, as YYYY-MM-DD. What it leaves out is as in `now`: the
 * year, or also the month. But without a year, it is not long past: who postpones a task to "1/12" in December means next January,
 * and who then wants it by "12/31" means this December.
 * Another order is recognised by a year of four digits in front, or a month above 12.
 */
export function readDate(text: string, now: string | null): string | null {
  const order = numericFormat()
    .formatToParts()
    .flatMap(({ type }) => (PARTS.includes(type) ? type : []));
  const withoutSeparators = order[0] === 'year' ? /^(\d{4}|\d\d)?(\d\d)(\d\d)$/ : /^(\d\d)(\d\d)(\d{4}|\d\d)?$/;
  const typed = (withoutSeparators.exec(text)?.slice(1) ?? text.split(/[\s./-]+/)).filter(Boolean);
  if (typed.length === 0 || typed.length > 3) return null;

  let given = typed[0]?.length === 4 ? PARTS : order;
  if (typed.length === 2) given = order.filter(part => part !== 'year');
  if (typed.length === 1) given = ['day'];
  const known = now?.split('-') ?? [String(new Date().getFullYear())];
  let [year = '', month = '', day = ''] = PARTS.map((part, i) => typed[given.indexOf(part)] ?? known[i]);
  if (Number(month) > 12) [month, day] = [day, month];
  const dateIn = (year: string) => `${year.length === 2 ? '20' : ''}${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  if (typed.length === 2) {
    while (Date.parse(dateIn(year)) < Date.now() - HALF_A_YEAR_MS) year = String(Number(year) + 1);
    const yearBefore = String(Number(year) - 1);
    const isNearer = Date.parse(dateIn(yearBefore)) > Date.parse(now ?? '') - HALF_A_YEAR_MS;
    if (isNearer && Date.parse(dateIn(yearBefore)) > Date.now() - 2 * DAY_MS) year = yearBefore; // today in every time zone
  }
  const date = dateIn(year);
  const exists = /^[1-9]\d{3}-\d\d-\d\d$/.test(date) && new Date(`${date}T00:00`).getDate() === Number(day);
  return exists ? date : null;
}
