// HTML as the lines that people see, and as agents read them in Markdown.
import { hasTickBox, isTicked } from './tick-boxes.js';
import { rowOf, type WrittenLine } from './markdown-lines.js';
import { blocksIn, firstOf, sharedBy, wordsOf, type Element, type Leaf, type Path } from './html-leaves.js';

export interface Line extends Omit<WrittenLine, 'source'> {
  /** The blocks in which it stands. */
  path: Path;
  leaves: readonly Leaf[];
  /** What follows it and has no text, such as a picture. */
  after: Leaf[];
  /** What is in each cell of a row. Its leaves and lines know only the elements inside it. */
  cells?: Cell[];
}
export interface Cell {
  path: Path;
  lines: Line[];
}

/** A word or sign of a line as agents read it, or a mark, which has no leaves. In "m²", a part of a word is raised. */
export interface Piece {
  read: string;
  leaves: Leaf[];
  /** What follows and cannot be read, such as a picture. */
  unread: Leaf[];
}

const CELL = /^t[dh]$/;

export const isBreak = (leaf: Leaf | undefined) => leaf?.html.startsWith('<br') ?? false;
export const isBlank = ({ text }: Leaf) => text.trim() === '';

/** The places of the lists in a path that belong to the same cell. */
export function listsIn(path: Path): number[] {
  const cell = path.findLastIndex(({ name }) => CELL.test(name));
  return [...path.keys()].filter(at => at > cell && /^[ou]l$/.test(path[at]!.name));
}

const PAGE_OR_TASK = / data-(docref|task)="(\d+)"/;
/** The address of a link, as agents read it. Those to pages and tasks of the servers have only a number. */
function targetOf({ name, start }: Element): string | undefined {
  const [, kind, id] = PAGE_OR_TASK.exec(start) ?? [];
  if (id) return `#qv-${kind === 'task' ? 'task' : 'wiki'}-${id}`;
  const address = name === 'a' ? / href="([^"]+)"/.exec(start)?.[1] : undefined;
  return address?.replaceAll('&amp;', '&').replace(/[()\s]/g, sign => `%${sign.charCodeAt(0).toString(16)}`);
}

/** The end of what Markdown writes around the content of an element, if there is a mark for it. */
export function markOf(element: Element): string | undefined {
  const { name, start } = element;
  if (name === 'b' || name === 'strong') return /font-weight:\s*(?:normal|400)/.test(start) ? undefined : '**';
  if (name === 'i' || name === 'em') return '*';
  if (name === 'code') return '`';
  if (name === 's' || name === 'del' || name === 'strike') return '~~';
  const target = targetOf(element);
  return target && `](${target})`;
}
const startOf = (end: string) => (end.startsWith(']') ? '[' : end);

function marksOf(path: Path): string[] {
  const marks = path.slice(blocksIn(path)).flatMap(element => markOf(element) ?? []);
  const code = marks.indexOf('`');
  return code < 0 ? marks : marks.slice(0, code + 1);
}

/** What agents read of a line. Its first piece is empty. */
export function piecesOf(leaves: readonly Leaf[]): Piece[] {
  const pieces: Piece[] = [{ read: '', leaves: [], unread: [] }];
  let open: string[] = [];
  /** Blanks belong to no mark if it ends or begins there, and are not read at the ends of a line. */
  let waiting: Leaf[] = [];
  const change = (marks: string[], isEnd = false) => {
    const blanks = waiting.filter(({ text }) => text);
    const shared = Math.min(sharedBy(open, marks), ...blanks.map(({ path }) => sharedBy(open, marksOf(path))));
    for (const end of open.slice(shared).toReversed()) pieces.push({ read: end, leaves: [], unread: [] });
    const first = pieces.length === 1 || isEnd ? undefined : blanks[0];
    for (const leaf of waiting) {
      if (leaf === first) pieces.push({ read: ' ', leaves: [leaf], unread: [] });
      else pieces.at(-1)!.unread.push(leaf);
    }
    for (const end of marks.slice(shared)) pieces.push({ read: startOf(end), leaves: [], unread: [] });
    [open, waiting] = [marks, []];
  };
  for (const leaf of leaves) {
    if (isBlank(leaf)) {
      waiting.push(leaf);
      continue;
    }
    const isNext = waiting.length === 0;
    change(marksOf(leaf.path));
    const last = pieces.at(-1)!;
    const isSameWord = isNext && last.leaves.length > 0 && wordsOf(last.read + leaf.text).length === 1;
    if (isSameWord) pieces[pieces.length - 1] = { ...last, read: last.read + leaf.text, leaves: [...last.leaves, leaf] };
    else pieces.push({ read: leaf.text, leaves: [leaf], unread: [] });
  }
  change([], true);
  return pieces;
}

/** The elements that show the tick of the innermost item. */
export const tickBoxesIn = (path: Path) => path.slice((listsIn(path).at(-1) ?? path.length) + 1).filter(hasTickBox);

const blockOf = (path: Path) => path.find(({ isRow }) => isRow) ?? path[blocksIn(path) - 1];
const isOneLine = (block: Element | undefined) => block?.isRow || block?.name === 'pre';

const isDivider = ({ html }: Leaf) => html.startsWith('<hr');

/** The leaves of each line, or between two lines. */
function groupsOf(leaves: readonly Leaf[]): Leaf[][] {
  const groups: Leaf[][] = [];
  let last: Leaf | undefined;
  for (const leaf of leaves) {
    const block = blockOf(leaf.path);
    const isNext =
      last && block === blockOf(last.path) && (!isBreak(last) || isOneLine(block)) && !isDivider(leaf) && !isDivider(last);
    if (isNext) groups.at(-1)!.push(leaf);
    else groups.push([leaf]);
    last = leaf;
  }
  return groups;
}

/** Returns a function that gives the mark of an item for its first line, and nothing for all others. */
function itemCounter(): (path: Path) => string {
  /** The last number in each list. */
  const numbers = new Map<Element, number>();
  const begun = new Set<Element>();
  return path => {
    const [list, item] = path.slice(listsIn(path).at(-1) ?? path.length);
    if (!list || !item || begun.has(item)) return '';
    begun.add(item);
    const number = (numbers.get(list) ?? firstOf(list) - 1) + 1;
    numbers.set(list, number);
    return list.name === 'ol' ? `${number}. ` : '- ';
  };
}

/** `words` is the first of the leaves that people can see. */
function readLine(leaves: Leaf[], words: Leaf, itemMark: (path: Path) => string): Line {
  const block = blockOf(words.path);
  const path = words.path.slice(0, words.path.indexOf(block!) + 1);
  const depth = listsIn(path).length;
  const isQuote = path.some(({ name }) => name === 'blockquote');
  const line = { depth, path, isQuote, leaves, after: [] };
  if (isDivider(words)) return { ...line, mark: '---', text: '' };
  if (block?.isRow) {
    const cells = cellsIn(leaves, path.length);
    const text = rowOf(cells.map(cell => cell.lines.slice(1).map(inCell).join('<br>')));
    return { ...line, mark: '|', text, cells };
  }
  if (block?.name === 'pre') {
    const code = leaves.map(leaf => (isBreak(leaf) ? '\n' : leaf.text)).join('');
    return { ...line, mark: '```', text: code.replace(/\n$/, '') };
  }
  const text = piecesOf(leaves)
    .map(({ read }) => read)
    .join('');
  const heading = /^h\d$/.test(block?.name ?? '') ? `${'#'.repeat(Number(block!.name[1]))} ` : '';
  const item = itemMark(path);
  if (item) {
    const [box] = tickBoxesIn(words.path);
    const tick = box ? `[${isTicked(box) ? 'x' : ' '}] ` : '';
    return { ...line, depth: depth - 1, mark: item + tick + heading, text };
  }
  // People indent code that they type with blanks that HTML keeps.
  const before = leaves.slice(0, leaves.indexOf(words)).map(leaf => leaf.text);
  const indent = ' '.repeat(before.join('').replace(/[^\u00a0]/g, '').length);
  return { ...line, mark: heading, text: (heading ? '' : indent) + text };
}

/** The first line has no text, only what stands before all others. */
export function linesOf(leaves: readonly Leaf[]): Line[] {
  const lines: Line[] = [{ mark: '', depth: 0, text: '', path: [], leaves: [], after: [] }];
  const itemMark = itemCounter();
  for (const group of groupsOf(leaves)) {
    const words = group.find(leaf => !isBlank(leaf) || isDivider(leaf));
    if (words) lines.push(readLine(group, words, itemMark));
    else lines.at(-1)!.after.push(...group);
  }
  return lines;
}

const inCell = ({ mark, text }: Line) => (mark + text).replaceAll('|', '\\|');

/** `depth` is how many elements stand around the cells. */
function cellsIn(leaves: Leaf[], depth: number): Cell[] {
  const cells = new Map<Element, Leaf[]>();
  for (const leaf of leaves) {
    const cell = leaf.path[depth]!;
    const inside = { ...leaf, path: leaf.path.slice(depth + 1) };
    if (!cells.get(cell)?.push(inside)) cells.set(cell, [inside]);
  }
  return Array.from(cells, ([cell, inside]) => ({ path: [...leaves[0]!.path.slice(0, depth), cell], lines: linesOf(inside) }));
}
