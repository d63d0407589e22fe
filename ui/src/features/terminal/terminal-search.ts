// The search of the find bar, through all rows that a terminal keeps.
import type { IMarker, Terminal } from '@xterm/xterm';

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
  /** Highlights all matches, selects one and scrolls to it. Returns false if there is none. */
  find: (text: string, direction: SearchDirection) => boolean;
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
  const pattern = new RegExp(wanted.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'), 'giu');
  return Array.from(text.matchAll(pattern), ({ 0: found, index: at }) => ({
    start: cellsOf(at).start,
    end: cellsOf(at + found.length - 1).end,
  }));
}

export function createTerminalSearch(terminal: Terminal): TerminalSearch {
  let wanted = '';
  let highlights: IMarker[] = [];
  /** The first row of the line with the current match, and how many cells later the match begins. */
  let current: { firstRow: IMarker; offset: number } | undefined;
  let pause: ReturnType<typeof setTimeout> | undefined;

  function markRow(row: number): IMarker {
    const { baseY, cursorY } = terminal.buffer.active;
    return terminal.registerMarker(row - baseY - cursorY);
  }
  function choose(matches: Match[], direction: SearchDirection): Match | undefined {
    const place = current ? current.firstRow.line * terminal.cols + current.offset : -1;
    if (direction === 'previous') return matches.findLast(({ start }) => start < place) ?? matches.at(-1);
    const from = direction === 'next' ? place + 1 : place;
    return matches.find(({ start }) => start >= from) ?? matches[0];
  }
  function setCurrent({ start }: Match): void {
    let row = Math.floor(start / terminal.cols);
    while (row > 0 && terminal.buffer.active.getLine(row)!.isWrapped) row--; // a new width can remove all later rows
    current?.firstRow.dispose();
    current = { firstRow: markRow(row), offset: start - row * terminal.cols };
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
  function update(direction: SearchDirection): Match | undefined {
    clearHighlights();
    const matches = findMatches(terminal, wanted);
    const match = choose(matches, direction);
    if (!match) return undefined;
    setCurrent(match);
    const first = Math.max(0, matches.indexOf(match) - MAX_HIGHLIGHTS / 2);
    for (const near of matches.slice(first, first + MAX_HIGHLIGHTS)) highlight(near, near === match);
    return match;
  }
  function updateLater(): void {
    clearTimeout(pause);
    if (wanted) pause = setTimeout(() => update('here'), PAUSE_MS);
  }
  terminal.onWriteParsed(updateLater);
  terminal.onResize(() => {
    if (wanted) terminal.clearSelection(); // it would not move with its text
    updateLater();
  });

  return {
    find(text, direction) {
      wanted = text;
      terminal.clearSelection();
      const match = update(direction);
      if (!match) return false;
      const { cols, rows, buffer } = terminal;
      const row = Math.floor(match.start / cols);
      terminal.select(match.start % cols, row, match.end - match.start);
      const top = buffer.active.viewportY;
      if (row < top || row >= top + rows) terminal.scrollToLine(row - Math.floor(rows / 2));
      return true;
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
