// The lines of a page as agents read them, and the parts that can change places.

export interface Line {
  text: string;
  kind: 'heading' | 'item' | 'row' | 'code' | 'text' | 'picture' | 'blank' | 'fence' | 'rule' | 'begin' | 'title' | 'end';
  /** Its place among the lines with words in the page that the agent has read. New lines have none. */
  old?: number;
  isChanged?: true;
  /** It belongs to another list, item, section or tab than before. */
  isElsewhere?: true;
}

/** Chinese has no blanks, so each sign counts as a word. */
export const WORD = /\p{Script=Han}|(?:(?!\p{Script=Han})[\p{L}\p{M}\p{N}])+/gu;

export function kindOf(text: string, isCode = false): Line['kind'] {
  if (isCode) return 'code';
  if (/^[\s>]*$/.test(text)) return 'blank';
  if (/^#{1,6} /.test(text)) return 'heading';
  if (/^\s*(?:[-*]|\d+[.)]) /.test(text)) return 'item';
  if (/^\s*\|(?: ?:?-{3,}:? ?\|)+\s*$/.test(text)) return 'rule';
  if (text === '---') return 'rule';
  // Tabs and collapsed sections have lines at both ends.
  if (/^\s*<(?:details|tabs?)\b/.test(text)) return 'begin';
  if (/^\s*<\/(?:details|tabs?)>$/.test(text)) return 'end';
  if (/^\s*<summary>/.test(text)) return 'title';
  if (/^\s*!\[[^\]]*\]\([^)]*\)$/.test(text)) return 'picture';
  return /^\s*\|/.test(text) ? 'row' : 'text';
}

export function readLines(markdown: string): Line[] {
  let isCode = false;
  let count = 0;
  return markdown.split('\n').map(text => {
    const isFence = /^\s*```/.test(text);
    if (isFence) isCode = !isCode;
    const kind = isFence ? 'fence' : kindOf(text, isCode);
    const words = kind === 'code' ? text : text.replace(/^\s*(?:#+|[-*]|\d+[.)]) (?:\[[ x]\])?|\|/g, '');
    const hasWords = words.trim() && !/fence|rule|picture|blank|begin|end/.test(kind);
    return hasWords ? { text, kind, old: count++ } : { text, kind };
  });
}

export const BLANK: Line = { text: '', kind: 'blank' };
export const indentOf = ({ text }: Line) => text.search(/\S|$/);
const levelOf = ({ text }: Line) => text.indexOf(' ');
const tagOf = ({ text }: Line) => /<\w+/.exec(text)?.[0];

/** Says whether a line begins a part beside that of `first`, belongs to such a part, or ends them all. */
function placeBeside(first: Line, line: Line, above: Line | undefined): 'begins' | 'belongs' | 'ends' {
  if (first.kind === 'row' || first.kind === 'code') return line.kind === first.kind ? 'begins' : 'ends';
  if (line.kind === 'title') return 'ends';
  if (first.kind === 'begin' && line.kind !== 'blank') return tagOf(line) === tagOf(first) ? 'begins' : 'ends';
  if (first.kind === 'text') return /text|heading|item|begin/.test(line.kind) && indentOf(line) === 0 ? 'begins' : 'belongs';
  const isHeading = first.kind === 'heading';
  if (isHeading ? line.kind !== 'heading' : line.kind === 'blank') return 'belongs';
  const deeper = isHeading ? levelOf(line) - levelOf(first) : indentOf(line) - indentOf(first);
  if (deeper > 0) return 'belongs';
  // A blank line stands between two lists.
  const isNext = deeper === 0 && line.kind === first.kind && (isHeading || above?.kind !== 'blank');
  return isNext ? 'begins' : 'ends';
}

/** In how many sections and tabs each line stands. */
export function depthsOf(lines: Line[]): number[] {
  let depth = 0;
  return lines.map(({ kind }) => {
    if (kind === 'end') depth--;
    return kind === 'begin' ? depth++ : depth;
  });
}

/** The parts that can change places with the one that begins in a line: items with all below them, rows, sections. */
export function partsAround(lines: Line[], at: number) {
  const first = lines[at]!;
  const depths = depthsOf(lines);
  const placeOf = (index: number) => {
    if (index === at) return 'begins';
    if (depths[index]! < depths[at]!) return 'ends';
    if (depths[index]! > depths[at]! || lines[index]!.kind === 'end') return 'belongs';
    return placeBeside(first, lines[index]!, lines[index - 1]);
  };
  let from = at;
  for (let i = at; i >= 0 && placeOf(i) !== 'ends'; i--) if (placeOf(i) === 'begins') from = i;
  const parts: Line[][] = [];
  for (let i = from; i < lines.length && placeOf(i) !== 'ends'; i++) {
    if (placeOf(i) === 'begins') parts.push([]);
    parts.at(-1)!.push(lines[i]!);
  }
  while (parts.at(-1)!.at(-1)!.kind === 'blank') parts.at(-1)!.pop();
  const { length } = parts.flat();
  // Wherever the last paragraph goes, there is a blank line below it.
  if (/text|heading/.test(first.kind)) parts.at(-1)!.push(BLANK);
  return { from, length, parts, nth: parts.findIndex(part => part[0] === first) };
}

/** Many agents leave out the blank lines beside headings, lists, tables and code. */
export function withFewBlanks(lines: Line[]): string {
  const isApart = (line: Line | undefined) => line !== undefined && /heading|item|row|rule|fence|begin|title|end/.test(line.kind);
  const left = lines.filter((line, at) => {
    const above = lines.slice(0, at).findLast(({ kind }) => kind !== 'blank');
    const next = lines.slice(at).find(({ kind }) => kind !== 'blank');
    const isNeeded = !above || !next || above.kind === next.kind || (next.kind === 'text' && indentOf(next) > 0);
    return line.kind !== 'blank' || isNeeded || !(isApart(above) || isApart(next)) || line.text.includes('>');
  });
  return left.map(({ text }) => text).join('\n');
}
