// Agents read a page or a description as Markdown, and write all of it again to correct a word. But people also see mentions, links to
// pages, lists in lists and more, for which our Markdown has no marks. So whatever still has the same text keeps its HTML.
import { escapeHtml } from '../../contract/escape-html.js';
import { isHtml, textOfHtml } from '../../contract/html-text.js';
import { inlineLine, markdownToHtml } from './markdown.js';

/** A tag that begins or ends a line, as all do that are not listed here. */
const LINE_TAG = /(<(?!\/?(?:a|b|code|del|em|font|i|img|mark|s|small|span|strong|sub|sup|u)\b)[^<>]*>)/i;
const EMPTY_TAG = /^<(?:br|hr|input|col)\b/i;
const TAG_OR_WORDS = /<[^<>]*>|[^\s<](?:[^\n<]*[^\s<])?/g;
const INLINE_CODE = /<code(?:\s[^<>]*)?>([^<>`]+)<\/code>/gi;
const BOLD_OR_ITALIC = /<(strong|b|em|i)(?:\s[^<>]*)?>(?=\S)((?:[^<*]|<(?!\/?\1\b))+)<\/\1>/gi;
/** The mark of an item, as agents read it. */
const ITEM = /^(?:-|\d+\.) /;
/** An attribute, such as the description, may contain a ">". */
const PICTURE = /<img\b(?:"[^"]*"|'[^']*'|[^"'<>])*>/gi;
/** Stands on both sides of words. HTML cannot contain it. */
const EDGE = '\0';

const hasMarks = (text: string) => markdownToHtml(text) !== `<p>${escapeHtml(text)}</p>`;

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
  const tidy = html.replace(/(?<=<\/li>|<input\b[^<>]*>)\s+/gi, ''); // or blanks would stand between the items, and after a box
  const marked = tidy.split(LINE_TAG).map((part, at, parts) => {
    if (at % 2 === 0) return isCode ? part : part.replace(/\S.*\S/s, withInlineMarks);
    const heading = /^<h([1-6])\b/i.exec(part);
    if (heading) return `${part}${'#'.repeat(Number(heading[1]))} `;
    if (!/^<\/?pre\b/i.test(part)) return part;
    isCode = !part.startsWith('</');
    // Below a step, code can follow the text directly.
    const start = /\S$/.test(parts[at - 1]!) ? '\n```\n' : '```\n';
    return isCode ? `${part}${start}` : `\n\`\`\`${part}`;
  });
  // Agents drop the blank in front of a row whose first cell is empty, which would count as a change.
  return textOfHtml(marked.join(''), '- ').replace(/^ \| /gm, '| ');
}

/** The parts of HTML that can be replaced alone. */
function blocksOf(html: string): string[] {
  const blocks = [''];
  let depth = 0;
  for (const [at, part] of html.split(LINE_TAG).entries()) {
    blocks[blocks.length - 1] += part;
    if (at % 2 === 0 || EMPTY_TAG.test(part)) continue;
    const isEnd = part.startsWith('</');
    depth += isEnd ? -1 : 1;
    if (isEnd && depth === 0) blocks.push('');
  }
  return blocks;
}

/** Finds the only words that have changed in a line, and their new form. `parts` are its old marks and words, by turns. */
function changedWords(parts: string[], line: string): [at: number, words: string] | undefined {
  const old = parts.join('');
  let from = 0;
  for (const [at, part] of parts.entries()) {
    const [start, end] = [old.slice(0, from), old.slice((from += part.length))];
    const isRest = start.length + end.length <= line.length && line.startsWith(start) && line.endsWith(end);
    const words = line.slice(start.length, line.length - end.length);
    if (at % 2 === 1 && isRest) return hasMarks(words) === hasMarks(part) ? [at, words] : undefined;
  }
  return undefined;
}

/** Changes words between the tags of HTML, and nothing else. Undefined if that is not enough for the new text. */
function reword(html: string, markdown: string): string | undefined {
  const isTag = (part: string) => part.startsWith('<');
  const words = html.match(TAG_OR_WORDS)?.filter(part => !isTag(part)) ?? [];
  const edged = html.replace(TAG_OR_WORDS, part => (isTag(part) ? part : `${EDGE}${part}${EDGE}`));
  const old = htmlToMarkdown(edged).split('\n');
  const lines = markdown.split('\n');
  if (old.length !== lines.length) return undefined;
  let nth = 0;
  for (const [at, line] of lines.entries()) {
    const parts = old[at]!.split(EDGE);
    if (line !== parts.join('')) {
      const changed = changedWords(parts, line);
      if (!changed) return undefined;
      words[nth + (changed[0] - 1) / 2] = escapeHtml(changed[1]);
    }
    nth += (parts.length - 1) / 2;
  }
  if (nth !== words.length) return undefined;
  const next = words.values();
  return html.replace(TAG_OR_WORDS, part => (isTag(part) ? part : next.next().value!));
}

/** Adds items to the lists of HTML, or removes some. The others keep their lists and boxes. Undefined if more has changed. */
function changeItems(html: string, markdown: string): string | undefined {
  const old = htmlToMarkdown(html).split('\n');
  const lines = markdown.split('\n');
  const more = lines.length - old.length;
  const from = [...old, EDGE].findIndex((line, at) => line !== lines[at]);
  const changed = more > 0 ? lines.slice(from, from + more) : old.slice(from, from - more);
  if (!changed.every(line => ITEM.test(line))) return undefined;

  const items = html.split(/(?=<li\b)/i);
  const last = old.slice(0, from).filter(line => ITEM.test(line)).length;
  const [, box = ''] = /^<li\b[^<>]*>(<input\b[^<>]*>\s*)/i.exec(items[last] ?? '') ?? [];
  const newItem = (line: string) => `<li>${box.replace(/\schecked\b/i, '')}${inlineLine(line.replace(ITEM, ''))}</li>`;
  const added = more > 0 ? changed.map(newItem).join('') : '';
  const changeAt = (place: RegExp) =>
    items.map((item, at) => {
      if (at === last) return item.replace(place, () => added);
      return at > last && at <= last - more ? item.replace(/^.*?<\/li>/is, '') : item;
    });
  // A new item belongs to the list of the item before it, or else to the list of the next one.
  return [/(?<=<\/li>)/i, /$/]
    .map(place => changeAt(place).join(''))
    .find(result => htmlToMarkdown(result) === markdown)
    ?.replace(/<([uo]l)\b[^<>]*>\s*<\/\1>/gi, '');
}

const edit = (html: string, markdown: string) => reword(html, markdown) ?? changeItems(html, markdown);

/** Converts a new text that replaces `old`. Lines that were there before keep their links, mentions and colours. */
function convert(old: string, markdown: string): string {
  const isWhole = (line: string) => line.match(/<\w/g)?.length === line.match(/<\//g)?.length;
  const lines = old.split(LINE_TAG).filter((line, at) => at % 2 === 0 && isWhole(line));
  const known = new Map(lines.map(line => [htmlToMarkdown(line), line.trim()]));
  return markdownToHtml(markdown, line => known.get(line) ?? inlineLine(line));
}

/** The HTML of a new text. Whatever is as before in `stored` keeps its form. */
export function rewriteHtml(stored: string, markdown: string): string {
  // Agents like to name the language of code, which would count as a change.
  const text = markdown
    .replace(/\r\n?/g, '\n')
    .replace(/^```.+$/gm, '```')
    .trim();
  const edited = edit(stored, text);
  if (edited !== undefined) return edited;

  let rest = `\n${text}\n`;
  let html = '';
  let replaced = '';
  const write = (added: string) => {
    if (added) html += edit(replaced, added) ?? `${EDGE}${convert(replaced, added)}${EDGE}`;
    replaced = '';
  };
  for (const block of blocksOf(stored)) {
    const old = htmlToMarkdown(block);
    // People also type "- a". If such a list grows, all of it becomes one.
    const isTypedMark = !/<(?:[uo]l|h\d|pre)\b/i.test(block) && !markdownToHtml(old).startsWith('<p>');
    const at = old && !isTypedMark ? rest.indexOf(`\n${old}\n`) : -1;
    const isInCode = at > 0 && rest.slice(0, at).split('\n```').length % 2 === 0;
    if (!old && !replaced) html += block;
    else if (at < 0 || isInCode) replaced += block;
    else {
      write(rest.slice(0, at).trim());
      html += block;
      rest = rest.slice(at + old.length + 1);
    }
  }
  write(rest.trim());
  // What was added to a list belongs to that list.
  return html
    .replace(/<\/([uo]l)>\s*\0\s*<\1\b[^<>]*>/g, '')
    .replaceAll(EDGE, '\n')
    .trim();
}

/** An agent's new description or comment, as HTML if the old one is. Agents do not see pictures, so missing ones are added at its end. */
export function rewriteText(stored: string | null | undefined, text: string): string {
  if (!stored || !isHtml(stored)) return text;
  // Markdown that speaks of tags can look like HTML, but does not begin with one.
  const isMarkdown = !isHtml(text) || (isHtml(htmlToMarkdown(stored)) && !text.startsWith('<'));
  const html = isMarkdown ? rewriteHtml(stored, text) : text;
  const missing = stored.match(PICTURE)?.filter(picture => !html.includes(picture)) ?? [];
  return missing.length > 0 ? `${html}<p>${missing.join('<br>')}</p>` : html;
}
