// @vitest-environment happy-dom
import { Terminal } from '@xterm/xterm';
import { expect, test, vi } from 'vitest';
import { cleanPastes, paste } from './clipboard.js';

test.each([
  ['says that it supports pasting', '\x1b[?2004h$ \x1b[?2004lcat\r\n', 0],
  ['has had time to say so', '', 3000],
])('several lines wait until a program that has shown something %s', (_, output, ms) => {
  vi.useFakeTimers();
  const terminal = new Terminal();
  terminal.open(document.body.appendChild(document.createElement('div')));
  cleanPastes(terminal);
  let sent = '';
  terminal.onData(data => (sent += data));
  function show(text: string): void {
    terminal.write(text);
    // Gives the terminal time to parse the text before the paste, but far less than the 3000 ms
    // after which it counts as started.
    vi.advanceTimersByTime(100);
    paste(terminal, 'one\ntwo\n');
  }
  show('Welcome!');
  expect(sent).toBe('');
  vi.advanceTimersByTime(ms);
  show(output);
  // The first paste was dropped, not kept for later. The mode is off again by now, so no paste
  // marks surround the lines.
  expect(sent).toBe('one\rtwo\r');
});
