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

const DOUBLE_PRESS_MS = 500;

/**
 * The second half of a double press of Enter would send what is half written where the focus has gone meanwhile, such as the
 * message below the question that the first half has answered.
 */
export function keepDoublePressInPlace(): () => void {
  let first: KeyboardEvent | null = null;
  function onKeyDown(event: KeyboardEvent): void {
    const isSecond = first?.key === 'Enter' && event.key === 'Enter' && event.timeStamp - first.timeStamp < DOUBLE_PRESS_MS;
    if (!isSecond || event.target === first?.target || !(event.target instanceof HTMLTextAreaElement)) {
      first = event;
      return;
    }
    event.preventDefault();
    event.stopPropagation();
  }
  const forget = () => {
    first = null;
  };
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  window.addEventListener('keydown', onKeyDown, options);
  for (const type of ['input', 'pointerdown']) window.addEventListener(type, forget, options);
  return () => listening.abort();
}
