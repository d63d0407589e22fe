// Converts Markdown as descriptions and comments show it: with tables, lists in lists, quotes and all else that agents like to write.
import { micromark } from 'micromark';
import { gfm, gfmHtml } from 'micromark-extension-gfm';
import { linesToHtml } from '../../contract/html-text.js';
import { isCode, markdownLines } from './markdown-lines.js';

/** Twice the length of a line can take four times as long to parse. Only a confused agent writes longer lines. */
const MAX_LINE_CHARS = 20_000;

/** Each line stays a line, as agents mean it. Markdown would join those of a paragraph. */
const withBreaks = (markdown: string) =>
  markdownLines(markdown)
    .map(line => (isCode(line) ? line.source : `${line.source}  `))
    .join('\n');

export function gfmToHtml(markdown: string): string {
  if (markdown.split('\n').some(line => line.length > MAX_LINE_CHARS)) return linesToHtml(markdown);
  const html = micromark(withBreaks(markdown), { extensions: [gfm()], htmlExtensions: [gfmHtml()] });
  // Descriptions show no tick boxes.
  return html.replaceAll('<br />\n', '<br>').replace(/<input [^>]*>/g, box => (box.includes('checked') ? '[x]' : '[ ]'));
}
