// Converts the Markdown of agents to the wiki's HTML. Only a part is supported: lists have one level, and HTML stays text.
import { escapeHtml } from '../../../contract/escape-html.js';
import { isCode, isItem, markdownLines } from './markdown-lines.js';

/** Agents also copy what they have read of other texts. A mention or a picture of those is written as its name. */
export const withoutReferences = (markdown: string): string =>
  markdown.replace(/!?\[([^[\]]*)\]\(#qv-(?!wiki-|task-)[^)\s]*\)/g, '$1');

const withNamesOnly = (line: string) => withoutReferences(line).replace(/!\[([^[\]]*)\]\([^)\s]*\)/g, '$1');
/** Agents copy escapes, too. Before an entity, they belong to its sign. */
const ESCAPE = /\\(&\w+;|[!-/:-@[-`{-~])/g;
/** The words of a line that is shown as it is written. */
export const plainLine = (line: string): string =>
  withNamesOnly(line)
    .replace(/\[([^[\]]*)\]\(#qv-[^)\s]*\)/g, '$1')
    .replace(ESCAPE, '$1');

/** Converts inline Markdown in an escaped text. Code and the addresses of links do not change. */
export function inline(escaped: string): string {
  // Escaped text contains no "<", so "<0>" can safely replace what must not change.
  const aside: string[] = [];
  const keep = (html: string) => `<${aside.push(html) - 1}>`;
  const withoutCode = escaped.replace(/`([^`]+)`/g, (_, code: string) => keep(`<code>${code}</code>`));
  const withoutEscapes = withNamesOnly(withoutCode).replace(ESCAPE, (_, sign: string) => keep(sign));
  return replaceLinks(withoutEscapes, (label, address) => `${keep(linkTo(address))}${label}</a>`)
    .replace(/\*\*([^*]+)\*\*/g, '<strong>$1</strong>')
    .replace(/(^|[^*])\*([^*\s][^*]*)\*/g, '$1<em>$2</em>')
    .replace(/<(\d+)>/g, (_, at: string) => aside[Number(at)]!);
}

/** The start of a link. Pages and tasks of the servers have a number in place of an address. */
export function linkTo(address: string): string {
  const [, kind, id] = /^#qv-(wiki|task)-(\d+)$/.exec(address) ?? [];
  return id ? `<a data-${kind === 'task' ? 'task' : 'docref'}="${id}">` : `<a href="${address}">`;
}

/** Replaces each [label](http...), found by its "](": one pattern for all of it would take quadratic time on a long run of "[". */
function replaceLinks(text: string, link: (label: string, address: string) => string): string {
  const target = /(https?:\/\/[^\s)<]+|(?:mailto|tel):[^\s)<]+|#qv-(?:wiki|task)-\d+)(\)?)/y;
  let html = '';
  let done = 0;
  let next = 0;
  for (let middle = text.indexOf(']('); middle >= 0; middle = text.indexOf('](', next)) {
    next = middle + 2;
    const from = Math.max(done, text.lastIndexOf(']', middle - 1) + 1);
    const label = /\[(.+)$/s.exec(text.slice(from, middle));
    target.lastIndex = next;
    const [, address, end] = (label && target.exec(text)) ?? [];
    if (!label || !address) continue;
    // If this address has no end, no address inside it has one either.
    next = target.lastIndex;
    if (!end) continue;
    html += text.slice(done, from + label.index) + link(label[1]!, address);
    done = next;
  }
  return html + text.slice(done);
}

const inlineLine = (line: string) => inline(escapeHtml(line));

export function markdownToHtml(markdown = '', toInline = inlineLine): string {
  const html: string[] = [];
  let list = '';
  let paragraph: string[] = [];

  const endParagraph = () => {
    if (paragraph.length > 0) html.push(`<p>${paragraph.map(line => toInline(line)).join('<br>')}</p>`);
    paragraph = [];
  };
  /** `first` is the number of the first item: code or a list between two steps ends their list, and the next one has to count on. */
  const startList = (kind: string, first = 1) => {
    endParagraph();
    if (list === kind) return;
    if (list) html.push(`</${list}>`);
    if (kind) html.push(first === 1 ? `<${kind}>` : `<${kind} start="${first}">`);
    list = kind;
  };

  for (const line of markdownLines(markdown)) {
    const { mark, text, source } = line;
    const [, number] = /^(\d+)\. /.exec(mark) ?? [];
    if (isCode(line)) {
      startList('');
      html.push(`<pre><code>${escapeHtml(text)}</code></pre>`);
    } else if (isItem(line)) {
      startList(number ? 'ol' : 'ul', Number(number ?? 1));
      html.push(`<li>${toInline(mark.replace(/^\S+ /, '') + text)}</li>`);
    } else if (mark.startsWith('#')) {
      startList('');
      html.push(`<h${mark.trim().length}>${toInline(text)}</h${mark.trim().length}>`);
    } else {
      if (list || source.startsWith('\n')) startList('');
      paragraph.push(source.replace(/^\n+/, ''));
    }
  }
  startList('');
  return html.join('\n');
}
