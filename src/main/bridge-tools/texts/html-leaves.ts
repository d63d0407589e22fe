// HTML as a list of leaves: words, blanks, signs, pictures and other elements without a text. Each knows in which elements it stands.
// A changed list is always well-formed when it is written again: elements are opened and closed as the leaves need them, so an
// element vanishes with its last leaf, and one that something new has split is continued behind it.
import { defaultTreeAdapter, parseFragment, serialize, serializeOuter, type DefaultTreeAdapterTypes as Tree } from 'parse5';
import { escapeHtml } from '../../../contract/escape-html.js';

export interface Element {
  readonly name: string;
  /** Its start tag, with what belongs to its form, such as the tick box of an item. */
  start: string;
  /** The number that an agent has given to an item. */
  number?: number;
  /** Whether it is a row of a table whose cells can be shown in one line of Markdown. */
  readonly isRow?: boolean;
}
export type Path = readonly Element[];
export interface Leaf {
  readonly path: Path;
  /** Empty for what is no text. */
  readonly text: string;
  readonly html: string;
}

const { isElementNode, isTextNode } = defaultTreeAdapter;
/** The words and signs of a text. Some languages have no blanks between words, so each of their letters counts as one. */
const WORD =
  /\]\([^\s()]*\)|https?:[^\s<>()[\]]+|\\[!-/:-@[-`{-~]|\*\*|~~|\p{Script=Han}|[\p{Script=Hira}\p{Script=Kana}\p{Script=Thai}]|(?:(?![\p{Script=Han}\p{Script=Hira}\p{Script=Kana}\p{Script=Thai}])[\p{L}\p{M}\p{N}_])+|\s+|./gsu;
/** Never taken apart. */
const WHOLE = new Set([
  ...'area audio br col embed hr iframe img input link math meta object script'.split(' '),
  ...'select source style svg template textarea track video wbr'.split(' '),
]);
const BLOCK = new Set([
  ...'address article aside blockquote body caption center dd details dialog div dl dt fieldset figcaption figure'.split(' '),
  ...'footer form h1 h2 h3 h4 h5 h6 header hgroup li main menu nav ol p pre section summary'.split(' '),
  ...'table tbody td tfoot th thead tr ul'.split(' '),
]);

export const wordsOf = (text: string): string[] => text.match(WORD) ?? [];
const escapeText = (text: string) => escapeHtml(text).replaceAll('&quot;', '"').replaceAll('\u00a0', '&nbsp;');
export const textLeaf = (path: Path, text: string): Leaf => ({ path, text, html: escapeText(text) });

/** What items, their labels and tables can begin with before any text: tick boxes, and the widths of columns. */
const FORM = /^(?:<\/?(?:input|label|span|colgroup|col)\b[^>]*>|\s)*$/;
const HAS_FORM = /^(?:li|label|table)$/;

/** Returns an element, and what is in it. */
function open(node: Tree.Element): [Element, Tree.ChildNode[]] {
  const { tagName: name, attrs, childNodes } = node;
  const attributes = attrs.map(attribute => ` ${attribute.name}="${escapeHtml(attribute.value)}"`);
  const start = `<${name}${attributes.join('')}>`;
  const isRow = name === 'tr' && childNodes.filter(isElementNode).length > 1 && !/<(?:table|pre|h\d)\b/.test(serialize(node));
  if (!HAS_FORM.test(name)) return [{ name, start, isRow }, childNodes];
  const words = childNodes.findIndex(child => !isElementNode(child) || !FORM.test(serializeOuter(child)));
  const form = childNodes.slice(0, words < 0 ? undefined : words);
  const all = start + form.map(child => serializeOuter(child)).join('');
  return [{ name, start: all, isRow }, childNodes.slice(form.length)];
}

export function leavesOf(html: string): Leaf[] {
  const leaves: Leaf[] = [];
  const visit = (nodes: Tree.ChildNode[], path: Path) => {
    const isInline = (node: Tree.ChildNode | undefined) => node && !(isElementNode(node) && BLOCK.has(node.tagName));
    const hasBlocks = !nodes.every(isInline);
    for (const [at, node] of nodes.entries()) {
      if (isTextNode(node)) {
        // Blanks between blocks only serve those who read the HTML.
        const isBetweenBlocks = hasBlocks && !(isInline(nodes[at - 1]) && isInline(nodes[at + 1]));
        if (isBetweenBlocks && /^[ \t\r\n]*$/.test(node.value)) continue;
        for (const word of wordsOf(node.value)) leaves.push(textLeaf(path, word));
      } else if (isElementNode(node) && !WHOLE.has(node.tagName)) {
        const [element, children] = open(node);
        if (children.length === 0) leaves.push({ path: [...path, element], text: '', html: '' });
        visit(children, [...path, element]);
      } else leaves.push({ path, text: '', html: serializeOuter(node) });
    }
  };
  visit(parseFragment(html).childNodes, []);
  return leaves;
}

/** How many elements of a path are blocks, or contain some. */
export const blocksIn = (path: Path) => path.findLastIndex(({ name }) => BLOCK.has(name)) + 1;

/** How many elements two places have in common. */
export function sharedBy(one: readonly unknown[], other: readonly unknown[]): number {
  const at = one.findIndex((element, at) => element !== other[at]);
  return at < 0 ? one.length : at;
}

/** The number of the first item of a list. */
export const firstOf = ({ start }: Element) => Number(/ start="(\d+)"/.exec(start)?.[1] ?? 1);

export function htmlOf(leaves: readonly Leaf[]): string {
  /** The number of items so far in each list. */
  const items = new Map<Element, number>();
  const startOf = (element: Element, parent: Element | undefined, child: Element | undefined) => {
    if (parent && element.name === 'li') items.set(parent, (items.get(parent) ?? 0) + 1);
    const before = element.name === 'ol' && items.get(element);
    if (!before) return element.start;
    // Something new has split the list.
    const number = child?.number ?? firstOf(element) + before;
    return element.start.replace(/(?: start="\d*")?>/, number === 1 ? '>' : ` start="${number}">`);
  };
  const html: string[] = [];
  let open: Path = [];
  for (const { path, html: own } of [...leaves, { path: [], html: '' }]) {
    const shared = sharedBy(open, path);
    for (const { name } of open.slice(shared).toReversed()) html.push(`</${name}>`);
    for (const [at, element] of path.entries()) if (at >= shared) html.push(startOf(element, path[at - 1], path[at + 1]));
    html.push(own);
    open = path;
  }
  return html.join('');
}
