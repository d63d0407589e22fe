// Divides a line of a diff into pieces by its syntax colours and its changed words.
import { cut, withVisibleControls } from '#contract/text.js';
import type { CodeToken } from '../../../shared/markup/highlight.js';

/** A minified file may be a single line of megabytes, whose layout would block the window. */
const MAX_LINE_CHARS = 5000;
/** If two lines have less in common, nearly everything would be marked as changed, so nothing is. */
const MIN_SHARED = 0.3;
const WORD_CHARACTER = /[\p{L}\p{N}_\p{Surrogate}]/u;

export interface LinePiece {
  text: string;
  style?: CodeToken['style'] | undefined;
  /** The line's counterpart differs here. */
  edited?: boolean;
  /** Text that the viewer has added, not part of the file. */
  remark?: boolean;
}

/** The range from the first to the last changed word. Null if the lines have little in common. */
function editedRange(line: string, other: string): [start: number, end: number] | null {
  const shorter = Math.min(line.length, other.length);
  let [before, after] = [0, 0];
  while (before < shorter && line[before] === other[before]) before++;
  while (after < shorter - before && line.at(-1 - after) === other.at(-1 - after)) after++;

  const isWord = (character = '') => WORD_CHARACTER.test(character);
  if (isWord(line[before]) || isWord(other[before])) while (before > 0 && isWord(line[before - 1])) before--;
  if (isWord(line.at(-1 - after)) || isWord(other.at(-1 - after))) while (after > 0 && isWord(line.at(-after))) after--;

  const indent = Math.min(before, line.length - line.trimStart().length);
  const shared = before + after - indent;
  return shared >= (shorter - indent) * MIN_SHARED ? [before, line.length - after] : null;
}

export function linePieces(line: string, other: string | undefined, colours: readonly CodeToken[] | undefined): LinePiece[] {
  if (line.length > MAX_LINE_CHARS)
    return [
      { text: withVisibleControls(cut(line, MAX_LINE_CHARS)) },
      { text: `${line.length - MAX_LINE_CHARS} more characters`, remark: true },
    ];

  const [start, end] = (other !== undefined && editedRange(line, other)) || [0, 0];
  const coloured: LinePiece[] = colours?.map(({ content, style }) => ({ text: content, style })) ?? [];
  // The highlighter leaves out a carriage return at the end of a line.
  const rest = line.slice(coloured.reduce((length, { text }) => length + text.length, 0));

  let at = 0;
  return [...coloured, { text: rest }].flatMap(({ text, style }) => {
    const [from, to] = [Math.max(start - at, 0), Math.max(end - at, 0)];
    at += text.length;
    return [
      { text: text.slice(0, from), style },
      { text: text.slice(from, to).replaceAll('\r', '<CR>'), style, edited: true },
      { text: text.slice(to), style },
    ]
      .filter(piece => piece.text)
      .map(piece => ({ ...piece, text: withVisibleControls(piece.text) }));
  });
}
