// What agents write, as it is stored: descriptions and comments, which people see as Markdown or HTML, and pages of the wiki.
import { isHtml, writtenText } from '../../../contract/html-text.js';
import { markdownToHtml, withNames } from './new-wiki-text.js';
import { markdownOf } from './page-markdown.js';
import { readPage } from './read-page.js';
import { rewritePage } from './rewrite-page.js';
import { withThings } from './things.js';
import { isMarkdown, lineHtml, writtenHtml } from './written-html.js';

/** HTML that means more than Markdown can say, such as a colour. */
const MORE_THAN_MARKDOWN = /<(?:font|center|section|figure|iframe|video|dl)\b|<[^>]*\s(?:style|class)=/i;
const firstTagOf = (text: string) => /^\s*<(\w+)/.exec(text)?.[1];
/** Markdown can contain tags, too, such as "<br>" in a table, or one with which the text began that the agent has read. */
export function isWrittenAsHtml(text: string, old = ''): boolean {
  const tag = firstTagOf(text);
  if (!tag || !isHtml(text) || tag === firstTagOf(old)) return false;
  if (/^(?:p|div|h\d|hr|[ou]l|table|blockquote|pre|img|a|span|figure)$/.test(tag)) return true;
  return /<\/(?:p|div|h\d|[ou]l|table|blockquote|pre|a)>/.test(text) && !isMarkdown(text);
}

/** Where people see no collapsed sections or tabs, the title of one is a line. */
const withoutFolds = (html: string) =>
  html
    .replace(/<\/?details[^>]*>/g, '')
    .replace(/<(\/?)summary[^>]*>/g, '<$1p>')
    .replace(/<div class="wkd-tabs?"(?: data-title="([^"]*)")?>/g, '<div>$1');

/** Below a bullet or a quote, Markdown would take the next line for a part of it. "[Owner]: Ann" would not be shown at all. */
const UNCLEAR =
  /^ *(`{3,}|~{3,})[^]*?(?:^ *\1|(?![^]))|`[^`\n]*`|(^(?:>|[-*+]\s).*\n)(?=[^\s>*+\d|#-])|(?=\[(?!\^)[^[\]\n]+\]:(?!\s*<?http))(?<=^[ >*+-]*)/gm;
/** An agent's new text as the app shows it, which would take Markdown with a tag for HTML. */
export function newText(text: string): string {
  const hasTags = isHtml(text) || /<\/(?:u|sub|sup|kbd|mark|details|tabs)>/.test(text);
  if (!hasTags) return withNames(text).replace(UNCLEAR, (all, _, above?: string) => (above ? `${above}\n` : all || '\\'));
  const isTyped = !isHtml(text) || (!isWrittenAsHtml(text) && isMarkdown(text));
  return withThings(withoutFolds(isTyped ? writtenHtml(text) : text), readPage(''));
}

/** An agent's new description or comment, as HTML if the old one is. */
export function rewriteText(stored: string, text: string): string {
  if (!isHtml(stored)) return newText(text);
  const isWritten = isWrittenAsHtml(text, writtenText(stored));
  const html = isWritten ? text : writtenHtml(text);
  const shown = /<details|\bwkd-tab/.test(stored) ? html : withoutFolds(html);
  return isWritten && MORE_THAN_MARKDOWN.test(text) ? withThings(shown, readPage(stored)) : rewritePage(stored, shown);
}

/** An agent's new text for a page of the wiki, in which new lists, tables and quotes look as in its other texts. */
export const rewriteWikiText = (stored: string, text: string): string =>
  rewritePage(stored, writtenHtml(text), block => markdownToHtml(markdownOf([block]), lineHtml));
