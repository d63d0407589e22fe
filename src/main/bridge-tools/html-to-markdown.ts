// Wiki pages, descriptions and comments as agents read them.
import { textOfHtml } from '../../contract/html-text.js';

/** A tag that begins or ends a line, as all do that are not listed here. */
export const LINE_TAG = /(<(?!\/?(?:a|b|code|del|em|font|i|img|mark|s|small|span|strong|sub|sup|u)\b)[^<>]*>)/i;
/** A block can follow words directly, and words can follow the end of a quote. */
const NEW_LINE = /^<(?:blockquote|div|h[1-6r]|li|p|pre|section|table|\/(?:blockquote|section|summary))\b/i;
const INLINE_CODE = /<code(?:\s[^<>]*)?>([^<>`]+)<\/code>/gi;
const BOLD_OR_ITALIC = /<(strong|b|em|i)(?:\s[^<>]*)?>(?=\S)((?:[^<*]|<(?!\/?\1\b))+)<\/\1>/gi;

const TAG = /<[a-z](?:"[^"]*"|'[^']*'|[^"'<>])*(?=>)/gi;
/** Stands for a ">" in an attribute, such as the description of a picture. There, it does not end the tag. */
const HIDDEN_END = '\x02';
export const withoutEnds = (html: string) => html.replace(TAG, tag => tag.replaceAll('>', HIDDEN_END));
export const withEnds = (text: string) => text.replaceAll(HIDDEN_END, '>');

const withInlineMarks = (line: string) =>
  line
    .replace(/\s+/g, ' ')
    .replace(INLINE_CODE, '<code>`$1`</code>')
    .replace(BOLD_OR_ITALIC, (_, tag: string, words: string) => {
      const mark = /^[sb]/i.test(tag) ? '**' : '*';
      return `<${tag}>${mark}${words}${mark}</${tag}>`;
    });

/** The text of HTML with the marks that `markdownToHtml` turns back. */
export function htmlToMarkdown(html: string): string {
  let isCode = false;
  const tidy = withoutEnds(html).replace(/(?<=<\/li>|<input\b[^<>]*>)\s+/gi, ''); // or blanks would stand between the items, and after a box
  const marked = tidy.split(LINE_TAG).map((part, at, parts) => {
    if (at % 2 === 0) return isCode ? part : part.replace(/\S.*\S/s, withInlineMarks);
    const start = !isCode && NEW_LINE.test(part) && /\S/.test(parts[at - 1]!) ? '\n' : '';
    const heading = /^<h([1-6])\b/i.exec(part);
    if (heading) return `${start}${part}${'#'.repeat(Number(heading[1]))} `;
    if (!/^<\/?pre\b/i.test(part)) return start + part;
    isCode = !part.startsWith('</');
    return isCode ? `${start}${part}\`\`\`\n` : `\n\`\`\`${part}`;
  });
  // Agents drop blanks at both ends of a line, as around an empty cell, which would count as a change.
  return withEnds(textOfHtml(marked.join(''), '- ')).replace(/^(\0*) (?=\|)| +(?=\0*$)/gm, '$1');
}
