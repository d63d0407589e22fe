// @vitest-environment happy-dom
import { Unicode11Addon } from '@xterm/addon-unicode11';
import { Terminal } from '@xterm/xterm';
import { expect, test, vi } from 'vitest';
import { createTerminalSearch, type SearchDirection } from './terminal-search.js';

async function showing(output: string) {
  const terminal = new Terminal({ cols: 10, rows: 4, scrollback: 20, allowProposedApi: true });
  terminal.loadAddon(new Unicode11Addon());
  terminal.unicode.activeVersion = '11';
  terminal.open(document.body.appendChild(document.createElement('div')));
  const write = (text: string) => new Promise<void>(written => terminal.write(text.replaceAll('\n', '\r\n'), written));
  await write(output);
  return { terminal, write, search: createTerminalSearch(terminal) };
}

test.each([
  ['in other letters', 'All DONE', 'done', 'DONE'],
  ['behind an emoji, accents and a gap', '✅ e\u0301e\u0301\x1b[2Cdone', 'done', 'done'],
  ['with accents', 'cafe\u0301s', 'fe\u0301', 'fe\u0301'],
  ['across the end of a row', '12345678error', 'error', 'error'],
  ['across the end of a row that has no room for a wide character', '12345678 构建', ' 构建', ' 构建'],
  ['as it is typed, not as a pattern', 'a-b a.b (c', 'a.b (c', 'a.b (c'],
  ['but not across lines', '12345678er\nror', 'error', ''],
])('a text is found %s', async (_, output, wanted, selected) => {
  const { terminal, search } = await showing(output);
  expect(search.find(wanted, 'here')).toBe(selected !== '');
  expect(terminal.getSelection()).toBe(selected);
});

test('the search goes around in both directions, and stays at its match while the text grows', async () => {
  const { terminal, search } = await showing('a1 a2 a3  a4 a5\na6');
  const find = (text: string, direction: SearchDirection) => {
    search.find(text, direction);
    const { x, y } = terminal.getSelectionPosition()!.start;
    return terminal.buffer.active.getLine(y)!.translateToString(true, x, x + 2);
  };
  const directions = ['next', 'next', 'here', 'next', 'next', 'next', 'next', 'next', 'previous', 'previous'] as const;
  expect(directions.map(direction => find('a', direction)).join(' ')).toBe('a1 a2 a2 a3 a4 a5 a6 a1 a6 a5');
  expect(find('a5', 'here')).toBe('a5');
  expect(find('A', 'next')).toBe('a6');
});

test('the search goes on from its match after a new width and more output, which leaves alone what the user selects', async () => {
  const { terminal, search } = await showing('one 1\n12345678 one 2\none 3');
  vi.useFakeTimers();
  search.find('one', 'next');
  search.find('one', 'next');
  terminal.resize(20, 4);
  vi.advanceTimersByTime(1000);
  search.find('2', 'here');
  expect(terminal.getSelectionPosition()!.start).toEqual({ x: 13, y: 1 });

  terminal.select(0, 2, 3);
  terminal.write('\r\nmore'.repeat(22));
  vi.advanceTimersByTime(1000);
  expect(terminal.getSelection()).toBe('one');
  search.find('one', 'next');
  expect(terminal.getSelectionPosition()!.start).toEqual({ x: 0, y: 1 });
  search.clear();
  expect(terminal.markers).toEqual([]);
});
