// Wiki pages, descriptions and comments as agents read them.
import { leavesOf, type Element } from './html-leaves.js';
import { linesOf } from './html-lines.js';
import { cellsOf, isCode, isItem, isRow, rowOf } from './markdown-lines.js';

export function htmlToMarkdown(html: string): string {
  /** The indents of what stands in each item around a line. */
  const indents = [''];
  let table: Element | undefined;
  const lines = linesOf(leavesOf(html)).slice(1);
  const read = lines.map(line => {
    const { mark, depth, text, path } = line;
    const indent = indents[depth] ?? indents.at(-1)!;
    if (isItem(line)) indents.splice(depth + 1, Infinity, indent + ' '.repeat(mark.indexOf(' ') + 1));
    if (isCode(line)) return `\`\`\`\n${text}\n\`\`\``.replace(/^(?=.)/gm, indent);

    const last = table;
    table = isRow(line) ? path.findLast(({ name }) => name === 'table') : undefined;
    const rule = table && table !== last ? `\n${indent}|${rowOf(cellsOf(text).map(() => '---'))}` : '';
    // Directly below a text, a divider would make it a heading.
    return (mark === '---' ? '\n' : '') + indent + mark + text + rule;
  });
  return read.join('\n');
}
