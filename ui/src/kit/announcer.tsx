const REGION = 'announcements';
/** Some screen readers read a new text only after a while. */
const STAYS_MS = 10_000;

/**
 * Has a screen reader say something that appears without the user looking there: once, and after the sentence that it is reading.
 * Toasts and Callouts are read out anyway.
 */
export function announce(text: string): void {
  const line = document.createElement('p');
  line.textContent = text;
  document.getElementById(REGION)?.append(line);
  setTimeout(() => line.remove(), STAYS_MS);
}

/** Once per page. It must exist before its first text. An open dialog hides everything else from screen readers, but not this. */
export const Announcer = () => <div id={REGION} role="log" aria-label="Announcements" aria-live="polite" className="sr-only" />;
