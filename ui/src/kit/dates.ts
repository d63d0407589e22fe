/** Made at its first use, since that takes a while. */
let day: Intl.DateTimeFormat | undefined;
const dayFormat = () => (day ??= new Intl.DateTimeFormat(undefined, { year: 'numeric', month: 'short', day: 'numeric' }));

/** "May 10, 2026", as the user's system writes it. */
export const formatDate = (date: Date | number): string => dayFormat().format(date);

/** The system's language for dates. The app's words are English, so a field for a date or a time needs this as its `lang`. */
export const dateLocale = (): string => dayFormat().resolvedOptions().locale;

const partsInOrder = () =>
  new Intl.DateTimeFormat(undefined, { dateStyle: 'short' })
    .formatToParts()
    .flatMap(({ type }) => (type === 'literal' ? [] : type));

/**
 * The date that "1/5/27" means in the order of the user's system, as YYYY-MM-DD. What it leaves out is as in `now`. Another order
 * is recognised by a year of four digits in front, or a month above 12.
 */
export function readDate(text: string, now: string | null): string | null {
  const numbers = text.split(/\D/);
  const order = numbers[0]!.length === 4 ? ['year', 'month', 'day'] : partsInOrder();
  const known = now?.split('-') ?? [];
  let [year = '', month = '', day = ''] = ['year', 'month', 'day'].map((part, i) => numbers[order.indexOf(part)] || known[i]);
  if (Number(month) > 12) [month, day] = [day, month];
  const date = `${year.length === 2 ? '20' : ''}${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  const exists = new Date(`${date}T00:00`).getDate() === Number(day);
  return exists ? date : null;
}
