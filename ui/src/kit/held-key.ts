/** Tab and the arrow keys move the focus themselves, and go on for as long as they are held. */
const typesOrPresses = ({ key }: KeyboardEvent) => key.length === 1 || key === 'Enter';

/**
 * A long press counts only where it began. What it has opened gets the focus while the key is still down, and would take the rest
 * of the press for an answer: a form would be sent, and a list would choose its first entry. The returned function stops this.
 */
export function keepHeldKeyInPlace(): () => void {
  let beganAt: EventTarget | null = null;
  function onKeyDown(event: KeyboardEvent): void {
    if (!event.repeat) {
      beganAt = event.target;
      return;
    }
    if (event.target === beganAt || !typesOrPresses(event)) return;
    event.preventDefault();
    event.stopPropagation();
  }
  window.addEventListener('keydown', onKeyDown, true);
  return () => window.removeEventListener('keydown', onKeyDown, true);
}
