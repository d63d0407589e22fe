/** Tab and the arrow keys are left out: they move the focus themselves, and go on doing so while they are held. */
const typesOrPresses = ({ key }: KeyboardEvent) => key.length === 1 || ['Enter', 'Delete', 'Backspace'].includes(key);

/**
 * A held key repeats only where it was pressed. What it has opened gets the focus while the key is still down, and would take the
 * repeats as input: a form would be sent, and a list would choose its first entry. What gets the focus once something has been
 * deleted would be deleted as well. The returned function stops this.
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
 * When Enter is pressed twice, the focus may move in between, for example from a question to the message field below it. The
 * second press would send a half-written message, so it is dropped.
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
