import { isTextField } from './focus-return.js';

/** Tab and the arrow keys are left out: they move the focus themselves, and go on doing so while they are held. */
const typesOrPresses = ({ key }: KeyboardEvent) => key.length === 1 || ['Enter', 'Escape', 'Delete', 'Backspace'].includes(key);

/**
 * A held key repeats only where it was pressed. What it has opened gets the focus while the key is still down, and would take the
 * repeats as input: a form would be sent, and a list would choose its first entry. What gets the focus once something has been
 * deleted or closed would be deleted or closed as well. The returned function stops this.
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

/** Enter would send a half-written message. Escape would throw away what was written, or stop the agent in a terminal. */
const doesHarm = ({ key, target }: KeyboardEvent): boolean =>
  key === 'Enter' ? target instanceof HTMLTextAreaElement : key === 'Escape' && target instanceof Element && isTextField(target);

/**
 * When Enter or Escape is pressed twice, the focus may move in between, for example from a question to the message field below it,
 * or from the palette to the description behind it. The second press was not meant for that field, so it is dropped.
 */
export function keepDoublePressInPlace(): () => void {
  let first: KeyboardEvent | null = null;
  function onKeyDown(event: KeyboardEvent): void {
    if (event.repeat) return; // it is no second press
    const isSecond = first?.key === event.key && event.timeStamp - first.timeStamp < DOUBLE_PRESS_MS;
    if (!isSecond || event.target === first?.target || !doesHarm(event)) {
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
