// Wiki pages, descriptions and comments as agents read them.
import type { BlockContent, ListItem } from 'mdast';
import { gfmTableToMarkdown } from 'mdast-util-gfm-table';
import { toMarkdown, type Options } from 'mdast-util-to-markdown';
import { boxOf, readPage, tickOf, type Block } from './read-page.js';
import { thingsOf, withThings } from './things.js';
import { inMarks, signsOf, type Word } from './words.js';
import { writtenHtml } from './written-html.js';

const tables = gfmTableToMarkdown({ tablePipeAlign: false });
const options: Options = {
  bullet: '-',
  rule: '-',
  fences: true,
  listItemIndent: 'one',
  extensions: [tables],
  handlers: { table: (...given) => tables.handlers!.table!(...given).replace(/\n.*/, rule => rule.replaceAll('-', '---')) },
};

const SIGNS = new Map([
  ['strong', '**'],
  ['emphasis', '*'],
  ['delete', '~~'],
]);
/** Writes the marks of a line as signs or, if these would be read otherwise, as tags. */
function writeLine(words: readonly Word[], asTags: boolean): string {
  const fence = words.some(({ text, marks }) => text.includes('`') && marks.includes('inlineCode')) ? ['`` ', ' ``'] : ['`', '`'];
  const line = inMarks(words, mark => {
    if (mark === 'inlineCode') return fence;
    if (mark.startsWith('link ')) return ['[', `](${mark.slice(5)})`];
    const sign = SIGNS.get(mark);
    if (sign && !asTags) return [sign, sign];
    const tag = mark.replace('emphasis', 'em').replace('delete', 'del').replace(/^\w+$/, '<$&>');
    return [tag, tag.replace('<', '</')];
  });
  // An empty line would end the paragraph.
  return line.replace(/\n(?=\n)/g, '<br>');
}

const MAY_BE_MARK = /[\\*_`~<>[\]|]|&[#\w]|^\s*(?:[#+=-]|\d+[.)])/m;
/** Between a sign and a letter, "**" may neither begin nor end bold words. */
const MAY_BE_NONE = /\*{3}|[^\s\p{L}\p{N}*~][*~]+\p{L}|\p{L}[*~]+[^\s\p{L}\p{N}*~]/u;
const MOST_ESCAPES = 40;
function withEscapes(word: Word): Word {
  const isTyped = !word.isMarkdown && !word.marks.includes('inlineCode');
  return isTyped ? { ...word, text: word.text.replace(/[\\`*_[\]<~&|]/g, '\\$&') } : word;
}

const linesIn = (block: Block): Block[] => (block.blocks.length > 0 ? block.blocks.flatMap(linesIn) : [block]);

/** A line with as few escapes as it needs to be read as it is. `before` is the mark of its block. */
function lineMarkdown(line: Block, before = ''): string {
  const words = line.words.filter(({ text }) => text);
  const isCell = line.type === 'tableCell';
  const inBlock = (written: string) => {
    const inLine = isCell ? written.replace(/(?<!\\)\|/g, '\\|') : written;
    return isCell || line.type === 'heading' ? inLine.replaceAll('\n', '<br>') : inLine;
  };
  const plain = writeLine(words, false);
  if (!MAY_BE_MARK.test(words.map(({ text }) => text).join('')) && !MAY_BE_NONE.test(plain)) return inBlock(plain);

  const [signs, things] = [signsOf(words), thingsOf(line)];
  const isRight = (written: string) => {
    const text = before + inBlock(written).replaceAll('\n', `\n${' '.repeat(before.length)}`);
    const page = readPage(withThings(writtenHtml(isCell ? `| ${text} |\n| --- |` : text), things));
    const [read, ...others] = linesIn(page);
    const item = page.blocks[0]?.blocks[0];
    return others.length === 0 && (item ? boxOf(tickOf(item)) : '') + signsOf(read!.words) === signs;
  };
  if (isRight(plain)) return inBlock(plain);
  const [asSigns, asTags] = [false, true].map(inTags =>
    writeLine(words.map(withEscapes), inTags).replace(/^\s*(?=[#+=>-])|^\s*\d+(?=[.)])/gm, '$&\\'),
  ) as [string, string];
  let written = isRight(asSigns) ? asSigns : asTags;
  const escapes = [...written.matchAll(/\\(?=[!-/:-@[-`{-~])/g)].map(({ index }) => index);
  for (const at of escapes.slice(0, MOST_ESCAPES).toReversed()) {
    const fewer = written.slice(0, at) + written.slice(at + 1);
    if (isRight(fewer)) written = fewer;
  }
  return inBlock(written);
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
  if (type === 'heading') return { type, depth: number as 1, children: [raw(lineMarkdown(block, '# '))] };
  if (type === 'code') return { type, value: words.map(({ text }) => text).join('') };
  if (type === 'thematicBreak') return { type };
  if (type === 'blockquote') return { type, children: blocks.map(flowNode) };
  if (type === 'list') return { type, ordered: number > 0, start: number, spread: false, children: blocks.map(itemNode) };
  if (type !== 'table') return paragraph(lineMarkdown(block));
  const cellNode = (cell: Block) => ({ type: 'tableCell' as const, children: [raw(lineMarkdown(cell))] });
  return { type, children: blocks.map(row => ({ type: 'tableRow', children: row.blocks.map(cellNode) })) };
}

export const markdownOf = (blocks: readonly Block[]): string =>
  toMarkdown({ type: 'root', children: blocks.map(flowNode) }, options).trimEnd();

export const htmlToMarkdown = (html: string): string => markdownOf(readPage(html).blocks);
