// The search of the find bar, through all rows that a terminal keeps. The widget's own search (`@xterm/addon-search`) begins a long
// line anew for each of its rows, so that one of 300 kB would stop the window for many seconds:
// https://github.com/xtermjs/xterm.js/issues/6148
import type { IMarker, Terminal } from '@xterm/xterm';
import { inPattern } from '#contract/text.js';

/** The terminal is dark in both themes, and the widget accepts only hex colours. */
const MATCH_BACKGROUND = '#5c3a14';
const CURRENT_BACKGROUND = '#9e5a10';
const CURRENT_OUTLINE = '1px solid #f47722';
/** The widget moves every highlight with each new row, which takes time from the output. */
const MAX_HIGHLIGHTS = 1000;
/** For the same reason, new output is searched only when it pauses. */
const PAUSE_MS = 200;

/** The cells of a match, counted from the terminal's first one, because a match can continue on the next row. */
interface Match {
  start: number;
  end: number;
}

/** While the user still types, the search stays "here" as long as the current match fits. */
export type SearchDirection = 'here' | 'next' | 'previous';

export interface TerminalSearch {
  /** Highlights all matches, selects one and scrolls to it. `onFound` is told if there is one, and again after each output. */
  find: (text: string, direction: SearchDirection, onFound: (found: boolean) => void) => void;
  clear: () => void;
}

/** Finds a text in small and in capital letters. */
function findMatches({ buffer: { active }, cols }: Terminal, wanted: string): Match[] {
  let text = '';
  const rowStarts: number[] = [];
  for (let row = 0; row < active.length; row++) {
    const line = active.getLine(row)!;
    if (!line.isWrapped) text += '\n';
    rowStarts.push(text.length);
    text += line.translateToString(true, 0, cols);
  }

  const cell = active.getNullCell();
  let [row, column, index] = [-1, 0, 0];
  /** The cells of the character at `wantedIndex`. Each call goes on where the last one ended, so it cannot go back. */
  function cellsOf(wantedIndex: number): Match {
    while (rowStarts[row + 1]! <= wantedIndex) [row, column, index] = [row + 1, 0, rowStarts[row + 1]!];
    const line = active.getLine(row)!;
    for (;;) {
      line.getCell(column, cell);
      const width = cell.getWidth() || 1; // 2 for an emoji
      const nextIndex = index + (cell.getChars().length || 1); // a letter and its accents share a cell
      const start = row * cols + column;
      if (nextIndex > wantedIndex) return { start, end: start + width };
      [column, index] = [column + width, nextIndex];
    }
  }
  const pattern = new RegExp(inPattern(wanted), 'giu');
  return Array.from(text.matchAll(pattern), ({ 0: found, index: at }) => ({
    start: cellsOf(at).start,
    end: cellsOf(at + found.length - 1).end,
  }));
}

export function createTerminalSearch(terminal: Terminal): TerminalSearch {
  let wanted = '';
  let tellFound: (found: boolean) => void;
  let highlights: IMarker[] = [];
  /** Where the search goes on: the first row of a line, and how many cells later the last selection begins. */
  let current: { firstRow: IMarker; offset: number } | undefined;
  let pause: ReturnType<typeof setTimeout> | undefined;

  function markRow(row: number): IMarker {
    const { baseY, cursorY } = terminal.buffer.active;
    return terminal.registerMarker(row - baseY - cursorY);
  }
  /** The selection is the user's or the last match. Its place is kept, because a new width or typing removes it. */
  function followSelection(): void {
    const selected = terminal.getSelectionPosition();
    if (current?.firstRow.isDisposed) {
      current = undefined;
      // When a selected text leaves the scrollback, the widget selects what is now in the first rows.
      if (selected && selected.end.y < 2) return terminal.clearSelection();
    }
    if (!selected) return;
    let row = selected.start.y;
    while (row > 0 && terminal.buffer.active.getLine(row)?.isWrapped) row--; // a new width can remove all later rows
    current?.firstRow.dispose();
    current = { firstRow: markRow(row), offset: (selected.start.y - row) * terminal.cols + selected.start.x };
  }
  const place = () => (current ? current.firstRow.line * terminal.cols + current.offset : -1);
  function choose(matches: Match[], direction: SearchDirection): Match | undefined {
    const from = direction === 'next' ? place() + 1 : place();
    if (direction === 'previous') return matches.findLast(({ start }) => start < from) ?? matches.at(-1);
    return matches.find(({ start }) => start >= from) ?? matches[0];
  }
  function highlight({ start, end }: Match, isCurrent: boolean): void {
    for (let from = start; from < end;) {
      const x = from % terminal.cols;
      const width = Math.min(end - from, terminal.cols - x);
      const marker = markRow(Math.floor(from / terminal.cols));
      const backgroundColor = isCurrent ? CURRENT_BACKGROUND : MATCH_BACKGROUND;
      const decoration = terminal.registerDecoration({ marker, x, width, backgroundColor });
      if (isCurrent) decoration?.onRender(element => void (element.style.outline = CURRENT_OUTLINE));
      highlights.push(marker);
      from += width;
    }
  }
  function clearHighlights(): void {
    clearTimeout(pause);
    for (const marker of highlights) marker.dispose();
    highlights = [];
  }
  function update(matches = findMatches(terminal, wanted)): void {
    clearHighlights();
    followSelection();
    tellFound(matches.length > 0);
    const first = Math.max(0, matches.findIndex(({ start }) => start >= place()) - MAX_HIGHLIGHTS / 2);
    for (const near of matches.slice(first, first + MAX_HIGHLIGHTS)) highlight(near, near.start === place());
  }
  function updateLater(): void {
    clearTimeout(pause);
    if (wanted) pause = setTimeout(() => update(), PAUSE_MS);
  }
  terminal.onWriteParsed(updateLater);
  terminal.onResize(() => {
    if (wanted) terminal.clearSelection(); // it would not move with its text
    updateLater();
  });

  return {
    find(text, direction, onFound) {
      [wanted, tellFound] = [text, onFound];
      followSelection();
      const matches = findMatches(terminal, wanted);
      const match = choose(matches, direction);
      terminal.clearSelection();
      if (match) {
        const row = Math.floor(match.start / terminal.cols);
        terminal.select(match.start % terminal.cols, row, match.end - match.start);
        const top = terminal.buffer.active.viewportY;
        if (row < top || row >= top + terminal.rows) terminal.scrollToLine(row - Math.floor(terminal.rows / 2));
      }
      update(matches);
    },
    clear() {
      wanted = '';
      clearHighlights();
      current?.firstRow.dispose();
      current = undefined;
      terminal.clearSelection();
    },
  };
}
