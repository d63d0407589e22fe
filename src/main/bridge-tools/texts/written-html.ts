// The HTML of what agents write in Markdown: with tables, lists in lists, quotes and all else that they like to write.
import { micromark } from 'micromark';
import { gfm, gfmHtml } from 'micromark-extension-gfm';
import type { HtmlExtension } from 'micromark-util-types';
import { linesToHtml } from '../../../contract/html-text.js';
import { linkTo } from './markdown-to-html.js';

/** With twice as many marks, a line takes four times as long to parse. Only a confused agent writes more than these. */
const MOST_MARKS = 10_000;
const MARKS = /[*_~`[\]<>]|(?:[-+]|\d[.)])\s/g;
const isEndless = (line: string) =>
  (line.match(MARKS)?.length ?? 0) > MOST_MARKS || /^(?:(?:\s*(?:[->*+]|\d+[.)])){100}|\s{400})/.test(line);

/** Markdown knows no bold words between a sign and a letter, as in "**Note:**next", but agents do, above all in Chinese. */
const withBold = (line: string) =>
  line.replace(/`[^`]*`|\*\*([^*]+)\*\*/g, (all, words: string | undefined, at: number) => {
    const isNone = /\p{L}\*\*\p{P}|\p{P}\*\*\p{L}/u.test(line.slice(Math.max(at - 1, 0), at + all.length + 1));
    return words && isNone ? `<strong>${words}</strong>` : all;
  });

/** What a line begins with: a quote, a heading or divider, an item, code, or a row of a table. "```npm test```" is a text. */
const BEGINNING =
  /^\s*(?:(>)|(#{1,6}(?=\s|$)|([-*_])(?:\s*\3){2,}\s*$)|([-*+]|\d{1,9}[.)])(?:\s+|$)|(`{3,}|~{3,})[^`~]*$|(\|)(?=.*\|\s*$))/;
export const isMarkdown = (text: string) => text.split('\n').some(line => BEGINNING.test(line));
const indentOf = (line: string) => line.search(/\S|$/);
const without = (line: string, indent: number) => line.slice(Math.min(indent, indentOf(line)));

const RULE = /^[|\s:-]+$/;
const cellsIn = (row: string) => (row.match(/(?<!\\)\|/g)?.length ?? 0) - 1;
/** Gives a table the rule below its first row, and as many cells as its longest row has, as others would be dropped. */
function asTable(lines: readonly string[]): string[] {
  // In code, agents write "|" as it is.
  const rows = lines.map(line =>
    line
      .trim()
      .replace(/(?<!\|)$/, ' |')
      .replace(/`[^`]*`/g, code => code.replace(/(?<!\\)\|/g, '\\|')),
  );
  if (!RULE.test(rows[1] ?? '')) rows.splice(1, 0, '|');
  const most = Math.max(...rows.map(cellsIn));
  return rows.map((row, at) => (at < 2 ? row + (at ? ' --- |' : ' |').repeat(most - cellsIn(row)) : row));
}

/** Gives blocks the blank lines and indents that Markdown needs. Each line of a paragraph stays one. */
function withBlocksApart(lines: readonly string[]): string[] {
  const all: string[] = [];
  /** The mark of the item above, or "text". */
  let above = '';
  for (let at = 0; at < lines.length;) {
    const from = at++;
    const line = lines[from]!;
    const [begin = '', quote, , , item, fence, row] = BEGINNING.exec(line) ?? [];
    /** The line with those below that belong to it. */
    const take = (belongs: (other: string) => boolean) => {
      while (at < lines.length && belongs(lines[at]!)) at++;
      return lines.slice(from, at);
    };
    let block = [withBold(line)];
    let mark = '';
    if (fence) {
      take(other => !other.trim().startsWith(fence) || other.trim().replaceAll(fence[0]!, '') !== '');
      block = lines.slice(from, ++at).map(other => without(other, indentOf(line)));
    } else if (quote) {
      const inside = take(other => /^\s*>/.test(other)).map(other => other.replace(/^\s*> ?/, ''));
      block = withBlocksApart(inside).map(other => (other ? `> ${other}` : '>'));
    } else if (item) {
      const [, ...more] = take(other => !other.trim() || indentOf(other) > indentOf(line));
      const width = Math.min(begin.length, ...more.filter(other => other.trim()).map(indentOf));
      const inside = withBlocksApart([line.slice(begin.length), ...more.map(other => without(other, width))]);
      block = inside.map((other, nth) => (nth === 0 ? `${item} ` : other && ' '.repeat(item.length + 1)) + other);
      mark = item.replace(/\d+/, '1');
    } else if (row) block = asTable(take(other => /^\s*\|/.test(other)));
    else if (!begin && line.trim()) {
      const text = take(other => other.trim() !== '' && !BEGINNING.test(other));
      block = text.map((other, nth) => withBold(other.trim()).replace(/^(?=~~~)/, '\\') + (nth < text.length - 1 ? '  ' : ''));
      mark = 'text';
    }
    // Only the first item of a list can follow a text directly.
    const isNext = item && (above === mark || (above === 'text' && /^(?:[-*+]|1[.)]) \S/.test(block[0]!)));
    if (all.length > 0 && !isNext) all.push('');
    all.push(...block);
    above = mark;
  }
  return all;
}

/** Agents write a few tags, such as "<br>" in a table. All others are a part of the text. */
const TAG = /^<(?:br ?\/?|\/?(?:b|i|u|s|em|strong|del|sub|sup|kbd|mark))>$/;
const UNSAFE_ADDRESS = /(?<= (?:href|src)=")(?:javascript|vbscript|data):[^"]*/gi;
/** The parser knows no letters beyond English ones, so it finds an address within "jörg@example.com". */
const HALF_ADDRESS = /(?<=\p{L})<a href="mailto:[^"]*">([^<]*)<\/a>/gu;
/** These would swallow a part of the text. */
const SWALLOWING = ['htmlFlow', 'definition', 'codeIndented', 'setextUnderline', 'gfmFootnoteDefinition'];
const tags: HtmlExtension = {
  enter: {
    codeFencedFence() {
      // Below a line of an item, the parser would leave out the line breaks of code.
      this.setData('slurpAllLineEndings');
    },
  },
  exit: {
    htmlTextData(token) {
      const tag = this.sliceSerialize(token);
      this.raw(TAG.test(tag) ? tag : this.encode(tag));
    },
  },
};
const extensions = [gfm(), { disable: { null: SWALLOWING } }];
const options = { allowDangerousProtocol: true, extensions, htmlExtensions: [gfmHtml(), tags] };

/** Descriptions show no tick boxes, so these are written as text. */
export const withTypedBoxes = (html: string): string =>
  html.replace(/<input type="checkbox"[^>]*>/g, box => (/ checked/.test(box) ? '[x]' : '[ ]'));

export function writtenHtml(markdown: string): string {
  // Some agents put all of it into a block of code.
  const text = markdown.replace(/^\s*```(?:markdown|md)\n([^]*)\n```\s*$/, '$1');
  const lines = text.split(/\r\n?|[\n\u2028\u2029]/);
  if (lines.some(isEndless)) return linesToHtml(markdown);
  return micromark(withBlocksApart(lines).join('\n'), options)
    .replaceAll('<br />\n', '<br>')
    .replace(UNSAFE_ADDRESS, '')
    .replace(HALF_ADDRESS, '$1')
    .replace(/<a href="(#qv-[^"]*)">/g, (_, address: string) => linkTo(address))
    .replace(/<pre>[^]*?<\/pre>|(?<=>)\n|\n(?=<|$)/g, part => part.trim() && part);
}
