// The HTML of what agents write in Markdown: with tables, lists in lists, quotes and all else that they like to write.
import { micromark } from 'micromark';
import { gfm, gfmHtml } from 'micromark-extension-gfm';
import { linesToHtml } from '../../../contract/html-text.js';
import { linkTo } from './markdown-to-html.js';

/** With twice as many marks, a line takes four times as long to parse. Only a confused agent writes more than these. */
const MOST_MARKS = 10_000;
const MARKS = /[*_~`[\]<>]|(?:[-+]|\d[.)])\s/g;
const DEEPEST = /^(?:[^\S\n]*(?:[->*+]|\d+[.)])){100}|^[^\S\n]{400}/m;
const isEndless = (markdown: string) =>
  DEEPEST.test(markdown) || markdown.split('\n').some(line => (line.match(MARKS)?.length ?? 0) > MOST_MARKS);

/** Markdown knows no bold words between a sign and a letter, as in "**Note:**next", but agents do, above all in Chinese. */
const withBold = (text: string) =>
  text.replace(/\*\*([^*\n]+)\*\*/g, (all, words: string, at: number) => {
    const isNone = /\p{L}\*\*\p{P}|\p{P}\*\*\p{L}/u.test(text.slice(Math.max(at - 1, 0), at + all.length + 1));
    return isNone ? `<strong>${words}</strong>` : all;
  });

/** What a line begins with: a quote, a heading or divider, an item, code, or a row of a table. "```npm test```" is a text. */
const BEGINNING =
  /^\s*(?:(>)|(#{1,6}(?=\s|$)|([-*_])(?:\s*\3){2,}\s*$)|([-*+]|\d{1,9}[.)])(?:\s+|$)|(`{3,}|~{3,})[^`]*$|(\|)(?=.*\|\s*$))/;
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
  /** The mark of the last item, or "text". */
  let above = '';
  for (let at = 0; at < lines.length;) {
    const line = lines[at]!;
    const [begin = '', quote, single, , item, fence, row] = BEGINNING.exec(line) ?? [];
    const kindOf = (other: string) => BEGINNING.exec(other)?.slice(1).findIndex(Boolean);
    /** Takes the lines that belong to this one. */
    const take = (belongs: (other: string, nth: number) => boolean) => {
      const from = at++;
      while (at < lines.length && belongs(lines[at]!, at)) at++;
      return lines.slice(from, at);
    };
    let block: string[];
    let kind = '';
    if (!line.trim()) {
      at++;
      above = '';
      continue;
    }
    if (fence) {
      const isEnd = (other: string) => other.trim().startsWith(fence) && !other.trim().replaceAll(fence[0]!, '');
      block = [...take(other => !isEnd(other)), ...lines.slice(at, ++at)].map(other => without(other, indentOf(line)));
    } else if (quote) {
      const inside = withBlocksApart(take(other => /^\s*>/.test(other)).map(other => other.replace(/^\s*> ?/, '')));
      block = inside.map(other => (other ? `> ${other}` : '>'));
    } else if (item) {
      const indent = indentOf(line);
      const isInside = (other: string | undefined) => other !== undefined && indentOf(other) > indent && other.trim() !== '';
      const [, ...more] = take(
        (other, nth) => isInside(other) || (!other.trim() && isInside(lines.slice(nth).find(next => next.trim()))),
      );
      const width = Math.min(begin.length, ...more.filter(isInside).map(indentOf));
      const inside = withBlocksApart([line.slice(begin.length), ...more.map(other => without(other, width))]);
      block = inside.map((other, nth) => (nth === 0 ? `${item} ` : other && ' '.repeat(item.length + 1)) + other);
      kind = item.replace(/\d+/, '1');
    } else if (row) block = asTable(take(other => /^\s*\|/.test(other)));
    else if (single) block = take(() => false);
    else {
      const text = take(other => other.trim() !== '' && kindOf(other) === undefined);
      block = text.map((other, nth) => other.trim() + (nth < text.length - 1 ? '  ' : ''));
      kind = 'text';
    }
    // Only a first item can follow a text directly.
    const isNext =
      kind !== '' && kind !== 'text' && (above === kind || (above === 'text' && /^(?:[-*+]|1[.)]) \S/.test(block[0]!)));
    if (all.length > 0 && !isNext) all.push('');
    all.push(...block);
    above = kind;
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
  // Some agents put all of it into a block of code.
  const text = markdown.replace(/^\s*```(?:markdown|md)\n([^]*)\n```\s*$/, '$1');
  const lines = withBold(text).split(/\r\n?|[\n\u2028\u2029]/);
  return micromark(withBlocksApart(lines).join('\n'), options)
    .replaceAll('<br />\n', '<br>')
    .replace(UNSAFE_ADDRESS, '')
    .replace(HALF_ADDRESS, '$1')
    .replace(/<a href="(#qv-[^"]*)">/g, (_, address: string) => linkTo(address))
    .replace(/<pre>[^]*?<\/pre>|(?<=>)\n|\n(?=<|$)/g, part => part.trim() && part);
}
