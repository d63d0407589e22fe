// The HTML of what agents write in Markdown: with tables, lists in lists, quotes and all else that they like to write.
import { micromark } from 'micromark';
import { gfm, gfmHtml } from 'micromark-extension-gfm';
import { linesToHtml } from '../../../contract/html-text.js';
import { isCode, isItem, isRow, isRule, markdownLines, type WrittenLine } from './markdown-lines.js';
import { linkTo } from './markdown-to-html.js';

/** With twice as many marks, a line takes four times as long to parse. Only a confused agent writes more than these. */
const MOST_MARKS = 10_000;
const MARK = /[*_~`[\]<>]|(?:[-+]|\d[.)])\s/g;
const DEEPEST = /^(?:[^\S\n]*(?:[->*+]|\d+[.)])){100}|^[^\S\n]{400}/m;
const isEndless = (markdown: string) =>
  DEEPEST.test(markdown) || markdown.split('\n').some(line => (line.match(MARK)?.length ?? 0) > MOST_MARKS);

const FENCE_OR_BULLET = /^([^\S\n]*)(?:(`{3,}|~{3,})([^`\n]*\n(?:[^]*?\n)?[^\S\n]*)\2(?=\s*$)|\+(?=\s))/gm;
const CHINESE = String.raw`[\p{Script=Han}\p{Script=Hira}\p{Script=Kana}]`;
const BOLD_BESIDE_SIGN = new RegExp(String.raw`\*\*([^*\n]+\p{P})\*\*(?=${CHINESE})|(?<=${CHINESE})\*\*(\p{P}[^*\n]+)\*\*`, 'gu');
/** Other manners of writing that Markdown's parser, or that for lines, reads otherwise than agents mean them. */
const inPlainForm = (markdown: string): string =>
  markdown
    .replace(/^\s*```(?:markdown|md)\n([^]*)\n```\s*$/, '$1')
    .replace(FENCE_OR_BULLET, (all, indent: string, fence?: string, code?: string) => {
      if (fence === undefined) return `${indent}-`;
      return fence.startsWith('~') ? indent + '`'.repeat(fence.length) + code + '`'.repeat(fence.length) : all;
    })
    .replace(BOLD_BESIDE_SIGN, '<strong>$1$2</strong>');

const isInTable = (line: WrittenLine | undefined) => line !== undefined && (isRow(line) || isRule(line));
/** In code, agents write "|" as it is. */
const withCellsApart = (row: string) => row.replace(/`[^`]*`/g, code => code.replace(/(?<!\\)\|/g, '\\|'));
const cellsIn = (row: string) => (withCellsApart(row).match(/(?<!\\)\|/g)?.length ?? 0) - 1;

/** In how many items the text of a line stands. */
const textDepth = (line: WrittenLine) => line.depth + Number(isItem(line));
const isText = ({ mark }: WrittenLine) => !mark || (isItem({ mark }) && !mark.includes('#'));

/** What stands between two lines. Markdown would join many that agents mean to be apart. */
function between(above: WrittenLine, line: WrittenLine, blanks: string): string {
  const isInPlace = textDepth(above) === line.depth;
  if (above.isQuote === line.isQuote && isInPlace && !blanks && isText(above) && !line.mark) return '  \n';
  if (above.isQuote && line.isQuote && !blanks.startsWith('\n')) return `\n${blanks.replace(/^[\t ]+/gm, '')}`;
  if (isInTable(above) && isInTable(line) && !blanks) return '\n';
  const isNextItem = isItem(line) && textDepth(above) > 0 && !(isInPlace && /^(?!1\.)\d/.test(line.mark));
  return isNextItem ? '\n' : '\n\n';
}

/** Gives blocks the blank lines and indents that Markdown needs. Each line of a paragraph stays one. */
function withBlocksApart(markdown: string): string {
  const lines = markdownLines(markdown);
  /** Those of what stands in each item around a line. */
  const indents = [''];
  let all = '';
  for (const [at, line] of lines.entries()) {
    const above = lines[at - 1];
    const [blanks] = /^(?:[>\t ]*\n)*/.exec(line.source)!;
    const [old] = /^[^\S\n]*/.exec(line.source.slice(blanks.length))!;
    let written = line.source.slice(blanks.length + old.length);
    const indent = indents[line.depth] ?? indents.at(-1)!;
    if (isItem(line)) {
      indents.splice(line.depth + 1, Infinity, indent + ' '.repeat(written.search(/\s/) + 1));
      written = written.replace(/(?<=^\S+ )\s+/, '');
    } else if (isCode(line)) written = written.replace(new RegExp(`\n[^\\S\\n]{0,${old.length}}`, 'g'), `\n${indent}`);
    else if (isInTable(line)) {
      written = withCellsApart(written);
      const isFirst = !isInTable(above) || blanks !== '';
      if (isFirst || isRule(line)) {
        // Cells beyond those of the head would be dropped.
        const end = lines.findIndex((row, nth) => nth > at && (!isInTable(row) || row.source.startsWith('\n')));
        const most = Math.max(...lines.slice(at, end < 0 ? undefined : end).map(row => cellsIn(row.source)));
        written += (isRule(line) ? ' --- |' : ' |').repeat(Math.max(0, most - cellsIn(written)));
        if (!isRule(line) && !(lines[at + 1] && isRule(lines[at + 1]!))) written += `\n${indent}|${' --- |'.repeat(most)}`;
      }
    }
    const separator = above ? between(above, line, blanks) : '';
    if (separator === '  \n') all = all.replace(/(?<!\\)\\$/, '');
    all += separator + indent + written;
  }
  return all;
}

/** Agents write a few tags, such as "<br>" in a table. All others are a part of the text. */
const TAG = /^<(?:br ?\/?|\/?(?:b|i|u|s|em|strong|del|sub|sup|kbd|mark))>$/;
const UNSAFE_ADDRESS = /(?<= (?:href|src)=")(?:javascript|vbscript|data):[^"]*/gi;
/** The parser knows no letters beyond English ones, so it finds an address within "jörg@example.com". */
const HALF_ADDRESS = /(?<=\p{L})<a href="mailto:[^"]*">([^<]*)<\/a>/gu;
const options: Parameters<typeof micromark>[1] & object = {
  allowDangerousProtocol: true,
  // These would swallow a part of the text.
  extensions: [
    gfm(),
    { disable: { null: ['htmlFlow', 'definition', 'codeIndented', 'setextUnderline', 'gfmFootnoteDefinition'] } },
  ],
  htmlExtensions: [
    gfmHtml(),
    {
      exit: {
        htmlTextData(token) {
          const tag = this.sliceSerialize(token);
          this.raw(TAG.test(tag) ? tag : this.encode(tag));
        },
      },
    },
  ],
};

/** Descriptions show no tick boxes, so these are written as text. */
export const withTypedBoxes = (html: string): string =>
  html.replace(/<input type="checkbox"[^>]*>/g, box => (/ checked/.test(box) ? '[x]' : '[ ]'));

export function writtenHtml(markdown: string): string {
  if (isEndless(markdown)) return linesToHtml(markdown);
  return micromark(withBlocksApart(inPlainForm(markdown)), options)
    .replaceAll('<br />\n', '<br>')
    .replace(UNSAFE_ADDRESS, '')
    .replace(HALF_ADDRESS, '$1')
    .replace(/<a href="(#qv-[^"]*)">/g, (_, address: string) => linkTo(address))
    .replace(/<pre>[^]*?<\/pre>|(?<=>)\n|\n(?=<|$)/g, part => part.trim() && part);
}
