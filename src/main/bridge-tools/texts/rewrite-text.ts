// Descriptions and comments, which agents write as Markdown or as HTML.
import { isHtml } from '../../../contract/html-text.js';
import { gfmToHtml } from './gfm-to-html.js';
import { htmlToMarkdown } from './html-to-markdown.js';
import { markdownLines } from './markdown-lines.js';
import { rewriteHtml } from './rewrite-html.js';

const PICTURE = /<img\b(?:"[^"]*"|'[^']*'|[^"'<>])*>/gi;
/** HTML that means more than Markdown can say, such as a colour. */
const MORE_THAN_MARKDOWN =
  /<(?!\/?(?:a|b|br|code|del|div|em|h[1-6]|hr|i|li|ol|p|pre|s|strong|table|tbody|td|th|thead|tr|ul)\b)|<[^>]*\s(?:style|class)=/i;
/** Signs that would be marks in Markdown. */
const MARKS = /[*_`~[\]\\|]|&[lg]t;|^\s*(?:[#+>-]|\d+[.)])/m;
const meansMarkdown = (html: string) => !MORE_THAN_MARKDOWN.test(html) && !MARKS.test(html.replace(/<[^>]*>/g, '\n'));
/** Markdown can contain tags, too, such as "<br>" in a table. */
const isWrittenAsHtml = (text: string) => isHtml(text) && text.trimStart().startsWith('<');

/** An agent's new text as the app shows it, which would take Markdown with a tag for HTML. */
export function newText(text: string): string {
  const isMarkdown = !isWrittenAsHtml(text) && markdownLines(text).some(({ mark }) => mark);
  return isHtml(text) && isMarkdown ? gfmToHtml(text) : text;
}

/** An agent's new description or comment, as HTML if the old one is. Agents do not see pictures, so missing ones are added at its end. */
export function rewriteText(stored: string | null | undefined, text: string): string {
  if (!stored || !isHtml(stored)) return newText(text);
  if (!isWrittenAsHtml(text)) return rewriteHtml(stored, text, gfmToHtml);
  if (meansMarkdown(text)) return rewriteHtml(stored, htmlToMarkdown(text), gfmToHtml);
  const missing = stored.match(PICTURE)?.filter(picture => !text.includes(picture)) ?? [];
  return missing.length > 0 ? `${text}<p>${missing.join('<br>')}</p>` : text;
}
