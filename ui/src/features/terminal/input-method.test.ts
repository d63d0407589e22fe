// @vitest-environment happy-dom
import { Terminal } from '@xterm/xterm';
import { beforeEach, expect, test, vi } from 'vitest';
import { sendText } from './input-method.js';

beforeEach(() => void vi.useFakeTimers());

/** Reports keys as Chromium does on Linux, with and without an input method. */
function keyboardOf({ textarea }: Terminal) {
  const field = textarea!;
  let word = '';
  let isComposing = false;
  // Returns false when a listener has cancelled the event. The callers then leave out what would
  // follow, as a browser does.
  const dispatch = (type: string, properties: object) =>
    field.dispatchEvent(Object.assign(new Event(type, { bubbles: true, cancelable: true, composed: true }), properties));
  // The first key of a word still reports isComposing as false, so only its code 229 tells that
  // the input method took it.
  const press = (key: string, keyCode: number, more = {}) => dispatch('keydown', { key, keyCode, isComposing, ...more });
  function insert(data: string): void {
    const input = { data, inputType: 'insertText' };
    // sendText cancels this event and sends the data itself, so the field stays unchanged and no
    // input event follows.
    if (!dispatch('beforeinput', input)) return;
    field.value += data;
    dispatch('input', input);
  }
  /** The input method takes a key, and changes the word in progress. */
  function compose(text: string): void {
    press('Process', 229);
    if (!isComposing) dispatch('compositionstart', { data: '' });
    isComposing = true;
    dispatch('compositionupdate', { data: text });
    // Replaces only the word in progress: from "t" to "tiê", the last character is cut and three
    // are added.
    field.value = field.value.slice(0, field.value.length - word.length) + text;
    word = text;
  }
  function end(text: string): void {
    compose(text);
    // Reset before the event, so that the next word starts a new composition and cuts nothing from
    // the field.
    [isComposing, word] = [false, ''];
    dispatch('compositionend', { data: text });
  }
  return {
    dispatch,
    press,
    compose,
    end,
    insert,
    /** On a busy computer, a syllable may arrive as the character of the next key. */
    type(key: string, entered = key): void {
      if (press(key, key.charCodeAt(0)) && dispatch('keypress', { key: entered, charCode: entered.charCodeAt(0) }))
        insert(entered);
    },
    /** Korean takes the syllable back, and inserts it. */
    syllable(text: string): void {
      compose(text);
      // The composition ends without text, so the syllable is sent once, by the insert that
      // follows.
      end('');
      insert(text);
    },
  };
}

test.each<[string, string, (keys: ReturnType<typeof keyboardOf>) => void]>([
  [
    'Korean',
    '값을 A한삶\r',
    keys => {
      keys.syllable('값');
      keys.syllable('을');
      for (const key of ' A') keys.type(key);
      keys.syllable('한');
      // The key says "m" but "삶" is entered, so a program that got the keydown's character would
      // get the wrong one.
      keys.type('m', '삶');
      keys.press('Enter', 13);
    },
  ],
  [
    'Vietnamese, and accents of their own keys',
    'tiếng ê\r^[a',
    keys => {
      for (const text of ['t', 'tiê', 'tiếng']) keys.compose(text);
      keys.end('tiếng ');
      keys.press('Dead', 222);
      keys.compose('^');
      keys.end('ê');
      keys.press('Enter', 13);
      keys.compose('^');
      // A named key within a word must not end it. The "^[" that follows is a caret and a bracket,
      // not Escape.
      keys.press('AltGraph', 225);
      keys.end('^[');
      keys.type('a');
    },
  ],
  [
    'Ctrl+C in a word, and an emoji from a window of the system after Ctrl+0',
    '\x03ですA😀',
    keys => {
      keys.compose('で');
      // The library handles this key and sends \x03. The field is emptied first, so "で" is not
      // sent ahead of "です".
      keys.press('c', 67, { ctrlKey: true });
      keys.end('です');
      keys.type('A');
      keys.dispatch('keypress', { key: '0', charCode: 48, ctrlKey: true }); // inserts nothing
      // No keydown announces the emoji, so the insert alone has to deliver it.
      keys.insert('😀');
    },
  ],
])('a program gets what an input method enters, once and in order: %s', (_, expected, write) => {
  const terminal = new Terminal();
  terminal.open(document.body.appendChild(document.createElement('div')));
  // Needs the opened terminal, because it listens on its element.
  sendText(terminal);
  let sent = '';
  terminal.onData(data => (sent += data));
  write(keyboardOf(terminal));
  // Lets delayed reads of the field happen too, so that a text sent twice would show up here.
  vi.runAllTimers();
  expect(sent).toBe(expected);
});
