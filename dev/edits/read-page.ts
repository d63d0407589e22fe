// The lines of a page with all that people see in them, for comparing two pages.
import { parseFragment, type DefaultTreeAdapterTypes as Tree } from 'parse5';
import { WORD } from './lines.js';

/** An element around words. */
export interface Around {
  name: string;
  /** With its attributes. */
  tag: string;
  words: string;
}
/** A word, a sign, "|" for the beginning of a cell, or the tag of an element without content. */
export interface Piece {
  text: string;
  path: Around[];
}
export interface PageLine {
  pieces: Piece[];
  /** What stands above it and has no words. */
  gap: Piece[];
}

const IN_LINES = /^(?:a|abbr|b|br|code|del|em|font|i|img|input|ins|kbd|label|mark|o:p|q|s|small|span|strike|strong|sub|sup|u)$/;
const NEEDS_CONTENT = /^(?:li|tr|[uo]l|table|p|h\d|pre|blockquote|details|div|section|figure)$/;
const THING = /^<(?:img|iframe|video|audio|object|embed|oembed|svg|canvas|div (?!class="wkd-tab)[^>]+)\b/;
const PIECE = new RegExp(`${WORD.source}|[^ \\t\\n\\r\\f]`, 'gu');

export const piecesOf = (text: string): string[] => text.match(PIECE) ?? [];
export const isInLine = ({ name }: Around) => IN_LINES.test(name);
export const isWord = ({ text }: Piece) => !/^(?:<.+|\||\u00a0)$/.test(text);

function wordsIn(node: Tree.Node): string {
  if ('value' in node) return node.value;
  return 'childNodes' in node ? node.childNodes.map(wordsIn).join('') : '';
}

/** People see a cell that spans rows in each of them. */
function spreadCells(rows: readonly Tree.Element[]): void {
  const spread = new Set<Tree.ChildNode>();
  for (const [nth, row] of rows.entries()) {
    for (const [at, cell] of row.childNodes.entries()) {
      const count = 'attrs' in cell ? Number(cell.attrs.find(({ name }) => name === 'rowspan')?.value ?? 1) : 1;
      if (!spread.has(cell)) for (const below of rows.slice(nth + 1, nth + count)) below.childNodes.splice(at, 0, cell);
      spread.add(cell);
    }
  }
}

export function readPage(html: string) {
  const lines: PageLine[] = [];
  const elements: Around[] = [];
  /** Pictures, videos, diagrams and other embedded things. */
  const things: string[] = [];
  /** Elements that show nothing, and items outside lists. */
  const faults: string[] = [];
  let pieces: Piece[] = [];
  let gap: Piece[] = [];

  function endLine(): void {
    if (pieces.some(isWord)) {
      lines.push({ pieces, gap });
      gap = [];
    } else gap.push(...pieces);
    pieces = [];
  }
  function readText(text: string, path: Around[]): void {
    const isCode = path.some(({ name }) => name === 'pre');
    for (const [nth, part] of (isCode ? text.split('\n') : [text]).entries()) {
      if (nth > 0) endLine();
      pieces.push(...piecesOf(part).map(piece => ({ text: piece, path })));
    }
  }
  /** Returns whether there is something to see. */
  function read(node: Tree.Node, path: Around[]): boolean {
    if ('value' in node) readText(node.value, path);
    if (!('tagName' in node)) return 'value' in node && /\S/.test(node.value);
    const { tagName: name, childNodes } = node;
    if (name === 'tbody') spreadCells(childNodes.filter(child => child.nodeName === 'tr') as Tree.Element[]);
    // The number with which a list begins can change, how many rows a cell spans, and the title of a tab.
    const attributes = node.attrs
      .filter(attribute => !/^(?:start|rowspan|data-title)$/.test(attribute.name))
      .map(attribute => ` ${attribute.name}="${attribute.value}"`);
    const tag = `<${name}${attributes.join('')}>`;
    const around = { name, tag, words: wordsIn(node) };
    elements.push(around);

    // A row is one line, with all that its cells contain.
    const isLine = !path.some(element => element.name === 'tr') && (name === 'br' || !IN_LINES.test(name));
    if (isLine) endLine();
    if (/^t[dh]$/.test(name)) pieces.push({ text: '|', path: [...path, around] });
    else if (childNodes.length === 0) pieces.push({ text: tag, path });
    const isThing = childNodes.length === 0 && THING.test(tag);
    if (isThing) things.push(tag);
    const isVisible = childNodes.map(child => read(child, [...path, around])).includes(true) || isThing;
    if (isLine) endLine();

    const isStray =
      name === 'li' && (!/^[uo]l$/.test(path.at(-1)?.name ?? '') || /^(?:pre|[uo]l)$/.test(childNodes[0]?.nodeName ?? ''));
    const canBeEmpty = tag.startsWith('<div class="wkd-tab');
    if (isStray || (!isVisible && !canBeEmpty && NEEDS_CONTENT.test(name))) faults.push(tag);
    return isVisible;
  }
  for (const node of parseFragment(html).childNodes) read(node, []);
  endLine();
  return { lines, elements, things, faults };
}
