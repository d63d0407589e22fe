// Gives an old line its new text.
import { leavesOf, type Leaf } from './html-leaves.js';
import { isBlank, isBreak, type Cell, type Line } from './html-lines.js';
import { isSameText, originsOf } from './line-origins.js';
import { cellsOf, isCode, markdownLines, tickIn, type WrittenLine } from './markdown-lines.js';
import { inlineLeaves, reword, rewordCode, withMentions } from './reword.js';
import { hasTickBox, withTick } from './tick-boxes.js';

export interface Editing {
  /** Converts what is new in the text. */
  toHtml: (markdown: string) => string;
  /** The people whom the text mentions. */
  mentions: readonly Leaf[][];
  /** Rewrites the lines in a cell. */
  rewriteLines: (lines: Line[], written: WrittenLine[], editing: Editing) => Leaf[];
}

export const newLeaves = (markdown: string, { toHtml, mentions }: Editing) => withMentions(leavesOf(toHtml(markdown)), mentions);

function tick(line: Line, isTicked: boolean): void {
  const { path } = line.leaves.find(leaf => !isBlank(leaf))!;
  for (const element of path.filter(hasTickBox)) element.start = withTick(element.start, isTicked);
}

export function editLine(line: Line, written: WrittenLine, editing: Editing): Line {
  const isSame = isSameText(line, written);
  const hasBox = tickIn(line) !== undefined;
  // Agents that write a new item in place of an old one may leave out its box.
  const isTicked = tickIn(written) ?? (isSame ? tickIn(line) : false);
  if (hasBox && isTicked !== tickIn(line)) tick(line, isTicked!);
  if (isSame) return line;
  if (line.cells) return { ...line, leaves: editCells(line.cells, cellsOf(line.text), cellsOf(written.text), editing) };
  // People also type "[ ]" in an item, or "1." in a paragraph.
  const typed = line.mark ? !hasBox && /\[.\] /.exec(written.mark)?.[0] : written.mark;
  const text = (typed || '') + written.text;
  const end = isBreak(line.leaves.at(-1)) ? -1 : line.leaves.length;
  const words = line.leaves.slice(0, end);
  const leaves = isCode(line) ? rewordCode(words, text) : withMentions(reword(words, text), editing.mentions);
  return { ...line, leaves: [...leaves, ...line.leaves.slice(end)] };
}

/** Puts leaves into a cell, which stays if it is empty. */
const inCell = (path: Cell['path'], leaves: Leaf[]): Leaf[] =>
  leaves.length > 0 ? leaves.map(leaf => ({ ...leaf, path: [...path, ...leaf.path] })) : [{ path, text: '', html: '' }];

const withoutEscapes = (text: string) => text.replaceAll('\\|', '|');

function editCells(cells: Cell[], old: string[], now: string[], editing: Editing): Leaf[] {
  const asLine = (text: string) => ({ mark: '', depth: 0, text });
  const origins = originsOf(old.map(asLine), now.map(asLine));
  return now.flatMap((text, at) => {
    // If there are as many cells as before, each has only changed.
    const cell = now.length === cells.length ? cells[at] : cells[origins[at]?.nth ?? -1];
    const path = cell?.path ?? newCellBeside(cells[at] ?? cells.at(-1)!);
    const [start, ...lines] = cell?.lines ?? [];
    if (lines.length === 0) return inCell(path, [...(start?.after ?? []), ...inlineLeaves(withoutEscapes(text))]);
    const written = markdownLines(withoutEscapes(text.replace(/<br ?\/?>/g, '\n')));
    return inCell(path, editing.rewriteLines([start!, ...lines], written, editing));
  });
}

function newCellBeside({ path }: Cell): Cell['path'] {
  const { name } = path.at(-1)!;
  return [...path.slice(0, -1), { name, start: `<${name}>` }];
}

export function newRow(written: WrittenLine): Line {
  const row = { name: 'tr', start: '<tr>' };
  const leaves = cellsOf(written.text).flatMap(text =>
    inCell([row, { name: 'td', start: '<td>' }], inlineLeaves(withoutEscapes(text))),
  );
  return { ...written, path: [row], leaves, after: [] };
}
