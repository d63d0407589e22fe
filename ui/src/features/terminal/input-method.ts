import type { Terminal } from '@xterm/xterm';

/** The browser's code for each key that an input method takes. */
const TAKEN_KEY = 229;

/**
 * Sends what an input method enters, such as Korean syllables or an accented letter, as soon as the browser reports it. The library
 * would read it from its text field a moment later, when the next key has changed it. So the field only holds the word in progress.
 */
export function sendComposedText(terminal: Terminal): void {
  const listen = <Type extends keyof HTMLElementEventMap>(type: Type, listener: (event: HTMLElementEventMap[Type]) => void) =>
    terminal.element!.addEventListener(type, listener, { capture: true });
  /** The library sends what a key press enters. */
  let isPressed = false;

  listen('keydown', event => {
    const { keyCode, key, isComposing, ctrlKey, altKey, metaKey } = event;
    // A key may enter another character than its own, which only its `keypress` knows. A named key, such as AltGraph, ends no word.
    const isText = key.length === 1 ? !ctrlKey && !altKey && !metaKey : isComposing;
    if (isText || keyCode === TAKEN_KEY) event.stopPropagation();
    // With Ctrl+C, the library would send the word so far, and its end would send it again.
    else if (isComposing) terminal.textarea!.value = '';
  });
  listen('keypress', () => {
    isPressed = true;
  });
  listen('beforeinput', event => {
    if (event.inputType !== 'insertText') return;
    event.preventDefault();
    if (!isPressed) terminal.input(event.data ?? '');
    isPressed = false;
  });
  listen('compositionend', ({ data }) => {
    terminal.input(data);
    terminal.textarea!.value = '';
  });
}
