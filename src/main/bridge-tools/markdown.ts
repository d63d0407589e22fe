// Agents write Markdown, the wiki keeps HTML. The dialect is small: lists have one level, HTML stays text.
import { escapeHtml } from '../../contract/escape-html.js';

/** Inline Markdown of escaped text. Code and the addresses of links stay as they are written. */
export function inline(escaped: string): string {
  // Escaped text has no "<", so "<0>" can only stand for what is set aside first.
  const aside: string[] = [];
  const keep = (html: string) => `<${aside.push(html) - 1}>`;
  const withoutCode = escaped.replace(/`([^`]+)`/g, (_, code: string) => keep(`<code>${code}</code>`));
  return replaceLinks(withoutCode, (label, address) => `${keep(`<a href="${address}">`)}${label}</a>`)
    .replace(/\*\*([^*]+)\*\*/g, '<strong>$1</strong>')
    .replace(/(^|[^*])\*([^*\s][^*]*)\*/g, '$1<em>$2</em>')
    .replace(/<(\d+)>/g, (_, at: string) => aside[Number(at)]!);
}

/** Finds each [label](http...) by its "](": one pattern for the whole link would take quadratic time on a long run of "[". */
function replaceLinks(text: string, link: (label: string, address: string) => string): string {
  const target = /(https?:\/\/[^\s)<]+)(\)?)/y;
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
    // An address that never closes has no other inside it that does.
    next = target.lastIndex;
    if (!end) continue;
    html += text.slice(done, from + label.index) + link(label[1]!, address);
    done = next;
  }
  return html + text.slice(done);
}

const inlineLine = (line: string) => inline(escapeHtml(line));

export function markdownToHtml(markdown = ''): string {
  const html: string[] = [];
  let list = '';
  let paragraph: string[] = [];
  let code: string[] | undefined;
  /** Of the code block: below a step, all of it is indented. */
  let indent = '';

  const endParagraph = () => {
    if (paragraph.length > 0) html.push(`<p>${paragraph.map(inlineLine).join('<br>')}</p>`);
    paragraph = [];
  };
  /** `first` is the number of the item: code or a list between two steps ends theirs, and the next one goes on from there. */
  const startList = (kind: string, first = 1) => {
    if (list === kind) return;
    if (list) html.push(`</${list}>`);
    if (kind) html.push(first === 1 ? `<${kind}>` : `<${kind} start="${first}">`);
    list = kind;
  };
  const endBlocks = () => {
    endParagraph();
    startList('');
  };
  const endCode = () => {
    if (code) html.push(`<pre><code>${escapeHtml(code.join('\n'))}</code></pre>`);
    code = undefined;
  };

  for (const line of markdown.split(/\r\n?|\n/)) {
    const fence = /^(\s*)```/.exec(line);
    if (code) {
      if (fence && fence[1]!.length <= indent.length) endCode();
      else code.push(line.startsWith(indent) ? line.slice(indent.length) : line);
      continue;
    }
    const heading = /^(#{1,6})\s+(.*)$/s.exec(line);
    const item = /^\s*(?:[-*]|(\d+)[.)])\s+(.*)$/s.exec(line);
    if (fence) {
      endBlocks();
      code = [];
      indent = fence[1]!;
    } else if (heading) {
      endBlocks();
      const level = heading[1]!.length;
      html.push(`<h${level}>${inlineLine(heading[2]!)}</h${level}>`);
    } else if (item) {
      endParagraph();
      if (item[1]) startList('ol', Number(item[1]));
      else startList('ul');
      html.push(`<li>${inlineLine(item[2]!)}</li>`);
    } else if (line.trim()) {
      startList('');
      paragraph.push(line);
    } else endParagraph();
  }
  endCode();
  endBlocks();
  return html.join('\n');
}
