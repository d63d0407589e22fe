// The lines of Markdown, as agents mean them.

export interface WrittenLine {
  /** What stands before the text, such as "## ", "- ", "1. ", "- [x] ", "|" for a row of a table, or "```" for code. */
  mark: string;
  /** In how many list items the line stands, without the one that it begins. */
  depth: number;
  text: string;
  isQuote?: boolean;
  /** As it was written, with the blank lines before it. */
  source: string;
}

/** A line, or a block of code. Its first line can name a language, but "```npm test```" is code within a line. */
const LINE = /([^\S\n]*)(?:(`{3,})[^`\n]*(?:\n([^]*?))?(?:\n[^\S\n]*\2`*[^\S\n]*(?=\n|$)|$)|(.*))(?:\n|$)/gy;
const RULE = /\|(?=[\s:|]*-)[\s:|-]*\|$/;
const MARK = new RegExp(
  String.raw`^(?:${RULE.source}|[-*_]{3,}$|\|(?=.*\|$)|(?:(?:[-*]|\d+[.)])\s+(?:\[[ xX]\]\s+)?)?(?:#{1,6}\s+)?)`,
);

export const isRow = ({ mark }: Pick<WrittenLine, 'mark'>) => mark === '|';
export const isItem = ({ mark }: Pick<WrittenLine, 'mark'>) => /^(?:-|\d+\.) /.test(mark);
export const isCode = ({ mark }: Pick<WrittenLine, 'mark'>) => mark === '```';
/** Whether the line only stands below the first row of a table. */
export const isRule = ({ mark }: Pick<WrittenLine, 'mark'>) => RULE.test(mark);

export function markdownLines(markdown: string): WrittenLine[] {
  /** How far the items are indented in which the next line can stand. */
  const items: number[] = [];
  let blanks = '';
  const written = markdown.replace(/\r\n?/g, '\n').matchAll(LINE);
  return Array.from(written).flatMap(([all, indent = '', fence, code = '', rest = '']) => {
    const [quote] = /^(?:>\s?)*/.exec(rest)!;
    if (!fence && quote.length === rest.trimEnd().length) {
      blanks += all;
      return [];
    }
    const source = blanks + all.trimEnd();
    blanks = '';
    const width = indent.replaceAll('\t', '    ').length;
    while (items.length > 0 && items.at(-1)! >= width) items.pop();
    const line = { depth: items.length, source, isQuote: quote !== '' };
    if (fence) return { ...line, mark: '```', text: code.replace(new RegExp(`^${indent}`, 'gm'), '') };

    const words = rest.slice(quote.length).trimEnd();
    const [marks] = MARK.exec(words)!;
    const mark = marks
      .replace(/^[-*_]{3,}$/, '---')
      .replace(/^\*/, '-')
      .replace(/^(\d+)\)/, '$1.')
      .replace(/\s+/g, ' ');
    if (isItem({ mark })) items.push(width);
    return { ...line, mark, text: words.slice(marks.length) };
  });
}
