import type { KeyboardEvent } from 'react';

/** Marks the button with a line's number. */
export const LINE_BUTTON = 'data-diff-line';

const isAfter = (element: Element, other: Element) =>
  (other.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0 && !other.contains(element);

/**
 * The arrow keys move between the lines of a file, and Tab leaves them. With a tab stop on each line, a review would need
 * hundreds of key presses. The focus is on a line's button, or on the row of a new note.
 */
export function moveBetweenLines(event: KeyboardEvent<HTMLElement>): void {
  const { key, shiftKey, altKey, ctrlKey, metaKey, currentTarget: file } = event;
  const at = event.target as HTMLElement;
  if (!at.matches(`[${LINE_BUTTON}], tr`) || altKey || ctrlKey || metaKey) return;
  if (key === 'Tab') {
    const stops = [...file.querySelectorAll<HTMLElement>('button, textarea')];
    const onwards = shiftKey ? stops.filter(stop => isAfter(at, stop)).toReversed() : stops.filter(stop => isAfter(stop, at));
    const end = onwards.findIndex(stop => !stop.hasAttribute(LINE_BUTTON));
    const lastLine = onwards.at(end < 0 ? -1 : end - 1);
    if (end !== 0) lastLine?.focus({ preventScroll: true }); // the browser then continues from there
    return;
  }
  const lines = [...file.querySelectorAll<HTMLElement>(`[${LINE_BUTTON}]`)];
  let next: HTMLElement | undefined;
  if (key === 'ArrowDown') next = lines.find(line => isAfter(line, at));
  if (key === 'ArrowUp') next = lines.findLast(line => isAfter(at, line));
  if (!next) return;
  event.preventDefault();
  next.focus({ preventScroll: true });
  next.scrollIntoView({ block: 'nearest' });
}
