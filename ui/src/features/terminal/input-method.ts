import type { Terminal } from '@xterm/xterm';

/** The browser's code for each key that an input method takes. */
const TAKEN_KEY = 229;

/** The library would drop the key after one of these, such as the Enter after "é". */
const PREPARING_KEYS = ['AltGraph', 'Dead'];

/**
 * Sends all text, such as letters and Korean syllables, as soon as the browser reports it. The library would read what an input
 * method enters from its text field a moment later, when the next key has changed it. So the field only holds the word in progress.
 */
export function sendText(terminal: Terminal): void {
  const listen = <Type extends keyof HTMLElementEventMap>(type: Type, listener: (event: HTMLElementEventMap[Type]) => void) =>
    terminal.element!.addEventListener(type, listener, { capture: true });

  listen('keydown', event => {
    const { keyCode, key, isComposing, ctrlKey, altKey, metaKey } = event;
    // On a busy computer, a key may enter another character than its own. During a word, a named key, such as Shift, does not end it.
    const isText = key.length === 1 ? !ctrlKey && !altKey && !metaKey : isComposing || PREPARING_KEYS.includes(key);
    if (isText || keyCode === TAKEN_KEY) event.stopPropagation();
    // With Ctrl+C, the library would send the word so far, and its end would send it again.
    else if (isComposing) terminal.textarea!.value = '';
  });
  listen('keypress', event => event.stopPropagation());
  listen('beforeinput', event => {
    if (event.inputType !== 'insertText') return;
    event.preventDefault();
    terminal.input(event.data ?? '');
  });
  listen('compositionend', ({ data }) => {
    terminal.input(data);
    terminal.textarea!.value = '';
  });
}
