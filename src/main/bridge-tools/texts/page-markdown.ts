// Wiki pages, descriptions and comments as agents read them.
import type { BlockContent, ListItem, PhrasingContent } from 'mdast';
import { gfmStrikethroughToMarkdown } from 'mdast-util-gfm-strikethrough';
import { gfmTableToMarkdown } from 'mdast-util-gfm-table';
import { toMarkdown, type Options } from 'mdast-util-to-markdown';
import { boxOf, readPage, tickOf, type Block } from './read-page.js';
import { thingsOf, withThings } from './things.js';
import { signsOf, type Word } from './words.js';
import { writtenHtml } from './written-html.js';

const tables = gfmTableToMarkdown({ tablePipeAlign: false });
const options: Options = {
  bullet: '-',
  rule: '-',
  fences: true,
  listItemIndent: 'one',
  extensions: [gfmStrikethroughToMarkdown(), tables],
  handlers: { table: (...given) => tables.handlers!.table!(...given).replace(/\n.*/, rule => rule.replaceAll('-', '---')) },
};
/** Writes a typed text without escapes. */
const plainOptions: Options = { ...options, handlers: { ...options.handlers, text: ({ value }: { value: string }) => value } };

const raw = (value: string) => ({ type: 'html' as const, value });

function nodeOf(mark: string, children: PhrasingContent[], text: string): PhrasingContent[] {
  if (mark === 'inlineCode') return [{ type: mark, value: text }];
  if (mark === 'strong' || mark === 'emphasis' || mark === 'delete') return [{ type: mark, children }];
  if (mark.startsWith('link ')) return [{ type: 'link', url: mark.slice(5), children }];
  return [raw(mark), ...children, raw(mark.replace('<', '</'))];
}

function phrasing(words: readonly Word[], depth = 0): PhrasingContent[] {
  const nodes: PhrasingContent[] = [];
  for (let at = 0; at < words.length;) {
    const { marks, isMarkdown = false } = words[at]!;
    const mark = marks[depth];
    const isNext = (word: Word) =>
      word.marks[depth] === mark && (mark !== undefined || (word.isMarkdown ?? false) === isMarkdown);
    const length = words.slice(at).findIndex(word => !isNext(word));
    const inside = words.slice(at, length < 0 ? undefined : at + length);
    const value = inside.map(({ text }) => text).join('');
    if (mark !== undefined) nodes.push(...nodeOf(mark, phrasing(inside, depth + 1), value));
    // An empty line would end the paragraph.
    else nodes.push(isMarkdown ? raw(value.replace(/\n(?=\n)/g, '<br>')) : { type: 'text', value });
    at += inside.length;
  }
  return nodes;
}

const linesIn = (block: Block): Block[] => (block.blocks.length > 0 ? block.blocks.flatMap(linesIn) : [block]);
const MAY_BE_MARK = /[\\*_`~<>[\]|]|&[#\w]|^\s*(?:[#+=-]|\d+[.)])/m;
const MOST_ESCAPES = 40;

/** A line with as few escapes as it needs to be read as it is. `before` is the mark of its block. */
function lineMarkdown(line: Block, before = ''): string {
  const { words, type } = line;
  const seen = words.filter(({ text }) => text);
  const text = seen.map(word => word.text).join('');
  const isPlain = !MAY_BE_MARK.test(text);
  if (isPlain && !text.includes('\n') && seen.every(({ marks }) => marks.length === 0)) return text;
  const isCell = type === 'tableCell';
  const children = phrasing(seen);
  const write = (options: Options) => {
    const written = toMarkdown({ type: 'paragraph', children }, options)
      .trimEnd()
      .replace(/\]\([^\s()]+\)/g, address => address.replaceAll('\\', ''));
    return isCell ? written.replace(/(?<!\\)\|/g, '\\|').replaceAll('\n', '<br>') : written;
  };
  const [signs, things] = [signsOf(seen), thingsOf(line)];
  const isRight = (written: string) => {
    const inBlock = isCell ? `| ${written} |\n| --- |` : before + written.replaceAll('\n', `\n${' '.repeat(before.length)}`);
    const page = readPage(withThings(writtenHtml(inBlock), things));
    const [read, ...others] = linesIn(page);
    const item = page.blocks[0]?.blocks[0];
    return others.length === 0 && (item ? boxOf(tickOf(item)) : '') + signsOf(read!.words) === signs;
  };
  const plain = write(plainOptions);
  if (isPlain || isRight(plain)) return plain;
  let escaped = write(options);
  const escapes = [...escaped.matchAll(/\\(?=[!-/:-@[-`{-~])/g)].map(({ index }) => index);
  for (const at of escapes.slice(0, MOST_ESCAPES).toReversed()) {
    const fewer = escaped.slice(0, at) + escaped.slice(at + 1);
    if (isRight(fewer)) escaped = fewer;
  }
  return escaped;
}

const paragraph = (text: string) => ({ type: 'paragraph' as const, children: [raw(text)] });

function itemNode(item: Block): ListItem {
  const [first, ...more] = item.blocks as [Block, ...Block[]];
  const line = first.type === 'paragraph' ? paragraph(boxOf(tickOf(item)) + lineMarkdown(first, '- ')) : flowNode(first);
  return { type: 'listItem', spread: false, children: [line, ...more.map(flowNode)] };
}

function flowNode(block: Block): BlockContent {
  const { type, number, words, blocks } = block;
  if (type === 'heading') return { type, depth: number as 1, children: [raw(lineMarkdown(block, '# '))] };
  if (type === 'code')
    return {
      type,
      value: words
        .map(({ text }) => text)
        .join('')
        .replace(/\n$/, ''),
    };
  if (type === 'thematicBreak') return { type };
  if (type === 'blockquote') return { type, children: blocks.map(flowNode) };
  if (type === 'list') return { type, ordered: number > 0, start: number, spread: false, children: blocks.map(itemNode) };
  if (type === 'table') {
    const cellNode = (cell: Block) => ({ type: 'tableCell' as const, children: [raw(lineMarkdown(cell))] });
    return { type, children: blocks.map(row => ({ type: 'tableRow', children: row.blocks.map(cellNode) })) };
  }
  return paragraph(lineMarkdown(block));
}

export const markdownOf = (blocks: readonly Block[]): string =>
  toMarkdown({ type: 'root', children: blocks.map(flowNode) }, options).trimEnd();

export const htmlToMarkdown = (html: string): string => markdownOf(readPage(html).blocks);
