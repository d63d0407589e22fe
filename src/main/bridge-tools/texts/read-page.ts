// HTML as blocks, such as a paragraph, an item or a tab. Joined, they are the page: `end` also has what nobody sees behind a block.
import type { Nodes } from 'mdast';
import { defaultTreeAdapter, parseFragment, serialize, type DefaultTreeAdapterTypes as Tree } from 'parse5';
import { htmlOfAll, signsOf, startTagOf, thingIn, wordsIn, type Word, type Wrapper } from './words.js';

const { isElementNode } = defaultTreeAdapter;

export interface Block extends Wrapper {
  readonly type: Nodes['type'] | 'details' | 'summary' | 'tabs' | 'tab';
  /** The level of a heading, or the number of the first item of a list: 0 in one without numbers. */
  readonly number: number;
  /** Elements that agents do not see and that contain several blocks, such as a centred part. */
  readonly around: readonly Wrapper[];
  /** The content of a line. A tab has its title in `words`. */
  readonly html: string;
  readonly words: readonly Word[];
  /** The content of all others. */
  readonly blocks: readonly Block[];
  /** What agents read, as a key for comparing: two blocks are equal if this is. */
  readonly signs: string;
  /** The number of rows in the start tag of a cell that spans several. All blocks of that cell have this same object. */
  readonly span?: RegExpExecArray | null;
}

export const boxOf = (isTicked: boolean | undefined) => (isTicked === undefined ? '' : `[${isTicked ? 'x' : ' '}] `);
/** Whether an item is ticked; undefined if it has no box. Some editors tick the box itself, some an attribute of the item. */
export function tickOf({ type, start, blocks: [first] }: Pick<Block, 'type' | 'start' | 'blocks'>): boolean | undefined {
  const form = type === 'listItem' ? start + (first?.start ?? '') : '';
  const hasBox = /type="?checkbox|data-checked=|data-list="(?:un)?checked"/.test(form);
  return hasBox ? / checked[ =>/]|data-checked="(?:true|x)"|data-list="checked"/i.test(form) : undefined;
}

function blockOf(given: Partial<Block> & Pick<Block, 'type'>): Block {
  const block = { number: 0, around: [], start: '', end: '', html: '', words: [], blocks: [], ...given };
  const inside = block.blocks.map(({ signs }) => signs).join('') + signsOf(block.words);
  const signs = inside
    .replace(/^(?=\uE004paragraph0)/, boxOf(tickOf(block)))
    // In Markdown, all rows have as many cells as the longest.
    .replace(/(?:\uE004tableCell0\uE004\uE005)+$/, '');
  return { ...block, signs: `\uE004${block.type}${block.number}\uE004${signs}\uE005` };
}

const UNSEEN = /^(?:area|base|col|input|link|meta|param|script|source|style|template|track)$/;
/** All other elements can stand within a line, also those that browsers do not know. */
const BLOCKS = new RegExp(
  '^(?:address|article|aside|blockquote|caption|center|d[dlt]|details|dialog|dir|div|fieldset|fig(?:caption|ure)|footer|form|h\\d|' +
    `header|hgroup|hr|legend|li|main|menu|nav|[ou]l|p|pre|search|section|summary|t(?:able|body|d|foot|h|head|r))$|${UNSEEN.source}`,
);
const isInLine = (node: Tree.ChildNode): boolean =>
  !isElementNode(node) || (!BLOCKS.test(node.tagName) && (thingIn(node) !== undefined || node.childNodes.every(isInLine)));
const LIST = /^(?:[ou]l|menu|dir)$/;
/** The wiki makes the bar of tabs from their titles. */
const BOX = /(?<=^<)(?:blockquote|details)\b|(?<= class="[^"]*\bwkd-)tab(?:s|bar)?(?=[ "])/;

/** Tables also lay out mails. These have tables in tables, or one cell in each row. */
function hasCells(table: Tree.Element): boolean {
  const inside = serialize(table);
  return !/<(?:table|h\d|pre|hr|blockquote)\b/.test(inside) && /<th\b|<\/td>\s*<td\b/.test(inside);
}

/** The words in a cell, as lines if it has several blocks. What stands for the form of these has no HTML of its own. */
function wordsOfCell(blocks: readonly Block[], around: readonly Wrapper[] = []): readonly Word[] {
  const sign = (text: string): Word => ({ text, html: '', tags: around, marks: [], isMarkdown: true });
  return blocks.flatMap((block, at) => {
    const tags = [...around, ...block.around, block];
    const signs = (at > 0 ? '\n' : '') + (block.type === 'listItem' ? '- ' : '');
    const words = block.words.map(word => ({ ...word, tags: [...tags, ...word.tags] }));
    return [...Array.from(signs, sign), ...words, ...wordsOfCell(block.blocks, tags)];
  });
}

const ROWS = /(?<= rowspan="?)(?:[2-9]|1\d)\d*/;
const columnOf = (cell: Block, cells: readonly Block[]) =>
  cells.slice(0, cells.indexOf(cell)).reduce((sum, { start }) => sum + Number(/ colspan="?(\d+)/.exec(start)?.[1] ?? 1), 0);
/** People see a cell that spans rows in each of them. So it is a block in each, and agents read it there. */
function withSpanned(row: Block[], rows: readonly Block[]): Block[] {
  const above = rows.at(-1)?.blocks ?? [];
  const isInMore = (cell: Block) => cell.span && !rows.at(-Number(cell.span[0]))?.blocks.includes(cell);
  return above.filter(isInMore).reduce((cells, cell) => {
    const before = cells.filter(other => columnOf(other, cells) < columnOf(cell, above));
    return cells.toSpliced(before.length, 0, cell);
  }, row);
}
/** The cells that begin in a row. Each goes on as long as it has the same words in the rows below. */
const beginningIn = (rows: readonly Block[], nth: number): Block[] =>
  rows[nth]!.blocks.flatMap(cell => {
    const { span, signs, start } = cell;
    const isIn = (row?: Block) =>
      row?.blocks.some(other => other.span === span && other.signs === signs && other.start === start);
    if (!span) return cell;
    if (isIn(rows[nth - 1])) return [];
    const count = [...rows.slice(nth), undefined].findIndex(row => !isIn(row));
    return { ...cell, start: start.replace(ROWS, String(count)) };
  });

/** Some editors store all lists as one element, in which each item has its kind. A list directly in a list belongs to the item above. */
function listsOf(element: Tree.Element, blocks: readonly Block[]): Block[] {
  const first = Number(/ start="(\d+)"/.exec(startTagOf(element))?.[1] ?? 1);
  const lists: { number: number; items: Block[] }[] = [];
  for (const block of blocks) {
    const isItem = block.type === 'listItem';
    const kind = / data-list="(\w+)"/.exec(block.start)?.[1] ?? (element.tagName === 'ol' ? 'ordered' : 'bullet');
    const number = kind === 'ordered' ? first : 0;
    const above = isItem ? undefined : lists.at(-1)?.items.pop();
    // An item that was made here has no element of its own.
    const own = above?.start ? [above] : [];
    const inside = above?.blocks.map(line => ({ ...line, around: [...own, ...line.around] })) ?? [];
    const item = isItem ? block : blockOf({ type: 'listItem', blocks: [...inside, block] });
    if (above || lists.at(-1)?.number === number) lists.at(-1)!.items.push(item);
    else lists.push({ number, items: [item] });
  }
  return lists.map(({ number, items }) => blockOf({ type: 'list', number, blocks: items }));
}

function read(source: string, parent: Tree.ParentNode, inside: { start: string }, isTable = false): Block[] {
  const blocks: Block[] = [];
  const add = (block: Block) => void blocks.push(block);
  const skip = (html: string) => {
    const last = blocks.at(-1)?.around[0] ?? blocks.at(-1);
    if (last) last.end += html;
    else inside.start += html;
  };
  const sourceOf = ({ startOffset, endOffset } = { startOffset: 0, endOffset: 0 }) => source.slice(startOffset, endOffset);
  const addLine = (type: Block['type'], nodes: Tree.ChildNode[], { start, end } = { start: '', end: '' }, number = 0) => {
    const html = nodes.map(node => sourceOf(node.sourceCodeLocation ?? undefined)).join('');
    const words = wordsIn(nodes, type === 'code');
    if (words.some(({ text }) => text.trim())) add(blockOf({ type, number, start, end, html, words }));
    else skip(start + html + end);
  };

  function addElement(element: Tree.Element): void {
    const { tagName: name, childNodes, sourceCodeLocation: place } = element;
    const start = sourceOf(place?.startTag ?? place ?? undefined) || startTagOf(element);
    if (name === 'hr') return add(blockOf({ type: 'thematicBreak', start }));
    const box = BOX.exec(startTagOf(element))?.[0];
    if (UNSEEN.test(name) || box === 'tabbar') return skip(sourceOf(place ?? undefined));
    if (thingIn(element)) return addLine('paragraph', [element]);
    const around = { start, end: sourceOf(place?.endTag) || `</${name}>` };
    if (name === 'pre' || name === 'summary') return addLine(name === 'pre' ? 'code' : name, childNodes, around);
    if (/^h\d$/.test(name) && childNodes.every(isInLine)) return addLine('heading', childNodes, around, Number(name[1]));

    const isGrid = isTable || (name === 'table' && hasCells(element));
    let content = read(source, element, around, isGrid);
    if (isGrid && /^t[dh]$/.test(name)) {
      const unseen = { start: around.start.slice(start.length), end: '' };
      const cell = { start, end: around.end, html: unseen.start + htmlOf(content), span: ROWS.exec(start) };
      return add(blockOf({ type: 'tableCell', ...cell, words: wordsOfCell(content, unseen.start ? [unseen] : []) }));
    }
    if (isGrid && name === 'tr') content = withSpanned(content, blocks);
    if (content.length === 0 && box !== 'tab') return skip(around.start + around.end);
    const title = box === 'tab' && element.attrs.find(({ name }) => name === 'data-title')?.value.trim();
    const words = title ? [{ text: title, html: '', tags: [], marks: [] }] : [];
    if (box) return add(blockOf({ type: box as 'tab', ...around, words, blocks: content }));
    if (name === 'li' && LIST.test(parent.nodeName)) return add(blockOf({ type: 'listItem', ...around, blocks: content }));
    if (isGrid && name === 'tr') return add(blockOf({ type: 'tableRow', ...around, blocks: content }));
    if (LIST.test(name)) content = listsOf(element, content);
    if (isGrid && name === 'table') {
      blocks.push(...content.filter(({ type }) => type !== 'tableRow'));
      return add(blockOf({ type: 'table', ...around, blocks: content.filter(({ type }) => type === 'tableRow') }));
    }
    const [only] = content;
    if (content.length === 1 && only!.around.length === 0 && !/^(?:div|section|thead|tbody|tfoot|t[rdh])$/.test(name))
      return add({ ...only!, start: around.start + only!.start, end: only!.end + around.end });
    blocks.push(...content.map(block => ({ ...block, around: [around, ...block.around] })));
  }

  let line: Tree.ChildNode[] = [];
  for (const node of parent.childNodes) {
    if (isInLine(node)) line.push(node);
    else {
      addLine('paragraph', line);
      line = [];
      addElement(node as Tree.Element);
    }
  }
  addLine('paragraph', line);
  return blocks;
}

const isCaption = (block?: Block) => block?.start.startsWith('<caption') && !block.around.at(-1)?.start.startsWith('<table');
const isBare = (block: Block | undefined) => block?.html && !block.start && !block.end && !block.html.startsWith('<div');
/** The HTML of blocks that stand in one another. */
export const htmlOf = (blocks: readonly Block[]): string =>
  htmlOfAll(
    blocks.map((block, at) => {
      const { type, around, start, end, html } = block;
      const inside = type === 'tableRow' ? beginningIn(blocks, at) : block.blocks;
      const above = blocks[at - 1];
      // A caption stands in the table below it. Without one, it is a line.
      if (isCaption(block)) return { tags: around, html: blocks[at + 1]?.type === 'table' ? '' : `<p>${html}</p>` };
      const caption = type === 'table' && isCaption(above) ? above!.start + above!.html + above!.end : '';
      // Two lines without elements of their own would be one.
      const isOneLine = isBare(above) && isBare(block) && above!.around.at(-1) === around.at(-1);
      return { tags: around, html: (isOneLine ? '<br>' : '') + start + caption + html + htmlOf(inside) + end };
    }),
  );

/** If the tags of a page are wrong, or in capitals, its blocks are those that the parser makes of it. */
export function readPage(html: string, tries = 3): Block {
  const root = { start: '', end: '' };
  const blocks = read(html, parseFragment(html, { sourceCodeLocationInfo: true }), root);
  const page = blockOf({ type: 'root', ...root, blocks });
  const isRight = htmlOf([page]) === html && !/<\/?[A-Z]/.test(html);
  return tries === 0 || isRight ? page : readPage(serialize(parseFragment(html)), tries - 1);
}
