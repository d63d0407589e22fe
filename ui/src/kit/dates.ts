/** Made at its first use, since that takes a while. */
let day: Intl.DateTimeFormat | undefined;
const dayFormat = () => (day ??= new Intl.DateTimeFormat(undefined, { year: 'numeric', month: 'short', day: 'numeric' }));

/** "May 10, 2026", as the user's system writes it. */
export const formatDate = (date: Date | number): string => dayFormat().format(date);

/** The system's language for dates. The app's words are English, so a field for a date or a time needs this as its `lang`. */
export const dateLocale = (): string => dayFormat().resolvedOptions().locale;
