// Descriptions and comments are stored as HTML, or as they were typed: the server accepts both.
import { escapeHtml } from './escape-html.js';

/**
 * Code in Markdown, whose tags are not markup. A block has to begin a line, or three backticks in HTML would hide its end tags. A
 * block without an end reaches to the end of the text. Quoted lines count as code, since review notes quote it.
 */
const CODE = /(?<=^|\n)[ \t]*(?:(`{3,})[^]*?(?:\1|$)|>.*)|`[^`\n]+`/g;
const END_TAG = /<\/(p|div|ul|ol|li|strong|b|em|i|a|span|h[1-6]|pre|code|table|blockquote)\s*>/i;
const EMPTY_TAG = /<(br|img)(\s[^>]*)?\/?>/i;

/** Whether a text is HTML, which has end tags. In "the <div> is missing", the tag is part of the text and must not vanish. */
export function isHtml(text: string): boolean {
  if (/^\s*<(pre|p|div|[ou]l|h\d|table|blockquote)\b[^]*<\/\w+>\s*$/i.test(text)) return true;
  const written = text.replace(CODE, '');
  const tags = written.slice(0, written.lastIndexOf('>') + 1); // a long run of "<img " after it would take seconds
  return END_TAG.test(tags) || EMPTY_TAG.test(tags);
}

/** HTML shows no tabs, no blanks at the beginning of a line, and only one of several elsewhere. */
export const withLastingBlanks = (text: string): string =>
  text.replaceAll('\t', '    ').replace(/^ +| {2,}/gm, blanks => '\u00a0'.repeat(blanks.length));

/** Whether a text has so many lines, such as a log, that it becomes one block: paragraphs would cost an editor time at each key. */
const isLong = (text: string): boolean => text.split('\n', 501).length > 500;

/** Each line becomes a paragraph. A long text becomes one block. */
export function linesToHtml(text: string): string {
  if (isLong(text)) return `<pre>${escapeHtml(text)}</pre>`;
  const paragraphOf = (line: string) => `<p>${escapeHtml(line).replaceAll('\u00a0', '&nbsp;') || '<br>'}</p>`;
  return withLastingBlanks(text).split(/\r?\n/).map(paragraphOf).join('');
}

/** In HTML, without the quote, the bracket or the sign that ends its sentence. Chinese has no blank after these. */
const WEB_ADDRESS =
  /\bhttps?:\/\/[\p{L}\d](?:\([^\s<&()'`]*\)|[^\s<&)'`“”‘’«»、。，；：！？（）》」】…]|&amp;|'(?=\w))*(?<![.,:;!?*\](])/giu;

/** Converts typed text to HTML that looks the same. */
export const typedToHtml = (text: string): string => (text.trim() ? linesToHtml(text.trim()) : '');

/** The same with links, for what the app writes. In people's texts, a corrected address would still lead to the old one. */
export const typedToLinkedHtml = (text: string): string => typedToHtml(text).replace(WEB_ADDRESS, '<a href="$&">$&</a>');

const ENTITIES = { '&nbsp;': ' ', '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"', '&#39;': "'", '&#039;': "'" };
const withoutEntities = (text: string) =>
  Object.entries(ENTITIES).reduce((all, [entity, sign]) => all.replaceAll(entity, sign), text);

/** Any tag. The first group matches if it can stand within a word, as in "src/<b>index</b>.ts". */
const TAG = /<(?:\/?(a|b|code|del|em|font|i|ins|kbd|mark|s|small|span|strike|strong|su[bp]|u)\b)?[^>]*>/gi;
const CODE_OR_ENTITY = new RegExp(`${CODE.source}|&[#\\w]+;`, 'g');

/** The words of a description or a comment. If it is not HTML, it was written as Markdown, and only an editor has added entities. */
export function writtenText(stored: string): string {
  const end = isHtml(stored) ? stored.lastIndexOf('>') + 1 : 0; // a long run of "<" after it would take very long to search
  if (end > 0) {
    const words = stored.slice(0, end).replace(TAG, (_, inWord?: string) => (inWord ? '' : ' '));
    return withoutEntities(words + stored.slice(end)).trim();
  }
  return stored.replace(CODE_OR_ENTITY, part => (part.startsWith('&') ? withoutEntities(part) : part)).trim();
}
