// Converts Markdown as descriptions and comments show it: with tables, lists in lists, quotes and all else that agents like to write.
import { micromark } from 'micromark';
import { gfm, gfmHtml } from 'micromark-extension-gfm';
import { linesToHtml } from '../../../contract/html-text.js';
import { isCode, isRow, markdownLines } from './markdown-lines.js';
import { linkTo } from './markdown-to-html.js';

/** With twice as many marks, a line takes four times as long to parse. Only a confused agent writes more than these. */
const MOST_MARKS = 10_000;
const MARK = /[*_~`[\]<>]|(?:[-+]|\d[.)])\s/g;
const isEndless = (line: string) => (line.match(MARK)?.length ?? 0) > MOST_MARKS;

/** Each line stays a line, as agents mean it. Markdown would join those of a paragraph, or add one to the table above it. */
const withBreaks = (markdown: string) =>
  markdownLines(markdown)
    .map((line, at, lines) => {
      const endsTable = isRow(line) && !lines[at + 1]?.mark.startsWith('|');
      // Directly below the text of an item, the library drops the line breaks of code.
      if (isCode(line)) return `\n${line.source}`;
      // What looks like the address of a link or a footnote that stands elsewhere would vanish.
      const source = line.source.replace(/^(\s*)(?=\[[^\]]+\]:)/, '$1\\').replace(/\\$/, '');
      return `${source}  ${endsTable ? '\n' : ''}`;
    })
    .join('\n');

/** Agents also write a few tags, such as "<br>" in a table. All others are a part of the text. */
const TAG = /<(code|pre)\b[^]*?<\/\1>|&lt;(br ?\/?|\/?(?:b|i|u|s|em|strong|del|sub|sup|kbd|mark))&gt;/g;

export function gfmToHtml(markdown: string): string {
  if (markdown.split('\n').some(isEndless)) return linesToHtml(markdown);
  return (
    micromark(withBreaks(markdown), { extensions: [gfm()], htmlExtensions: [gfmHtml()] })
      .replaceAll('<br />\n', '<br>')
      .replace(/<a href="(#qv-[^"]*)">/g, (_, address: string) => linkTo(address))
      .replace(TAG, (all, _, tag?: string) => (tag ? `<${tag}>` : all))
      // Descriptions show no tick boxes.
      .replace(/<input [^>]*>/g, box => (box.includes('checked') ? '[x]' : '[ ]'))
  );
}
