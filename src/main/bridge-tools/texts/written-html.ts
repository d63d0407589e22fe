// The HTML of what agents write in Markdown: with tables, lists in lists, quotes and all else that they like to write.
import { micromark } from 'micromark';
import { gfm, gfmHtml } from 'micromark-extension-gfm';
import type { HtmlExtension } from 'micromark-util-types';
import { escapeHtml } from '../../../contract/escape-html.js';

/** The start of a link. Pages and tasks of the servers have a number in place of an address. */
export function linkTo(address: string): string {
  const [, kind, id] = /^#qv-(wiki|task)-(\d+)$/.exec(address) ?? [];
  return id ? `<a data-${kind === 'task' ? 'task' : 'docref'}="${id}">` : `<a href="${address}">`;
}

/** Markdown knows no bold words between a sign and a letter, as in "**Note:**next", but agents do, above all in Chinese. */
const BOLD = /`[^`]*`|\]\([^)\s]*\)|\bhttps?:\S+|\\.|(?<!\*)\*\*(?=[^\s*])((?:`[^`]*`|[^*\n`])+)(?<![\s\\])\*\*/g;
/** Agents write a few tags, such as "<br>" in a table. All others are a part of the text. */
const TAG = /^<(?:br ?\/?|\/?(?:b|i|u|s|em|strong|del|sub|sup|kbd|mark))>$/;
const UNSAFE_ADDRESS = /(?<= (?:href|src)=")(?:javascript|vbscript|data):[^"]*/gi;
/** The parser knows only English. It finds an address within "jörg@example.com", and others do not end before these signs. */
const HALF_ADDRESS = /(?<=\p{L})<a href="mailto:[^"]*">([^<]*)<\/a>/gu;
const ADDRESS = /(?<!\]\(|<)\bhttps?:[^\s<”’»、。，；：！？（）》」】…]+(?=[”’»、。，；：！？（）》」】…])/g;
const tags: HtmlExtension = {
  exit: {
    htmlTextData(token) {
      const tag = this.sliceSerialize(token);
      this.raw(TAG.test(tag) ? tag : this.encode(tag));
    },
  },
};
const options = { allowDangerousProtocol: true, extensions: [gfm({ singleTilde: false })], htmlExtensions: [gfmHtml(), tags] };

/** With twice as many marks, a line takes four times as long to parse. Only a confused agent writes more than these. */
const MOST_MARKS = 10_000;

/** The lines of a paragraph, a heading or a cell. For the parser, they are one heading with tabs, which can contain no blocks. */
export function lineHtml(text: string): string {
  const withBold = text.trim().replace(BOLD, (all, bold?: string) => (bold ? `<strong>${bold}</strong>` : all));
  const apart = withBold.replace(ADDRESS, '$&\u2029'); // an unseen sign, which is taken out again below
  const line = apart.replace(/(?<!\s)\s*\n\s*|\t/g, blank => (blank === '\t' ? ' ' : '\t'));
  const marks = line.match(/[*_~`[<&\\@]|:\/\/|www\./gi)?.length ?? 0;
  const isParsed = marks > 0 && marks < MOST_MARKS;
  const html = isParsed ? micromark(`# ${line} #`, options).slice('<h1>'.length, -'</h1>'.length) : escapeHtml(line);
  return html
    .replaceAll('\t', '<br>')
    .replace(UNSAFE_ADDRESS, '')
    .replace(/\u2029|%E2%80%A9/g, '')
    .replace(HALF_ADDRESS, '$1')
    .replace(/<(?!br)(\w+)>(?![^]*<\/\1>)/g, '&lt;$1&gt;')
    .replace(/<a href="(#qv-[^"]*)">/g, (_, address: string) => linkTo(address));
}

/** What a line begins with: a quote, a heading, a divider, an item or code. "```npm test```" is a text. */
const BLOCK = /(?<quote>>) ?|(?<level>#{1,6})(?:\s+|$)|(?<rule>([-*_])(?:\s*\4){2,}\s*$)|(?<item>[-*+]|\d{1,9}[.)])(?:\s+|$)/;
const CODE = /(?<fence>`{3,}(?!.*`)|~{3,}(?!.*~))\s*(?<language>[\w+#-]*)/;
const BEGINNING = new RegExp(`^\\s*(?:${BLOCK.source}|${CODE.source})`);
export const isMarkdown = (text: string) => /\*\*|\]\(|`/.test(text) || text.split('\n').some(line => BEGINNING.test(line));
const IS_TOO_DEEP = /^(?:\s*(?:[-*+]\s|\d+[.)]\s|>)){100}/;
/** New texts of the wiki have no more than these. */
const WIKI_BEGINNING = /^\s*(?:(?<level>#{1,6})\s+|(?<item>[-*]|\d+[.)])\s+|(?<fence>`{3,})[^`]*$)/;

/** People see tabs and collapsed sections, so agents read and write their tags. In code, these are a text. */
const FOLD_TAG = /<\/?(?:details|summary|tabs?)(?:\s(?:"[^"]*"|'[^']*'|[^"'<>\\])*)?>/.source;
const FOLD = new RegExp(`^\\s*(?<tag>${FOLD_TAG})`);
const TAG_OR_TEXT = new RegExp(`${FOLD_TAG}|(?:(\`+).*?\\1|(?!${FOLD_TAG}).)+`, 'g');
function wikiTag(tag: string): string {
  const [, end, name, , title] = /^<(\/?)(\w+)(?:.*\stitle=(["'])(.*?)\3)?/.exec(tag)!;
  if (name === 'details') return end ? tag : `<details data-open="${/\sopen\b/.test(tag) ? 1 : 0}">`;
  return end ? '</div>' : `<div class="wkd-${name}"${title ? ` data-title="${title.replace(/["<]/g, escapeHtml)}"` : ''}>`;
}
/** Returns the HTML, but fails if an end tag is missing: a section would hide all that follows. */
export function withEnds(html: string): string {
  const open = { details: 0, div: 0 };
  for (const [, end, name] of html.matchAll(/<(\/?)(details|div)/g))
    open[name as 'div'] = Math.max(0, open[name as 'div'] + (end ? -1 : 1));
  if (open.details + open.div === 0) return html;
  throw new Error('A <details>, <tabs> or <tab> has no end tag. Write it in a line of its own, and retry.');
}

const indentOf = (line: string) => line.search(/\S|$/);
const without = (lines: readonly string[], indent: number) => lines.map(line => line.slice(Math.min(indent, indentOf(line))));

/** Below the first row of a table. Without it, all rows need "|" at both ends. */
const RULE = /^\s*(?:\|\s*)?:?-+:?\s*\|[\s|:-]*$/;
const ROWS = /^\s*\|.*\|\s*\n\s*\|/;
const isPiped = (line: string) => /^\s*\|/.test(line);
function tableHtml(lines: readonly string[], toInline: (text: string) => string): string {
  const rows = lines.filter((line, at) => at !== 1 || !RULE.test(line));
  const [head, ...others] = rows.map((line, at) => {
    // In code, agents write "|" as it is.
    const row = line.replace(/`[^`]*`/g, code => code.replace(/(?<!\\)\|/g, '\\|')).replace(/^\s*\||(?<!\\)\|\s*$/g, '');
    const cells = row.split(/(?<!\\)\|/).map(cell => toInline(cell.replaceAll('\\|', '|')));
    const name = at === 0 ? 'th' : 'td';
    return `<tr><${name}>${cells.join(`</${name}><${name}>`)}</${name}></tr>`;
  });
  return `<table><thead>${head}</thead><tbody>${others.join('')}</tbody></table>`;
}

/** Agents leave out blank lines between blocks, and each line of a paragraph stays one. */
export function blocksHtml(markdown: string, toInline: (text: string) => string, isWiki = false): string {
  const lines = markdown.split(/\r\n?|[\n\u2028\u2029]/);
  const beginningOf = (line: string) => FOLD.exec(line) ?? (isWiki ? WIKI_BEGINNING : BEGINNING).exec(line);
  const isTable = (line: string, next = '') =>
    !isWiki && line.includes('|') && (RULE.test(next) || ROWS.test(`${line}\n${next}`));
  const isText = (line: string, next?: string) => line.trim() && !beginningOf(line) && !isTable(line, next);
  const html: string[] = [];
  const put = (tag: string, inside: string) => void html.push(`<${tag}>${inside}</${tag}>`);
  /** The kind of the item above. */
  let above = '';
  for (let at = 0; at < lines.length;) {
    const line = lines[at++]!;
    if (!line.trim()) continue;
    const { 0: begin, groups } = (IS_TOO_DEEP.test(line) ? null : beginningOf(line)) ?? { 0: '', groups: {} };
    const { tag, quote, level, rule, item, fence, language } = groups ?? {};
    const text = line.slice(begin.length);
    /** The lines below that belong to this one. */
    const take = (belongs: (other: string, next?: string) => unknown) => {
      const from = at;
      while (at < lines.length && belongs(lines[at]!, lines[at + 1])) at++;
      return lines.slice(from, at);
    };
    let kind = '';
    // The items of the wiki have one line, so a section takes the place of its item.
    if (isWiki && item && FOLD.test(text)) lines.splice(at, 0, text);
    else if (item) {
      const list = /\d/.test(item) ? 'ol' : 'ul';
      kind = isWiki ? list : item.replace(/\d+/, '');
      const isTight = kind === above && !/^1\D/.test(item) && lines[at - 2]!.trim();
      // Code or a list between two steps ends their list, and the next one has to count on.
      if (kind === above) html.pop();
      else html.push(list === 'ul' || parseInt(item) === 1 ? `<${list}>` : `<ol start="${parseInt(item)}">`);
      const more = isWiki ? [] : take(other => !other.trim() || indentOf(other) > indentOf(line));
      const width = Math.min(begin.length, ...more.filter(other => other.trim()).map(indentOf));
      const inside = isWiki ? toInline(text.trim()) : blocksHtml([text, ...without(more, width)].join('\n'), toInline);
      put('li', inside.replace(/^<p>((?:(?!<\/p>)[^])*)<\/p>(?!<p>)/, '$1'));
      html.push(`</${list}>`);
      // If the items above had none between them, a blank line begins another list, such as one with tick boxes.
      if (isTight && more.length > 0 && !more.join('').trim()) kind = '';
    } else if (tag) {
      // Behind it, the line can have a text and more tags.
      lines.splice(at, 0, ...(text.match(TAG_OR_TEXT) ?? []).filter(part => part.trim()));
      if (tag.startsWith('<summary')) put('summary', toInline(take(other => other.trim() && !FOLD.test(other)).join('\n')));
      else if (tag !== '</summary>') html.push(wikiTag(tag));
    } else if (fence) {
      const code = take(other => !other.trim().startsWith(fence) || other.trim().replaceAll(fence[0]!, '') !== '');
      at++;
      const start = language ? `<pre><code class="language-${language}">` : '<pre><code>';
      html.push(`${start}${escapeHtml(without(code, indentOf(line)).join('\n'))}${isWiki ? '' : '\n'}</code></pre>`);
    } else if (quote) {
      const inside = take(other => /^\s*>/.test(other)).map(other => other.replace(/^\s*> ?/, ''));
      put('blockquote', blocksHtml([text, ...inside].join('\n'), toInline));
    } else if (level) put(`h${level.length}`, toInline(isWiki ? text.trim() : text.replace(/(?:^|\s)#+\s*$/, '')));
    else if (rule) html.push('<hr>');
    else if (isTable(line, lines[at]))
      html.push(tableHtml([line, ...take(other => other.includes('|') && isPiped(other) === isPiped(line))], toInline));
    else put('p', toInline([line, ...take(isText)].join('\n')));
    above = kind;
  }
  return html.join(isWiki ? '\n' : '');
}

/** Some agents put all of it into a block of code. */
export const writtenHtml = (markdown: string): string =>
  withEnds(blocksHtml(markdown.replace(/^\s*```(?:markdown|md)\n([^]*)\n```\s*$/, '$1'), lineHtml));
