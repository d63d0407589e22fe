const REGION = 'announcements';
/** Some screen readers read a text only a while after it has come. */
const STAYS_MS = 10_000;

/**
 * Has a screen reader say something that nobody sees arrive: once, and after the sentence that it is reading. What shows in a
 * toast or a Callout is said already.
 */
export function announce(text: string): void {
  const line = document.createElement('p');
  line.textContent = text;
  document.getElementById(REGION)?.append(line);
  setTimeout(() => line.remove(), STAYS_MS);
}

/** Once per page. It has to be there before its first text, and an open dialog hides everything else but this. */
export const Announcer = () => <div id={REGION} role="log" aria-label="Announcements" aria-live="polite" className="sr-only" />;
