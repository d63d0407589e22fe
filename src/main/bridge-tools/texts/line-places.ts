// Where a line stands that is new or has moved: in which lists, tables and other blocks.
import { blocksIn, sharedBy, wordsOf, type Element, type Leaf, type Path } from './html-leaves.js';
import { listsIn, type Line } from './html-lines.js';
import { isItem, isRow } from './markdown-lines.js';
import { withTick } from './tick-boxes.js';

export interface Place {
  around: Path;
  /** How many of the blocks around the line these replace. */
  replaced: number;
}
/** The lines between which it stands. */
export type Beside = readonly [before: Line, next: Line];

const HOLDS_NO_BLOCKS = /^(?:[ou]l|dl|table|tbody|thead|tfoot|tr|p|h\d|pre|summary|caption)$/;
const isQuote = ({ name }: Element) => name === 'blockquote';
const PARAGRAPH = { name: 'p', start: '<p>' };

/** What stands around a whole text, as around one from a word processor. */
export function wrapperOf(lines: readonly Line[]): Path {
  const [first = [], last = []] = [lines[0]?.path, lines.at(-1)?.path];
  const end = first.findIndex((element, at) => element !== last[at] || HOLDS_NO_BLOCKS.test(element.name));
  return lines.length > 1 ? first.slice(0, end < 0 ? undefined : end) : [];
}

/** The outermost blocks between two lines in which any other block can stand. */
function between(before: Path, next: Path): Path {
  let depth = sharedBy(before, next);
  while (depth > 0 && HOLDS_NO_BLOCKS.test(before[depth - 1]!.name)) depth--;
  const isBetweenTabs = before[depth - 1]?.start.includes('wkd-tabs');
  return before.slice(0, isBetweenTabs ? depth + 1 : depth);
}

export const isSameBlock = (one: Line, other: Line) =>
  ![one.mark, other.mark].includes('---') &&
  one.path.length === other.path.length &&
  sharedBy(one.path, other.path) === one.path.length;

/** The row in whose part of the table another one belongs. */
export const rowBeside = ([before, next]: Beside) =>
  [before, next].find(line => isRow(line) && !(line === before && isRow(next) && line.path.at(-2)?.name === 'thead'));

function placeOfItem(line: Line, depth: number, [before, next]: Beside, isNew: boolean): Place | undefined {
  const [lists, own] = [listsIn(before.path), listsIn(line.path).at(-1)!];
  const level = Math.min(depth, lists.length);
  const isInSameItem = level === 0 || sharedBy(before.path, next.path) > lists[level - 1]! + 1;
  const isInNext = isItem(next) && isInSameItem;
  const beside = lists.length > level || !isInNext ? before : next;
  const at = listsIn(beside.path)[level];
  if (at === undefined) return level > 0 ? { around: before.path.slice(0, lists[level - 1]! + 2), replaced: own } : undefined;
  const [list, left] = [beside.path[at]!, line.path[own]!];
  const isSameList = isNew ? list.name === left.name : list.start === left.start;
  if (isSameList) return { around: beside.path.slice(0, at + 1), replaced: own + 1 };
  return beside === before ? { around: before.path.slice(0, at), replaced: own } : undefined;
}

/** Only the first row is in the head of a table. */
const belowHead = (table: Path) =>
  table.at(-1)?.name === 'thead' ? [...table.slice(0, -1), { name: 'tbody', start: '<tbody>' }] : table;

function placeOfRow(line: Line, beside: Beside, outside: Path, shared: number | undefined): Place {
  const like = rowBeside(beside);
  const table = line.path.findLastIndex(({ name }) => name === 'table');
  const isNewTable = shared === undefined && table >= 0;
  if (like && !isNewTable) return { around: belowHead(like.path.slice(0, -1)), replaced: line.path.length - 1 };
  return { around: outside, replaced: Math.min(shared ?? 0, table) };
}

/** `shared` is how many blocks of a line that has moved are also around others that have not. A new line has none. */
export function placeOf(line: Line, depth: number, beside: Beside, shared?: number): Place {
  const isNew = shared === undefined;
  const [before, next] = beside;
  const outside = between(before.path, next.path);
  const list = listsIn(line.path).at(-1);
  if (isItem(line)) return placeOfItem(line, depth, beside, isNew) ?? { around: outside, replaced: Math.min(shared ?? 0, list!) };
  if (isRow(line)) return placeOfRow(line, beside, outside, shared);

  // A new line below a quote continues it if it is one, too.
  const quote = before.path.findIndex(isQuote);
  if (quote >= 0 && line.isQuote && isNew)
    return { around: before.path.slice(0, quote + 1), replaced: line.path.findIndex(isQuote) + 1 };
  // Between two lines of one paragraph, it becomes one of them.
  const isWithin = isSameBlock(before, next) && before.leaves.length > 0 && next.leaves.length > 0;
  if (isWithin && !line.mark) return { around: next.path, replaced: line.path.length };

  const listAround = listsIn(before.path).slice(0, depth).at(-1);
  const around = listAround === undefined ? outside : before.path.slice(0, listAround + 2);
  // It leaves the item in which it stood.
  const replaced = Math.max(shared ?? 0, list === undefined ? 0 : list + 2);
  return { around: replaced > 0 && replaced === line.path.length ? [...around, PARAGRAPH] : around, replaced };
}

export function moveTo(line: Line, { around, replaced }: Place): Line {
  const move = (leaf: Leaf): Leaf => {
    const shared = Math.min(sharedBy(leaf.path, line.path), replaced);
    return { ...leaf, path: [...(shared < replaced ? between(around, []) : around), ...leaf.path.slice(shared)] };
  };
  return { ...line, path: [...around, ...line.path.slice(replaced)], leaves: line.leaves.map(move), after: line.after.map(move) };
}

const isTickItem = /^\[([ xX])\] /;
/** Finds an item whose form a new one can have: one of the same list, or any with a tick box if the new one has to have one. */
export function itemLike({ path, text }: Line, others: readonly Line[]): Line | undefined {
  const list = path[listsIn(path).at(-1)!];
  const items = others.filter(isItem);
  const beside = items.findLast(other => other.path[listsIn(other.path).at(-1)!] === list);
  return beside ?? (isTickItem.test(text) ? items.findLast(({ mark }) => mark.includes('[')) : undefined);
}

/** Gives a new item the form of another one. For example, it has a tick box, too. */
export function inFormOf(like: Line, line: Line): Line {
  const [list, other] = [listsIn(line.path).at(-1)!, listsIn(like.path).at(-1)!];
  const { path } = like.leaves.find(({ text }) => text.trim())!;
  const end = Math.max(blocksIn(path), path.findLastIndex(({ start }) => start.includes('label')) + 1);
  // Without a list of tick boxes, "[x]" is text.
  const written = like.mark.includes('[') && isTickItem.exec(line.text);
  const isTicked = written ? written[1] !== ' ' : false;
  const inside = path.slice(other + 1, end).map((element, at) => {
    const start = withTick(element.start, isTicked)
      .replace(/ (?:id|value)="[^"]*"/g, '')
      .replace(/[\w-]+-checked(?=[ "])/, '');
    // More lines can follow in the same new item.
    return at === 0 ? Object.assign(line.path[list + 1]!, { start }) : { ...element, start };
  });
  const form = [...line.path.slice(0, list + 1), ...inside];
  const blank = like.leaves.slice(0, like.leaves[0]!.text.trim() ? 0 : 1);
  const words = line.leaves.slice(written ? wordsOf(written[0]).length : 0);
  const leaves = [...blank, ...words].map(leaf => ({ ...leaf, path: [...form, ...leaf.path.slice(line.path.length)] }));
  return { ...line, mark: like.mark, path: form.slice(0, blocksIn(form)), leaves };
}
