// Agents read a page or a description as Markdown, and write all of it again to correct a word. But people also see mentions, links to
// pages, lists in lists and more, for which our Markdown has no marks. So whatever still has the same text keeps its HTML:
// - If only words have changed, they are replaced between the tags (`reword`).
// - If only items or rows of a table were added or removed, all others stay (`changeItems`).
// - Otherwise this is tried again with what lies between blocks that are the same. Only what is left is converted.
import { escapeHtml } from '../../contract/escape-html.js';
import { isHtml } from '../../contract/html-text.js';
import { htmlToMarkdown, LINE_TAG, withEnds, withoutEnds } from './html-to-markdown.js';
import { inlineLine, markdownToHtml } from './markdown.js';

const EMPTY_TAG = /^<(?:br|hr|input|col)\b/i;
const TAG_OR_WORDS = /<[^<>]*>|[^\s<](?:[^\n<]*[^\s<])?/g;
/** The mark of an item, as agents read it. */
const ITEM = /^(?:-|\d+\.) /;
/** An attribute, such as the description, may contain a ">". */
const PICTURE = /<img\b(?:"[^"]*"|'[^']*'|[^"'<>])*>/gi;
/** Behind a link or a bold word that ends a line, and in empty cells, there are no words yet. */
const NO_WORDS = new RegExp(
  `(?<=</(?:a|b|code|em|i|span|strong|u)>)(?!</pre)(?=${LINE_TAG.source}|$)|(?<=<t[dh]\\b[^<>]*>)(?=</t[dh]>)`,
  'gi',
);
const NOTHING = '\x01';
/** Stands on both sides of words. HTML cannot contain it. */
const EDGE = '\0';

/** The HTML of words, or undefined if they are a heading, an item or code. */
const wordsToHtml = (words: string) => words && /^<p>(.*)<\/p>$/.exec(markdownToHtml(words))?.[1];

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

/** Finds the only words that have changed in a line, and their new HTML. `parts` are its old marks and words, by turns. */
function changedWords(parts: string[], line: string): [at: number, html: string] | undefined {
  const old = parts.join('');
  let from = 0;
  let found: [at: number, html: string] | undefined;
  for (const [at, part] of parts.entries()) {
    const [start, end] = [old.slice(0, from), old.slice((from += part.length))];
    const isRest = start.length + end.length <= line.length && line.startsWith(start) && line.endsWith(end);
    const words = line.slice(start.length, line.length - end.length);
    // New words after a link or a mention do not belong to it.
    if (at % 2 === 0 || !isRest || (found && !/^\s/.test(words))) continue;
    // In "*.ts, *.js", which people have typed, the stars are no marks.
    const html = wordsToHtml(part) === escapeHtml(part) ? wordsToHtml(words) : escapeHtml(words);
    found = html === undefined ? undefined : [at, html];
  }
  return found;
}

/** Changes words between the tags of HTML, and nothing else. Undefined if that is not enough for the new text. */
function reword(html: string, markdown: string): string | undefined {
  const isTag = (part: string) => part.startsWith('<');
  const open = html.replace(NO_WORDS, NOTHING);
  const words = open.match(TAG_OR_WORDS)?.filter(part => !isTag(part)) ?? [];
  const edged = open.replace(TAG_OR_WORDS, part => (isTag(part) ? part : `${EDGE}${part}${EDGE}`)).replaceAll(NOTHING, '');
  const old = htmlToMarkdown(edged).split('\n');
  const lines = markdown.split('\n');
  if (old.length !== lines.length) return undefined;
  let nth = 0;
  for (const [at, line] of lines.entries()) {
    const parts = old[at]!.split(EDGE);
    if (line !== parts.join('')) {
      const changed = changedWords(parts, line);
      if (!changed) return undefined;
      words[nth + (changed[0] - 1) / 2] = changed[1];
    }
    nth += (parts.length - 1) / 2;
  }
  if (nth !== words.length) return undefined;
  const next = words.values();
  return open.replace(TAG_OR_WORDS, part => (isTag(part) ? part : next.next().value!)).replaceAll(NOTHING, '');
}

/** Adds items to the lists of HTML or rows to its tables, or removes some. All others stay. Undefined if more has changed. */
function changeItems(html: string, markdown: string): string | undefined {
  const old = htmlToMarkdown(html).split('\n');
  const lines = markdown.split('\n');
  const more = lines.length - old.length;
  const from = [...old, EDGE].findIndex((line, at) => line !== lines[at]);
  const changed = more > 0 ? lines.slice(from, from + more) : old.slice(from, from - more);
  const [tag, mark] = changed.every(line => ITEM.test(line)) ? ['li', ITEM] : ['tr', /\|/];
  if (!changed.every(line => mark.test(line))) return undefined;

  const items = html.split(new RegExp(`(?=<${tag}\\b)`, 'i'));
  const last = old.slice(0, from).filter(line => mark.test(line)).length;
  const [, box = ''] = /^<li\b[^<>]*>(<input\b[^<>]*>\s*)/i.exec(items[last] ?? '') ?? [];
  const newItem = (line: string) => `<li>${box.replace(/\schecked\b/i, '')}${inlineLine(line.replace(ITEM, ''))}</li>`;
  const newRow = (line: string) =>
    `<tr><td>${line
      .split(/ ?\| ?/)
      .map(inlineLine)
      .join('</td><td>')}</td></tr>`;
  const added = more > 0 ? changed.map(tag === 'li' ? newItem : newRow).join('') : '';
  const [whole, end] = [new RegExp(`^.*?</${tag}>`, 'is'), new RegExp(`(?<=</${tag}>)`, 'i')];
  const changeAt = (place: RegExp) =>
    items.map((item, at) => {
      if (at === last) return item.replace(place, () => added);
      return at > last && at <= last - more ? item.replace(whole, '') : item;
    });
  // A new item belongs to the list of the item before it, or else to the list of the next one.
  return [end, /$/]
    .map(place => changeAt(place).join(''))
    .find(result => htmlToMarkdown(result) === markdown)
    ?.replace(/<([uo]l)\b[^<>]*>\s*<\/\1>/gi, '');
}

const edit = (html: string, markdown: string) => reword(html, markdown) ?? changeItems(html, markdown);

const ADJACENT_LINES = /^```[^]*?^```$|^(.+)(\n+)(?=(.+))/gm;

/** The new text without what agents like to change: line ends, blanks, the language of code, and the space between old lines. */
function tidy(markdown: string, old: string): string {
  const text = markdown
    .replace(/\r\n?/g, '\n')
    .replace(/^```.+$/gm, '```')
    .replace(/[ \t]+$/gm, '')
    .trim();
  const spaces = new Map(Array.from(old.matchAll(ADJACENT_LINES), ([, line, space, next]) => [`${line}\n${next}`, space]));
  return text.replace(ADJACENT_LINES, (all, line?: string, _?: string, next?: string) => {
    const space = line && spaces.get(`${line}\n${next}`);
    return space ? line + space : all;
  });
}

/** The HTML of a new text. Whatever is as before in `stored` keeps its form. */
export const rewriteHtml = (stored: string, markdown: string) => withEnds(rewrite(withoutEnds(stored), markdown));

function rewrite(stored: string, markdown: string): string {
  const text = tidy(markdown, htmlToMarkdown(stored));
  const edited = edit(stored, text);
  if (edited !== undefined) return edited;

  // Lines that were there before keep their links, mentions and colours.
  const isWhole = (line: string) => (line.match(/<(?!img\b)\w/gi) ?? []).length === (line.match(/<\//g) ?? []).length;
  const lines = stored.split(LINE_TAG).filter((line, at) => at % 2 === 0 && isWhole(line));
  const known = new Map(lines.map(line => [htmlToMarkdown(line), line.trim()]));
  const convert = (added: string) => markdownToHtml(added, line => known.get(line) ?? inlineLine(line));

  let rest = `\n${text}\n`;
  let html = '';
  let replaced = '';
  const write = (added: string) => {
    if (added) html += edit(replaced, added) ?? `${EDGE}${convert(added)}${EDGE}`;
    replaced = '';
  };
  const blocks = blocksOf(stored).map(block => ({ block, old: htmlToMarkdown(block) }));
  const find = (old: string) => rest.indexOf(`\n${old}\n`);
  for (const [nth, { block, old }] of blocks.entries()) {
    // People also type "- a". If such a list grows, all of it becomes one.
    const isTypedMark = !/<(?:[uo]l|h\d|pre)\b/i.test(block) && !markdownToHtml(old).startsWith('<p>');
    const at = old && !isTypedMark ? find(old) : -1;
    const next = blocks[nth + 1]?.old;
    const hasMoved = at > 0 && next && find(next) >= 0 && find(next) < at;
    const isInCode = at > 0 && rest.slice(0, at).split('\n```').length % 2 === 0;
    if (!old && !replaced) html += block;
    else if (at < 0 || isInCode || hasMoved) replaced += block;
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
