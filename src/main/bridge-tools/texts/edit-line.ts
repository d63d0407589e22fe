// Gives an old line its new text.
import { leavesOf, type Leaf } from './html-leaves.js';
import { isBlank, isBreak, listsIn, tickBoxesIn, type Cell, type Line } from './html-lines.js';
import { isSameText, originsOf } from './line-origins.js';
import { cellsOf, isCode, markdownLines, tickIn, type WrittenLine } from './markdown-lines.js';
import { withMentions } from './mentions.js';
import { inlineLeaves, reword, rewordCode } from './reword.js';
import { withTick } from './tick-boxes.js';

export const addressOf = ({ html }: Leaf) => /^<img\b.* src="([^"]*)"/.exec(html)?.[1];

export interface Editing {
  /** Converts what is new in the text. */
  toHtml: (markdown: string) => string;
  /** The people whom the text mentions. */
  mentions: readonly Leaf[][];
  /** The addresses of its pictures. */
  pictures: ReadonlySet<string>;
  /** Rewrites the lines in a cell. */
  rewriteLines: (lines: Line[], written: WrittenLine[], editing: Editing) => Leaf[];
}

/** Agents do not see pictures, so they may write again one that they have added. */
const isKnownPicture =
  ({ pictures }: Editing) =>
  (leaf: Leaf) =>
    pictures.has(addressOf(leaf) ?? '');

export function newLeaves(markdown: string, editing: Editing): Leaf[] {
  const isKnown = isKnownPicture(editing);
  const leaves = leavesOf(editing.toHtml(markdown)).filter(leaf => !isKnown(leaf));
  return withMentions(leaves, editing.mentions);
}

function tick(line: Line, isTicked: boolean): void {
  const { path } = line.leaves.find(leaf => !isBlank(leaf))!;
  for (const element of tickBoxesIn(path)) element.start = withTick(element.start, isTicked);
}

export function editLine(line: Line, written: WrittenLine, editing: Editing): Line {
  const [, number] = /^(\d+)\. /.exec(written.mark) ?? [];
  const item = line.path[(listsIn(line.path).at(-1) ?? line.path.length) + 1];
  if (number && item) item.number = Number(number);
  const isSame = isSameText(line, written);
  const [before, now] = [tickIn(line.mark), tickIn(written.mark)];
  const hasBox = before !== undefined;
  // Agents that write a new item in place of an old one may leave out its box.
  const isTicked = now ?? (isSame && before);
  if (hasBox && isTicked !== before) tick(line, Boolean(isTicked));
  if (isSame && (hasBox || now === tickIn(line.mark + line.text))) return line;
  if (line.cells) return { ...line, leaves: editCells(line.cells, cellsOf(line.text), cellsOf(written.text), editing) };
  // People also type "[ ]" in an item, or "1." in a paragraph.
  const typedBox = hasBox ? undefined : /\[.\] /.exec(written.mark)?.[0];
  const typedQuote = written.isQuote && !line.isQuote ? '> ' : '';
  const text = typedQuote + (line.mark ? (typedBox ?? '') : written.mark) + written.text;
  const end = isBreak(line.leaves.at(-1)) ? -1 : line.leaves.length;
  const words = line.leaves.slice(0, end);
  const leaves = isCode(line) ? rewordCode(words, text) : reword(words, text, isKnownPicture(editing));
  return { ...line, leaves: [...withMentions(leaves, editing.mentions), ...line.leaves.slice(end)] };
}

/** Puts leaves into a cell, which stays if it is empty. */
const inCell = (path: Cell['path'], leaves: Leaf[]): Leaf[] =>
  leaves.length > 0 ? leaves.map(leaf => ({ ...leaf, path: [...path, ...leaf.path] })) : [{ path, text: '', html: '' }];

/** Attributes of a cell that another one beside it does not have. */
const NOT_FOR_OTHERS = / (?:id|colspan|rowspan)="[^"]*"/g;

const withoutEscapes = (text: string) => text.replaceAll('\\|', '|');

function editCells(cells: Cell[], old: string[], now: string[], editing: Editing): Leaf[] {
  const asLine = (text: string) => ({ mark: '', depth: 0, text });
  // If there are as many cells as before, each has only changed.
  const origins = now.length === cells.length ? undefined : originsOf(old.map(asLine), now.map(asLine));
  return now.flatMap((text, at) => {
    const cell = cells[origins ? (origins[at]?.nth ?? -1) : at];
    const path = cell?.path ?? newCellBeside(cells[at] ?? cells.at(-1)!);
    const [start, ...lines] = cell?.lines ?? [];
    if (lines.length === 0)
      return inCell(path, [
        ...(start?.after.filter(({ html }) => /^<(?!br)/.test(html)) ?? []),
        ...inlineLeaves(withoutEscapes(text)),
      ]);
    const written = markdownLines(withoutEscapes(text.replace(/<br ?\/?>/g, '\n')));
    return inCell(path, editing.rewriteLines([start!, ...lines], written, editing));
  });
}

function newCellBeside({ path }: Cell): Cell['path'] {
  const { name, start } = path.at(-1)!;
  return [...path.slice(0, -1), { name, start: start.replace(NOT_FOR_OTHERS, '') }];
}

/** Its cells look like those of another row, unless that is the head. */
export function newRow(written: WrittenLine, like: Line): Line {
  const row = { name: 'tr', start: '<tr>' };
  const isHead = like.path.at(-2)?.name === 'thead';
  const cells = isHead ? [] : [...new Set(like.leaves.map(leaf => leaf.path[like.path.length]!))];
  const leaves = cellsOf(written.text).flatMap((text, at) => {
    const { name, start } = cells[at] ?? { name: 'td', start: '<td>' };
    const cell = { name, start: start.replace(NOT_FOR_OTHERS, '') };
    return inCell([row, cell], inlineLeaves(withoutEscapes(text)));
  });
  return { ...written, path: [row], leaves, after: [] };
}
