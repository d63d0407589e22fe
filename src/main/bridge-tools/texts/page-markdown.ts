// Wiki pages, descriptions and comments as agents read them.
import type { BlockContent, ListItem } from 'mdast';
import { gfmTableToMarkdown } from 'mdast-util-gfm-table';
import { toMarkdown, type Options } from 'mdast-util-to-markdown';
import { boxOf, readPage, tickOf, type Block } from './read-page.js';
import { withThings } from './things.js';
import { inMarks, type Word } from './words.js';
import { blocksHtml, lineHtml } from './written-html.js';

const tables = gfmTableToMarkdown({ tablePipeAlign: false });
const options: Options = {
  bullet: '-',
  rule: '-',
  handlers: { table: (...given) => tables.handlers!.table!(...given).replace(/\n.*/, rule => rule.replaceAll('-', '---')) },
};

const TAGS: Record<string, string> = { '**': '<strong>', '*': '<em>', '~~': '<del>' };
/** Writes the marks of a line as signs or, if these would be read otherwise, as tags. */
function writeLine(words: readonly Word[], asTags = false): string {
  const hasTick = words.some(({ text, marks }) => text.includes('`') && marks.includes('`'));
  const line = inMarks(words, mark => {
    if (mark === '`' && hasTick) return { start: '`` ', end: ' ``' };
    if (mark.startsWith('link ')) return { start: '[', end: `](${mark.slice(5)})` };
    const sign = (asTags && TAGS[mark]) || mark;
    return { start: sign, end: sign.replace('<', '</') };
  });
  // An empty line would end the paragraph.
  return line.replace(/\n(?=\n)/g, '<br>');
}

/** Signs that are likely to be marks, all that can be some, and those at the bounds of a line. */
const [LIKELY, ANY] = [/[\\`*~&]|^_|_$/g, /[\\`*_[\]<>~&!]/g];
const BOUNDS = /^\s*(?=[#+=>|-]|\*\s)|^\s*\d+(?=[.)])|(?<!#)(?=#+\s*$)/gm;
/** Most lines have no such signs, and no marks between a sign and a letter, so they need no test. */
const MAY_BE_MARK = /[\\*_`~<>[\]|]|&[#\w]|^\s*(?:[#+=-]|\d+[.)])|#\s*$/m;
const MAY_BE_NONE = /\*{3}|!\[|[^\s\p{L}\p{N}*~][*~]+[\p{L}\p{N}]|[\p{L}\p{N}][*~]+[^\s\p{L}\p{N}*~]/u;

function withEscapes(words: readonly Word[], marks: RegExp): Word[] {
  return words.map((word, at) => {
    const [before, next, later] = [-1, 1, 2].map(step => words[at + step]?.text.trim() ?? '');
    const isHarmless = (word.text === '*' && !before && !next) || (word.text === '&' && later !== ';');
    const isTyped = !word.isMarkdown && !word.marks.includes('`') && !(isHarmless && marks === LIKELY);
    // Behind a plain address, an escape would belong to it.
    const isAddress = marks === ANY && /^https?:/.test(word.text) && !/`|link/.test(word.marks.join());
    if (isAddress) return { ...word, text: `[${word.text}](${word.text})` };
    return isTyped ? { ...word, text: word.text.replace(marks, '\\$&') } : word;
  });
}

/** Each line is read again while it is written, so that it has few more escapes than it needs. `before` is the mark of its block. */
function lineMarkdown(line: Block, before = ''): string {
  const words = line.words.filter(({ text }) => text);
  const isCell = line.type === 'tableCell';
  const inBlock = (written: string) => {
    const inLine = line.type === 'paragraph' ? written : written.replaceAll('\n', '<br>');
    return isCell ? inLine.replaceAll('|', '\\|') : inLine;
  };
  const isRight = (written: string) => {
    const text = before + written.replaceAll('\n', `\n${' '.repeat(before.length)}`);
    return readPage(withThings(blocksHtml(isCell ? `| ${text} |\n| --- |` : text, lineHtml), line)).signs.includes(line.signs);
  };
  const escaped = (marks: RegExp, asTags = false) =>
    inBlock(writeLine(withEscapes(words, marks), asTags).replace(BOUNDS, '$&\\'));
  const plain = inBlock(writeLine(words));
  const isSure = !MAY_BE_MARK.test(words.map(({ text }) => text).join('')) && !MAY_BE_NONE.test(plain);
  if (isSure || isRight(plain)) return plain;
  return [escaped(LIKELY), escaped(ANY)].find(isRight) ?? escaped(ANY, true);
}

const raw = (value: string) => ({ type: 'html' as const, value });
const paragraph = (text: string) => ({ type: 'paragraph' as const, children: [raw(text)] });

function itemNode(item: Block): ListItem {
  const [first, ...more] = item.blocks as [Block, ...Block[]];
  const line = first.type === 'paragraph' ? paragraph(boxOf(tickOf(item)) + lineMarkdown(first, '- ')) : flowNode(first);
  return { type: 'listItem', spread: false, children: [line, ...more.map(flowNode)] };
}

function flowNode(block: Block): BlockContent {
  const { type, number, words, blocks } = block;
  if (type === 'heading') return { type, depth: number as 1, children: [raw(lineMarkdown(block, `${'#'.repeat(number)} `))] };
  if (type === 'code') return { type, value: words.map(({ text }) => text).join('') };
  if (type === 'thematicBreak') return { type };
  if (type === 'blockquote') return { type, children: blocks.map(flowNode) };
  if (type === 'list') return { type, ordered: number > 0, start: number, spread: false, children: blocks.map(itemNode) };
  if (type === 'summary') return raw(`<summary>${lineMarkdown(block, '<summary>')}</summary>`);
  if (type === 'details' || type === 'tabs' || type === 'tab') {
    const title = words.map(({ text }) => ` title="${text.replace(/&(?=#?\w+;)/g, '&amp;').replaceAll('"', '&quot;')}"`).join('');
    return raw(`<${type}${title}>\n${markdownOf(blocks)}\n</${type}>`);
  }
  if (type !== 'table') return paragraph(lineMarkdown(block));
  const cellNode = (cell: Block) => ({ type: 'tableCell' as const, children: [raw(lineMarkdown(cell))] });
  return { type, children: blocks.map(row => ({ type: 'tableRow', children: row.blocks.map(cellNode) })) };
}

export const markdownOf = (blocks: readonly Block[]): string =>
  toMarkdown({ type: 'root', children: blocks.map(flowNode) }, options).trimEnd();

export const htmlToMarkdown = (html: string): string => markdownOf(readPage(html).blocks);
