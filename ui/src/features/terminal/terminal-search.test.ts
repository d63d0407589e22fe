// @vitest-environment happy-dom
import { Unicode11Addon } from '@xterm/addon-unicode11';
import { Terminal } from '@xterm/xterm';
import { afterEach, expect, test, vi } from 'vitest';
import { createTerminalSearch, type SearchDirection } from './terminal-search.js';

// Some tests switch to fake timers after their terminal is set up; the next test needs real ones
// for its first write.
afterEach(() => void vi.useRealTimers());

/**
 * Opens a terminal that already shows the output, with a search on it. `bar.found` holds what the
 * search reported last, including reports that come after later output.
 */
async function showing(output: string) {
  // Rows of 10 cells make short texts wrap, and 4 rows plus a scrollback of 20 keep 24 rows at
  // most. The positions expected below follow from these numbers.
  const terminal = new Terminal({ cols: 10, rows: 4, scrollback: 20, allowProposedApi: true });
  terminal.loadAddon(new Unicode11Addon());
  // Under these width rules an emoji takes two cells, which the search must count to select the
  // right ones.
  terminal.unicode.activeVersion = '11';
  terminal.open(document.body.appendChild(document.createElement('div')));
  // A line feed alone would move down without returning to the first column.
  const write = (text: string) => new Promise<void>(written => terminal.write(text.replaceAll('\n', '\r\n'), written));
  await write(output);
  const search = createTerminalSearch(terminal);
  const bar = { found: false };
  const find = (text: string, direction: SearchDirection) => search.find(text, direction, found => (bar.found = found));
  return { terminal, write, search, bar, find };
}

// Each case gives its name, the output, the text to find and the selection expected. In
// "12345678error" the row ends after "er", so the match covers cells 8 to 12 and is still selected
// as one word.
test.each([
  ['in other letters', 'All DONE', 'done', 'DONE'],
  ['behind an emoji, accents and a gap', '✅ e\u0301e\u0301\x1b[2Cdone', 'done', 'done'],
  ['with accents', 'cafe\u0301s', 'fe\u0301', 'fe\u0301'],
  ['across the end of a row', '12345678error', 'error', 'error'],
  ['across the end of a row that has no room for a wide character', '12345678 构建', ' 构建', ' 构建'],
  ['as it is typed, not as a pattern', 'a-b a.b (c', 'a.b (c', 'a.b (c'],
  ['but not across lines', '12345678er\nror', 'error', ''],
])('a text is found %s', async (_, output, wanted, selected) => {
  const { terminal, find, bar } = await showing(output);
  find(wanted, 'here');
  expect(bar.found).toBe(selected !== '');
  expect(terminal.getSelection()).toBe(selected);
});

test('the search goes around in both directions, and on from what the user selects, and stays at its match while the text grows', async () => {
  const { terminal, find } = await showing('a1 a2 a3  a4 a5\na6');
  const found = (text: string, direction: SearchDirection) => {
    find(text, direction);
    // The position is read from the selection itself, so this throws when nothing was selected.
    const { x, y } = terminal.getSelectionPosition()!.start;
    return terminal.buffer.active.getLine(y)!.translateToString(true, x, x + 2);
  };
  // The user's selection begins at cell 3, where a2 is, and "here" accepts a match at that very
  // cell.
  terminal.select(3, 0, 2);
  expect(found('a', 'here')).toBe('a2');
  terminal.select(0, 0, 2);
  const directions = ['next', 'here', 'next', 'next', 'next', 'next', 'next', 'previous', 'previous'] as const;
  // From a1, "next" looks beyond its first cell and "here" stays. After a6 the search begins again
  // at a1, and "previous" from a1 goes to the last match, a6.
  expect(directions.map(direction => found('a', direction)).join(' ')).toBe('a2 a2 a3 a4 a5 a6 a1 a6 a5');
  expect(found('a5', 'here')).toBe('a5');
  expect(found('A', 'next')).toBe('a6');
});

test('the search goes on from its match after a new width, and from what the user has selected after more output', async () => {
  const { terminal, search, find } = await showing('one 1\n12345678 one 2\none 3');
  vi.useFakeTimers();
  find('one', 'next');
  find('one', 'next');
  terminal.resize(20, 4);
  // Enough for the pause after which the search updates, and also for the terminal to parse
  // anything written under the fake timers.
  vi.advanceTimersByTime(1000);
  // The match was at cell 9 of its line and keeps that place when the line no longer wraps. The 2
  // in "12345678" lies before it and is passed over, so the one at column 13 is found.
  find('2', 'here');
  expect(terminal.getSelectionPosition()!.start).toEqual({ x: 13, y: 1 });

  terminal.select(0, 2, 3);
  // With the 3 rows there are now 25, one more than fit. The first row goes, and the selected
  // "one" moves up from row 2 to row 1.
  terminal.write('\r\nmore'.repeat(22));
  vi.advanceTimersByTime(1000);
  expect(terminal.getSelection()).toBe('one');
  find('one', 'next');
  // No match follows the selected one, so the search begins again at the top, where the long line
  // is now row 0.
  expect(terminal.getSelectionPosition()!.start).toEqual({ x: 9, y: 0 });
  search.clear();
  expect(terminal.markers).toEqual([]);
});

test('new output ends "No results", and its first match comes next, also when the last one has left the scrollback', async () => {
  const { terminal, find, bar } = await showing('');
  vi.useFakeTimers();
  find('one', 'here');
  expect(bar.found).toBe(false);
  terminal.write('one 1\r\none 2');
  vi.advanceTimersByTime(1000);
  // No new find was needed: the search ran again by itself once the output had paused.
  expect(bar.found).toBe(true);
  find('one', 'next');
  expect(terminal.getSelectionPosition()!.start).toEqual({ x: 0, y: 0 });

  // These make 28 rows, of which 4 are dropped along with the selected match. "more one" was row
  // 26 and becomes row 22.
  terminal.write('\r\nmore'.repeat(24) + '\r\nmore one\r\none');
  vi.advanceTimersByTime(1000);
  // The terminal would go on selecting whatever is now in its first rows, so the search has to
  // remove that selection.
  expect(terminal.getSelection()).toBe('');
  find('one', 'next');
  expect(terminal.getSelectionPosition()!.start).toEqual({ x: 5, y: 22 });
});

test('in a long line whose beginning has left the scrollback, the search goes on from its match', async () => {
  // One line of 200 characters fills 20 rows, with a match at the start of each.
  const { terminal, find } = await showing('one 456789'.repeat(20));
  vi.useFakeTimers();
  for (let match = 0; match < 10; match++) find('one', 'next');
  expect(terminal.getSelectionPosition()!.start.y).toBe(9);
  terminal.write('\r\nmore'.repeat(8));
  vi.advanceTimersByTime(1000);
  find('one', 'next');
  // 28 rows are 4 too many, so the match moved from row 9 to row 5 and the next one is on row 6.
  // The marker on the line's first row is gone by then, and the place is taken from the selection
  // instead.
  expect(terminal.getSelectionPosition()!.start.y).toBe(6);
});
