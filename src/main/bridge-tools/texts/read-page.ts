// HTML as blocks: what Markdown knows, such as a paragraph or an item, each with its own HTML. Joined, they are the page again.
import { defaultTreeAdapter, parseFragment, serialize, type DefaultTreeAdapterTypes as Tree } from 'parse5';
import { htmlOfAll, signsOf, startTagOf, thingIn, wordsIn, type Word } from './words.js';

const { isElementNode } = defaultTreeAdapter;

/** An element that Markdown does not know, with several blocks inside, such as a collapsed section. */
export interface Wrapper {
  start: string;
  end: string;
  /** No text can stand directly in it, as between two tabs. */
  isStrict: boolean;
  /** It can only stand in such a one, as a tab or a row. */
  isPart: boolean;
}
export type BlockType =
  | 'paragraph'
  | 'heading'
  | 'code'
  | 'thematicBreak'
  | 'tableCell'
  | 'tableRow'
  | 'table'
  | 'listItem'
  | 'list'
  | 'blockquote'
  | 'root';

export interface Block {
  readonly type: BlockType;
  /** The level of a heading, or the number of the first item of a list: 0 in one without numbers. */
  readonly number: number;
  readonly around: readonly Wrapper[];
  readonly start: string;
  /** Also has what follows and nobody sees, such as an empty line. */
  end: string;
  /** The content of a line. */
  readonly html: string;
  readonly words: readonly Word[];
  /** The content of all others. */
  readonly blocks: readonly Block[];
  /** What agents read. Two blocks are equal if this is. */
  readonly signs: string;
}

const IN_LINES = new Set(
  (
    'a abbr acronym b bdi bdo big br cite code data del dfn em font i img ins kbd mark meter o:p output progress q s samp small span ' +
    'strike strong sub sup time tt u var wbr iframe video audio object embed oembed svg canvas picture'
  ).split(' '),
);
const isInLine = (node: Tree.ChildNode): boolean =>
  !isElementNode(node) || (IN_LINES.has(node.tagName) && (thingIn(node) !== undefined || node.childNodes.every(isInLine)));

/** Nothing new can stand directly in these. */
const isStrict = ({ tagName, attrs }: Tree.Element) =>
  /^(?:[ou]l|menu|dir|dl|table|thead|tbody|tfoot|tr)$/.test(tagName) || attrs.some(({ value }) => /\bwkd-tabs\b/.test(value));
/** These can only stand in such a one, and stay around what they contain. */
const isPart = ({ tagName, attrs }: Tree.Element) =>
  /^(?:thead|tbody|tfoot|t[rdh])$/.test(tagName) || attrs.some(({ value }) => /\bwkd-tab\b/.test(value));

/** The elements of lists. */
const LIST = /^(?:[ou]l|menu|dir)$/;
const WITHOUT_END = /^(?:area|base|col|input|link|meta|param|source|track)$/;

/** Tables also lay out mails. These have tables in tables, or one cell in each row. */
function hasCells(table: Tree.Element): boolean {
  const inside = serialize(table);
  return !/<(?:table|h\d|pre|hr|blockquote)\b/.test(inside) && /<th\b|<\/td>\s*<td\b/.test(inside);
}

const EMPTY_CELLS = /(?:\uE004tableCell0\uE004\uE005)+$/;
type Content = Pick<Block, 'html' | 'words'> | Pick<Block, 'blocks'>;
export function blockOf(type: BlockType, { start, end }: { start: string; end: string }, content: Content, number = 0): Block {
  const own = { html: '', words: [], blocks: [], ...content };
  const tick = type === 'listItem' ? tickOf({ start, blocks: own.blocks }) : undefined;
  // In Markdown, all rows have as many cells as the longest.
  const lines =
    own.blocks
      .map(({ signs }) => signs)
      .join('')
      .replace(EMPTY_CELLS, '') + signsOf(own.words);
  const inside = tick === undefined ? lines : lines.replace(/^\uE004paragraph0\uE004/, begin => begin + boxOf(tick));
  return { type, number, around: [], start, end, ...own, signs: `\uE004${type}${number}\uE004${inside}\uE005` };
}

/** The words in a cell. If it has several blocks, these are written as lines when words change. */
function wordsOfCell(blocks: readonly Block[]): readonly Word[] {
  const typed = (text: string): Word => ({ text, html: text === '\n' ? '<br>' : text, tags: [], marks: [], isMarkdown: true });
  const wordsOf = (block: Block): Word[] => [
    ...(block.type === 'listItem' ? [typed('-'), typed(' ')] : []),
    ...block.words,
    ...block.blocks.flatMap((inside, at) => [...(at > 0 ? [typed('\n')] : []), ...wordsOf(inside)]),
  ];
  const [only] = blocks;
  if (blocks.length !== 1 || only!.blocks.length > 0) return wordsOf(blockOf('root', { start: '', end: '' }, { blocks }));
  return only!.words.map(word => ({ ...word, tags: [...only!.around, only!, ...word.tags] }));
}

/** Some editors store all lists as one element, in which each item has its kind. A list directly in a list belongs to the item above. */
function listsOf({ tagName, attrs }: Tree.Element, blocks: readonly Block[]): Block[] {
  const first = Number(attrs.find(({ name }) => name === 'start')?.value ?? 1);
  const lists: { number: number; items: Block[] }[] = [];
  for (const block of blocks) {
    const isItem = block.type === 'listItem';
    const kind = / data-list="(\w+)"/.exec(block.start)?.[1] ?? (tagName === 'ol' ? 'ordered' : 'bullet');
    const number = kind === 'ordered' ? first : 0;
    const items = lists.at(-1)?.items ?? [];
    const above = isItem ? undefined : items.pop();
    const own = { start: above?.start ?? '', end: above?.end ?? '', isStrict: false, isPart: false };
    const inside = above?.blocks.map(line => (own.start ? { ...line, around: [own, ...line.around] } : line)) ?? [];
    const item = isItem ? block : blockOf('listItem', { start: '', end: '' }, { blocks: [...inside, block] });
    if (above || lists.at(-1)?.number === number) items.push(item);
    else lists.push({ number, items: [item] });
  }
  return lists.map(({ number, items }) => blockOf('list', { start: '', end: '' }, { blocks: items }, number));
}

export const boxOf = (isTicked: boolean | undefined) => (isTicked === undefined ? '' : `[${isTicked ? 'x' : ' '}] `);
/** Whether an item is ticked; undefined if it has no box. Some editors tick the box itself, some an attribute of the item. */
export function tickOf({ start, blocks: [first] }: Pick<Block, 'start' | 'blocks'>): boolean | undefined {
  const form = start + (first?.start ?? '');
  if (!/type="?checkbox|data-checked=|data-list="(?:un)?checked"/.test(form)) return undefined;
  return / checked[ =>/]|data-checked="true"|data-list="checked"/.test(form);
}

function read(source: string, parent: Tree.ParentNode, inside: { start: string }, isTable = false): Block[] {
  const blocks: Block[] = [];
  let last: { end: string } | undefined;
  const add = (block: Block) => (last = blocks[blocks.push(block) - 1]!);
  const skip = (html: string) => {
    if (last) last.end += html;
    else inside.start += html;
  };
  const sourceOf = (node: Tree.ChildNode) =>
    source.slice(node.sourceCodeLocation?.startOffset ?? 0, node.sourceCodeLocation?.endOffset ?? 0);
  const addLine = (nodes: Tree.ChildNode[]) => {
    const [html, words] = [nodes.map(sourceOf).join(''), wordsIn(nodes)];
    if (words.some(({ text }) => text)) add(blockOf('paragraph', { start: '', end: '' }, { html, words }));
    else skip(html);
  };

  function addElement(element: Tree.Element): void {
    const { tagName: name, childNodes, sourceCodeLocation: place } = element;
    const start = place?.startTag ? source.slice(place.startTag.startOffset, place.startTag.endOffset) : startTagOf(element);
    if (name === 'hr') return void add(blockOf('thematicBreak', { start, end: '' }, { blocks: [] }));
    if (WITHOUT_END.test(name)) return skip(start);
    const end = place?.endTag ? source.slice(place.endTag.startOffset, place.endTag.endOffset) : `</${name}>`;
    if (thingIn(element)) return addLine([element]);
    const isCode = name === 'pre';
    if (isCode || (/^h\d$/.test(name) && childNodes.every(isInLine))) {
      const line = { html: childNodes.map(sourceOf).join(''), words: wordsIn(childNodes, isCode) };
      if (!line.words.some(({ text }) => text.trim())) return skip(start + line.html + end);
      return void add(isCode ? blockOf('code', { start, end }, line) : blockOf('heading', { start, end }, line, Number(name[1])));
    }

    const around = { start, end, isStrict: isStrict(element), isPart: isPart(element) };
    const isGrid = isTable || (name === 'table' && hasCells(element));
    let content = read(source, element, around, isGrid);
    if (isGrid && /^t[dh]$/.test(name)) {
      const html = around.start.slice(start.length) + htmlOf(content);
      return void add(blockOf('tableCell', { start, end }, { html, words: wordsOfCell(content) }));
    }
    if (content.length === 0) return skip(around.start + end);
    if (name === 'blockquote') return void add(blockOf('blockquote', around, { blocks: content }));
    if (name === 'li' && 'tagName' in parent && LIST.test(parent.tagName))
      return void add(blockOf('listItem', around, { blocks: content }));
    if (isGrid && name === 'tr') return void add(blockOf('tableRow', around, { blocks: content }));
    if (LIST.test(name)) content = listsOf(element, content);
    if (isGrid && name === 'table') {
      const rows = content.filter(({ type }) => type === 'tableRow');
      const table = blockOf('table', { start: '', end: '' }, { blocks: rows });
      content = [...content.filter(({ type }) => type !== 'tableRow'), table];
    }
    const [only] = content;
    if (content.length === 1 && only!.around.length === 0 && !isPart(element)) {
      add({ ...only!, start: around.start + only!.start, end: only!.end + end });
      return;
    }
    blocks.push(...content.map(block => ({ ...block, around: [around, ...block.around] })));
    last = around;
  }

  let line: Tree.ChildNode[] = [];
  for (const node of parent.childNodes) {
    if (isInLine(node)) {
      line.push(node);
      continue;
    }
    addLine(line);
    line = [];
    addElement(node as Tree.Element);
  }
  addLine(line);
  return blocks;
}

/** The HTML of blocks that stand in one another. */
export const htmlOf = (blocks: readonly Block[]): string =>
  htmlOfAll(
    blocks.map((block, at) => {
      const { around, start, end, html, blocks: inside } = block;
      const above = blocks[at - 1];
      // Two lines without elements of their own would be one.
      const isBare = (one: Block | undefined) => one?.html && !one.start && !one.end && !one.html.startsWith('<div');
      const isOneLine = isBare(above) && isBare(block) && above!.around.at(-1) === around.at(-1);
      return { tags: around, html: (isOneLine ? '<br>' : '') + start + (inside.length > 0 ? htmlOf(inside) : html) + end };
    }),
  );

/** If the tags of a page are wrong, its blocks are those that the parser makes of it. */
export function readPage(html: string, tries = 3): Block {
  const root = { start: '', end: '' };
  const blocks = read(html, parseFragment(html, { sourceCodeLocationInfo: true }), root);
  const page = blockOf('root', root, { blocks });
  if (tries === 0 || htmlOf([page]) === html) return page;
  // The parser drops the first line break in code.
  return readPage(serialize(parseFragment(html.replace(/<pre\b[^>]*>(?=\n)/g, '$&\n'))), tries - 1);
}
