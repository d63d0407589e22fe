/** Made at its first use, since that takes a while. */
let day: Intl.DateTimeFormat | undefined;
const dayFormat = () => (day ??= new Intl.DateTimeFormat(undefined, { year: 'numeric', month: 'short', day: 'numeric' }));

/** "May 10, 2026", as the user's system writes it. */
export const formatDate = (date: Date | number): string => dayFormat().format(date);

/** The system's language for dates. The app's words are English, so a field for a date or a time needs this as its `lang`. */
export const dateLocale = (): string => dayFormat().resolvedOptions().locale;

/** The date that "1/5/27" means in the order of the user's system, as YYYY-MM-DD. What it leaves out is as in `now`. */
export function readDate(text: string, now: string | null): string | null {
  const numbers = text.split(/\D/);
  const order = new Intl.DateTimeFormat(undefined, { dateStyle: 'short' })
    .formatToParts()
    .flatMap(({ type }) => (type === 'literal' ? [] : type));
  const known = now?.split('-') ?? [];
  const [year = '', month = '', day = ''] = (['year', 'month', 'day'] as const).map(
    (part, i) => numbers[order.indexOf(part)] || known[i],
  );
  const date = `${year.length === 2 ? '20' : ''}${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`;
  const exists = new Date(`${date}T00:00`).getDate() === Number(day);
  return exists ? date : null;
}
