// Agents read a page or a description as Markdown, and write all of it again to correct a word. Whatever they have not changed keeps
// its HTML, with all that they did not see: colours, the widths of columns, the form of an item.
//
// Both texts are read as blocks (read-page.ts). Each new block gets the old one from which it comes, if there is one (pair-blocks.ts).
// Equal ones stay as they are, others are edited inside, and a new item, row or cell is a copy of the one beside it, edited.
import { editWords } from './edit-words.js';
import { originsOf } from './pair-blocks.js';
import { htmlOf, readPage, tickOf, type Block } from './read-page.js';
import { withThings } from './things.js';
import { htmlOfAll, sharedBy, signsOf, type Word, type Wrapper } from './words.js';

interface Editing {
  /** The old blocks by what agents read of them, and the old lines by their words. */
  blocks: ReadonlyMap<string, Block>;
  /** An old item with a tick box. */
  ticked?: Block | undefined;
  /** How many columns more a table has than before. */
  columns: number;
  /** Converts a new list, table or quote, if the page has a form of its own for these. */
  toHtml?: ((block: Block) => string) | undefined;
}

/** The blocks in a cell. If an agent removes one, or adds a line to a list, the cell is written anew. */
function layoutOf(words: readonly Word[]): string {
  const hasList = words.some(({ text, html }) => text === '-' && !html);
  return words.map(({ text, html }) => (html && !(hasList && text === '\n') ? '' : text)).join('');
}

function editLine(old: Block, now: Block, { blocks }: Editing): Block {
  const { type, number, signs } = now;
  // The elements in code belong to its form.
  const written =
    type === 'code' ? now.words.map(word => ({ ...word, tags: [] })) : (blocks.get(signsOf(now.words)) ?? now).words;
  const isSame = signsOf(old.words) === signsOf(written);
  const edited = isSame ? old.words : editWords(old.words, written);
  const words = layoutOf(edited) === layoutOf(old.words) ? edited : written;
  const { start, end } = old.type === type ? old : now;
  const tags = { start: start.replace(/<h\d/, `<h${number}`), end: end.replace(/<\/h\d/, `</h${number}`) };
  return { ...old, ...tags, type, number, signs, words, html: isSame ? old.html : htmlOfAll(words) };
}

const tick = (tags: string, isTicked: boolean): string =>
  tags
    .replace(/ checked(?:="\w*")?(?=[ />])/g, '')
    .replace(/type="?checkbox"?/, isTicked ? '$& checked' : '$&')
    .replace(/data-checked="\w+"/, `data-checked="${isTicked}"`)
    .replace(/data-list="(?:un)?checked"/, `data-list="${isTicked ? '' : 'un'}checked"`);
const withTick = (block: Block, isTicked: boolean): Block => ({ ...block, start: tick(block.start, isTicked) });

/** Agents do not see the boxes in cells, so a new row has those of the row beside it, but no ticks. */
const withoutTicks = (block: Block): Block => ({
  ...block,
  html: block.html.replace(/<[^>]*>/g, tag => tick(tag, false)),
  blocks: block.blocks.map(withoutTicks),
});

function editItem(item: Block, now: Block, editing: Editing): Block {
  const old = editing.ticked && tickOf(now) !== undefined && tickOf(item) === undefined ? formOf(editing.ticked) : item;
  const [first, ...more] = editBlocks(now.type, old.blocks, now.blocks, editing) as [Block, ...Block[]];
  // Agents may leave out the box of an item that they write in place of an old one.
  const isTicked = tickOf(now) ?? false;
  return { ...withTick(old, isTicked), signs: now.signs, blocks: [withTick(first, isTicked), ...more] };
}

function editList(old: Block, now: Block, editing: Editing): Block {
  const { number, signs } = now;
  const list = { ...old, number, signs, blocks: editBlocks(now.type, old.blocks, now.blocks, editing) };
  if (number === old.number) return list;
  // Some editors store the kind of a list in its items.
  const kind = `data-list="${number > 0 ? 'ordered' : 'bullet'}"`;
  const blocks = list.blocks.map(item => ({ ...item, start: item.start.replace(/data-list="(?:ordered|bullet)"/, kind) }));
  const start = old.start.replace(/ start="\d*"|list-style[^;"]*;?/g, '').replace(/<[ou]l/, now.start.slice(0, -1));
  return { ...list, blocks, start, end: old.end.replace(/[ou]l>/, now.end.slice(2)) };
}

const widthOf = (table: Block) => Math.max(...table.blocks.map(row => row.blocks.length));
/** Only the first row is a head, or looks like one. */
function editTable(old: Block, now: Block, editing: Editing): Block {
  const inside = { ...editing, columns: widthOf(now) - widthOf(old) };
  const [head, ...rows] = old.blocks as [Block, ...Block[]];
  const first = edit(head, now.blocks[0]!, inside);
  return { ...old, signs: now.signs, blocks: [first, ...editBlocks(now.type, rows, now.blocks.slice(1), inside)] };
}

/** In the start tag of a cell that is wider than one column. */
const COLUMNS = /(?<= colspan="?)(?:[2-9]|1\d)\d*/;
/** The table keeps its width: each cell that a row has more than before takes a column from a wide one. */
function editRow(old: Block, now: Block, editing: Editing): Block {
  const count = old.blocks.length + editing.columns;
  // All rows of Markdown have as many cells as the longest.
  const end = Math.max(count, now.blocks.findLastIndex(({ html }) => html) + 1);
  const cells = editBlocks(now.type, old.blocks, now.blocks.slice(0, end), editing);
  for (let more = cells.length - count; more > 0; more--) {
    const wide = cells.find(({ start }) => COLUMNS.test(start));
    if (wide) wide.start = wide.start.replace(COLUMNS, columns => String(Number(columns) - 1));
  }
  return { ...old, signs: now.signs, blocks: cells };
}

/** Gives an old block the new text. */
function edit(old: Block, now: Block, editing: Editing): Block {
  // Agents do not see empty cells at the end of a row.
  if (old.signs === now.signs && !(editing.columns && now.type === 'tableRow')) return old;
  if (now.type === 'list') return editList(old, now, editing);
  if (now.type === 'listItem') return editItem(old, now, editing);
  if (now.type === 'table') return editTable(old, now, editing);
  if (now.type === 'tableRow') return editRow(old, now, editing);
  if (/^(?:paragraph|heading|summary|code|tableCell)$/.test(old.type)) return editLine(old, now, editing);
  const title = / data-title="[^"]*"/.exec(now.start)?.[0] ?? '';
  const start = now.type === 'tab' ? old.start.replace(/ data-title=(?:"[^"]*"|'[^']*')|(?=>)/, () => title) : old.start;
  return { ...old, start, signs: now.signs, blocks: editBlocks(now.type, old.blocks, now.blocks, editing) };
}

/** A block without what belongs only to it or follows it, as a form for another one. */
const formOf = (block: Block): Block => ({
  ...block,
  start: block.start.replace(/ (?:id|value)="[^"]*"/g, '').replace(/[\w-]+-checked(?=[ "])/, ''),
  end: /^(?:<\/[^>]*>)*/.exec(block.end)![0],
  words: block.words.slice(0, block.words.findLastIndex(({ text }) => text) + 1),
  blocks: block.type === 'listItem' ? block.blocks.slice(0, 1).map(formOf) : block.blocks.map(formOf),
});

/** A block that was not there, or not at this level. */
function fresh(block: Block, editing: Editing): Block {
  const { blocks, ticked, toHtml } = editing;
  const { type, signs, words, around } = block;
  if (ticked && tickOf(block) !== undefined) return edit(formOf(ticked), block, editing);
  const same = blocks.get(signs);
  if (same?.start) return { ...same, around };
  if (/^(?:list|table|blockquote)$/.test(type)) {
    const parts = new Set(block.blocks.map(inside => inside.signs));
    const parent = [...blocks.values()].find(old => old.type === type && old.blocks.some(inside => parts.has(inside.signs)));
    if (parent) return { ...edit({ ...formOf(parent), blocks: parent.blocks }, block, editing), around };
    if (toHtml && !(ticked && type === 'list')) return { ...block, start: toHtml(block), end: '', blocks: [] };
  }
  if (block.blocks.length > 0) return { ...block, blocks: block.blocks.map(inside => fresh(inside, editing)) };
  return { ...block, html: (same ?? blocks.get(signsOf(words)) ?? block).html };
}

/** A block goes to its old place, to that of what it was split from or replaces, or else between its neighbours. */
function placesIn(old: readonly Block[], now: readonly Block[], { origins, atHome, gone }: ReturnType<typeof originsOf>) {
  const used = new Set([...atHome].flatMap(block => block!.around));
  const sharedWith = (one: readonly Wrapper[], other: readonly Wrapper[]) => one.slice(0, sharedBy(one, other));
  const aroundAll = old.length > 1 ? sharedWith(old[0]!.around, old.at(-1)!.around) : [];

  return (at: number): readonly Wrapper[] => {
    const origin = origins[at];
    if (origin && atHome.has(origin)) return origin.around;
    const above = origins.findLast((other, nth) => nth < at && atHome.has(other));
    const below = origins.find((other, nth) => nth > at && atHome.has(other));
    if (now[at]!.type === 'tableRow') return (above ?? old[0] ?? now[at]!).around;
    // A paragraph that is split in two, or becomes a list, stays where it was.
    const words = signsOf(now[at]!.words) || '\0'; // a list has none
    const isSplit = (other?: Block) => other?.signs.includes(words) && !now[origins.indexOf(other)]!.signs.includes(words);
    const between = old.slice(above && old.indexOf(above) + 1, below && old.indexOf(below));
    const source = [above, below].find(isSplit) ?? between.find(other => gone.has(other));
    if (source && !origin) return source.around;
    const shared = sharedWith(above?.around ?? aroundAll, below?.around ?? aroundAll);
    // Only items and rows can stand directly in a list or a table.
    const end = shared.findLastIndex(({ start }) => !/^<(?:[ou]l|menu|dir|dl|table|tbody|tr)\b/.test(start)) + 1;
    const own = origin?.around.filter(wrapper => !used.has(wrapper)) ?? [];
    return [...shared.slice(0, end), ...own];
  };
}

function editBlocks(type: Block['type'], old: readonly Block[], now: readonly Block[], editing: Editing): Block[] {
  const pairs = originsOf(old, now);
  const placeOf = placesIn(old, now, pairs);
  const result: Block[] = [];
  for (const [at, block] of now.entries()) {
    const origin = pairs.origins[at];
    // A new item, row or cell is a copy of one beside it. A new cell spans no others.
    const like = /^(?:list|table|tableRow)$/.test(type) ? (result.at(-1) ?? old[0]) : undefined;
    const form = origin ?? (like && formOf(like));
    let made = form ? edit(form, block, editing) : fresh(block, editing);
    if (like && !origin) made = { ...withoutTicks(made), start: made.start.replace(/ (?:col|row)span="[^"]*"/g, ''), span: null };
    result.push({ ...made, around: placeOf(at) });
  }
  return result;
}

/** The new HTML of a page, for what an agent has written in its place. */
export function rewritePage(stored: string, written: string, toHtml?: Editing['toHtml']): string {
  const page = readPage(stored);
  const blocks = new Map<string, Block>();
  const visit = (block: Block) => {
    // A paragraph can have several lines, which agents take apart.
    const lines = block.html.includes('<br') ? readPage(block.html.replace(/<br[^>]*>/g, '<hr>')).blocks : [];
    for (const line of lines) blocks.set(signsOf(line.words), line);
    if (/^(?:paragraph|heading|summary)$/.test(block.type)) blocks.set(signsOf(block.words), block);
    blocks.set(block.signs, block);
    for (const inside of block.blocks) visit(inside);
  };
  visit(page);
  // Only pages that have tick boxes show new ones.
  const ticked = [...blocks.values()].find(block => tickOf(block) !== undefined);
  const boxed = ticked ? written.replace(/<li>\[([ x])\] (?=\S)/gi, '<li><input data-checked="$1"> ') : written;
  const now = readPage(withThings(boxed, page));
  if (page.signs === now.signs) return stored;
  const form = toHtml && ((block: Block) => withThings(toHtml(block), page));
  return htmlOf([edit(page, now, { blocks, ticked, toHtml: form, columns: 0 })]);
}
