// Converts the Markdown of agents to the wiki's HTML. Only a part is supported: lists have one level, and HTML stays text.
import { escapeHtml } from '../../../contract/escape-html.js';

const REFERENCE = /(!?)\[((?:\\.|[^[\]\\]){0,300})\]\(([^)\s]{0,2000})\)/g;
/** Before an entity, an escape belongs to its sign. */
const ESCAPE = /\\(&\w+;|[!-/:-@[-`{-~])/g;

/** Agents also copy what they have read of other texts. Of a mention, a picture or the like, only the name is left. */
export const withNames = (markdown: string, address = /^(?!#qv-(?:wiki|task)-)#qv-/): string =>
  markdown.replace(REFERENCE, (all, _, name: string, to: string) => (address.test(to) ? name.replace(ESCAPE, '$1') : all));
const withoutPictures = (line: string) => line.replace(REFERENCE, (all, sign, name: string) => (sign ? name : all));
/** The words of a line that is shown as it is written. */
export const plainLine = (line: string): string => withNames(withoutPictures(line), /^#qv-/).replace(ESCAPE, '$1');

/** The limits only keep a long run of "[" from taking hours. */
const LINK = /\[((?:[^\]]){1,300})\]\((https?:\/\/[^\s)<]{1,2000}|(?:mailto|tel):[^\s)<]{1,200}|#qv-(?:wiki|task)-\d+)\)/g;

/** Converts inline Markdown in an escaped text. Code and the addresses of links do not change. */
export function inline(escaped: string): string {
  // Escaped text contains no "<", so "<0>" can safely replace what must not change.
  const aside: string[] = [];
  const keep = (html: string) => `<${aside.push(html) - 1}>`;
  const withoutCode = escaped.replace(/`([^`]+)`/g, (_, code: string) => keep(`<code>${code}</code>`));
  return withNames(withoutPictures(withoutCode))
    .replace(ESCAPE, (_, sign: string) => keep(sign))
    .replace(LINK, (_, label: string, address: string) => `${keep(linkTo(address))}${label}</a>`)
    .replace(/\*\*([^*]+)\*\*/g, '<strong>$1</strong>')
    .replace(/(^|[^*])\*([^*\s][^*]*)\*/g, '$1<em>$2</em>')
    .replace(/&lt;(br|\/?(?:sub|sup|u|kbd|mark))&gt;/g, '<$1>')
    .replace(/<(\d+)>/g, (_, at: string) => aside[Number(at)]!);
}

/** The start of a link. Pages and tasks of the servers have a number in place of an address. */
export function linkTo(address: string): string {
  const [, kind, id] = /^#qv-(wiki|task)-(\d+)$/.exec(address) ?? [];
  return id ? `<a data-${kind === 'task' ? 'task' : 'docref'}="${id}">` : `<a href="${address}">`;
}

const inlineLine = (line: string) => inline(escapeHtml(line));
/** A line, or a block of code. Its first line can name a language, but "```npm test```" is code within a line. */
const LINE = /([^\S\n]*)(?:(`{3,})[^`\n]*(?:\n([^]*?))?(?:\n[^\S\n]*\2`*[^\S\n]*(?=\n|$)|$)|(.*))(?:\n|$)/gy;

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
  for (const [, indent = '', fence, code = '', line = ''] of markdown.replace(/\r\n?|[\u2028\u2029]/g, '\n').matchAll(LINE)) {
    const [, item, number] = /^((\d+)[.)]|[-*])\s+/.exec(line) ?? [];
    const [, level] = /^(#{1,6})\s/.exec(line) ?? [];
    if (fence) {
      startList('');
      html.push(`<pre><code>${escapeHtml(code.replace(new RegExp(`^${indent}`, 'gm'), ''))}</code></pre>`);
    } else if (item) {
      startList(number ? 'ol' : 'ul', Number(number ?? 1));
      html.push(`<li>${toInline(line.slice(item.length).trim())}</li>`);
    } else if (level) {
      startList('');
      html.push(`<h${level.length}>${toInline(line.slice(level.length).trim())}</h${level.length}>`);
    } else if (line.trim()) {
      if (list) startList('');
      paragraph.push(indent + line.trimEnd());
    } else endParagraph();
  }
  startList('');
  return html.join('\n');
}
