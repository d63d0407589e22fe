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

/** Whether a text has so many lines, such as a log, that as paragraphs an editor would need minutes to delete them. */
export const isLong = (text: string): boolean => text.split('\n', 501).length > 500;

/** Each line becomes a paragraph. A long text becomes one block. */
export function linesToHtml(text: string): string {
  if (isLong(text)) return `<pre>${escapeHtml(text)}</pre>`;
  const paragraphOf = (line: string) => `<p>${escapeHtml(line).replaceAll('\u00a0', '&nbsp;') || '<br>'}</p>`;
  return withLastingBlanks(text).split(/\r?\n/).map(paragraphOf).join('');
}

/** In HTML, without the sign that ends its sentence. It may contain brackets in pairs. */
const WEB_ADDRESS = /\bhttps?:\/\/\w(?:[^\s<&()'`]|&amp;|\([^\s<&()'`]*\))*(?<![.,:;!?*\]])/g;

/** Converts typed text to HTML that looks the same, with links where it has web addresses. */
export const typedToHtml = (text: string): string =>
  text.trim() ? linesToHtml(text.trim()).replace(WEB_ADDRESS, '<a href="$&">$&</a>') : '';

const withoutEntities = (text: string): string =>
  text
    .replaceAll('&nbsp;', ' ')
    .replaceAll('&amp;', '&')
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&quot;', '"')
    .replace(/&#0?39;/g, "'");

const ENDS_LINE = /^(?:br|\/(?:p|li|div|h\d|tr|pre))$/;

/** Converts HTML to text for agents: with the same lines, the numbers of steps, " | " between cells, and links as in Markdown. */
export function textOfHtml(html: string): string {
  // No tag can end after the last ">". There, a long run of "<" would take very long to search.
  const end = html.lastIndexOf('>') + 1;
  let address = '';
  /** The number of the next item in each open list, or 0 in a list without numbers. */
  const next: number[] = [];

  const textOfTag = (tag: string, written: string) => {
    const name = written.toLowerCase();
    if (name === 'a') {
      address = /\shref="(https?:[^"]*)"/i.exec(tag)?.[1] ?? '';
      return address && '[';
    }
    if (name === '/a') return address && `](${address})`;
    if (name === 'ol' || name === 'ul') {
      next.push(name === 'ol' ? Number(/\sstart="(\d+)"/i.exec(tag)?.[1] ?? 1) : 0);
      return '\n'; // a list in an item may follow the item's text directly
    }
    if (name === '/ol' || name === '/ul') next.pop();
    if (name === 'li') return next.at(-1) ? `${next[next.length - 1]!++}. ` : '';
    return ENDS_LINE.test(name) ? '\n' : '';
  };
  const text = html
    .slice(0, end)
    .replace(/(?:<\/p>\s*)?<\/t[dh]>\s*(?=<t[dh]\b)/gi, ' | ')
    .replace(/(?<=<li[^<>]*>)\s+/gi, '') // otherwise a paragraph in an item would begin below its number
    .replace(/<(\/?\w*)[^>]*>/g, textOfTag);
  return withoutEntities(text + html.slice(end))
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

const CODE_OR_ENTITY = new RegExp(`${CODE.source}|&[#\\w]+;`, 'g');

/**
 * A description or a comment as agents read it. Text that is not HTML was written as Markdown and stays as it is, except for its
 * entities, which an editor has added.
 */
export function writtenText(stored: string): string {
  if (isHtml(stored)) return textOfHtml(stored);
  return stored.replace(CODE_OR_ENTITY, part => (part.startsWith('&') ? withoutEntities(part) : part)).trim();
}
