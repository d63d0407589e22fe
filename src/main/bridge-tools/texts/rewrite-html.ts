// Agents read a page or a description as Markdown, and write all of it again to correct a word. Whatever they have not changed keeps
// its HTML, with all that they did not see: pictures, colours, mentions, the widths of columns. This is done in five steps:
// 1. The HTML becomes a list of words, each with the elements around it (html-leaves.ts), and these become lines (html-lines.ts).
// 2. Each line of the new text gets the old line from which it comes, if there is one (line-origins.ts).
// 3. In changed lines, words are changed (edit-line.ts, reword.ts).
// 4. Lines that are new or have moved get their place in lists, tables and other blocks (new-lines.ts, line-places.ts).
// 5. All words are written as HTML again, which is always well-formed.
import { addressOf, editLine, newLeaves, newRow, type Editing } from './edit-line.js';
import { blocksIn, htmlOf, leavesOf, sharedBy, type Leaf } from './html-leaves.js';
import { linesOf, type Line } from './html-lines.js';
import { originsOf } from './line-origins.js';
import { rowBeside, wrapperOf } from './line-places.js';
import { isCode, isItem, isRow, isRule, markdownLines, type WrittenLine } from './markdown-lines.js';
import { mentionsIn } from './mentions.js';
import { NewLines } from './new-lines.js';

/** The new HTML of a text. `toHtml` converts what is new in it. */
export function rewriteHtml(stored: string, markdown: string, toHtml: Editing['toHtml']): string {
  const leaves = leavesOf(stored);
  const before = htmlOf(leaves);
  const editing = {
    toHtml,
    mentions: mentionsIn(leaves),
    pictures: new Set(leaves.flatMap(leaf => addressOf(leaf) ?? [])),
    rewriteLines,
  };
  const html = htmlOf(rewriteLines(linesOf(leaves), markdownLines(markdown), editing));
  return html === before ? stored : html;
}

/** What has no text of its own and still must never be lost with one. */
const isPrecious = ({ text, html }: Leaf) => !text && /^<(?!br|hr|input|wbr|!)/.test(html);

/** Drops lines. What cannot be read follows the line before it, and outlives the one that contained it. */
function withoutLost([start, ...old]: Line[], isKept: (nth: number) => boolean): Line[] {
  const lines = [{ ...start! }];
  for (const [nth, line] of old.entries()) {
    if (isKept(nth)) {
      lines.push({ ...line });
      continue;
    }
    const last = lines.at(-1)!;
    const isOutside = (leaf: Leaf) => sharedBy(leaf.path, line.path) < line.path.length;
    const around = line.after.filter(leaf => isPrecious(leaf) || isOutside(leaf));
    last.after = [...last.after, ...line.leaves.filter(isPrecious), ...around];
  }
  return lines;
}

/** A line of the new text. */
interface Step {
  written: WrittenLine;
  /** The place of its old line among those that are left, and whether it still stands in order with them. */
  nth: number;
  isHome: boolean;
}

const beginsTable = ({ written }: Step) => written.source.includes('\n');

function stepsOf(written: WrittenLine[], origins: ReturnType<typeof originsOf>, order: number[]): Step[] {
  const steps: Step[] = [];
  for (const [at, line] of written.entries()) {
    const { nth, isHome } = origins[at] ?? { nth: -1, isHome: false };
    const last = steps.at(-1);
    // What stands below the first row only shows that a table begins.
    if (isRule(line) && nth < 0 && last) last.written = { ...last.written, source: `${last.written.source}\n${line.source}` };
    else steps.push({ written: line, nth: order.indexOf(nth), isHome });
  }
  return steps;
}

/** What stands below a list or a table, such as a picture, stays there when the last item moves. */
function keepBelow(start: Line, old: Line[], steps: Step[]): void {
  let home = start;
  for (const [nth, line] of old.entries()) {
    const at = steps.findIndex(step => step.nth === nth);
    const list = line.path.findIndex(({ name }) => /^(?:[ou]l|table)$/.test(name));
    if (steps[at]!.isHome) home = line;
    else if (list >= 0 && steps[at + 1]?.nth !== nth + 1) {
      const isInside = (leaf: Leaf) => sharedBy(leaf.path, line.path) > list;
      home.after = [...home.after, ...line.after.filter(leaf => !isInside(leaf))];
      line.after = line.after.filter(isInside);
    }
  }
}

/** If only the mark of a line has changed, as from "-" to "1.", its words keep their form. */
function withFormOf(old: Line | undefined, line: Line): Line {
  if (!old || isCode(line) || isRow(line)) return line;
  const words = old.leaves.filter(({ text }) => text);
  return { ...line, leaves: words.map(leaf => ({ ...leaf, path: [...line.path, ...leaf.path.slice(blocksIn(leaf.path))] })) };
}

/** The first old line has no text. */
function rewriteLines(all: Line[], written: WrittenLine[], editing: Editing): Leaf[] {
  const origins = originsOf(all.slice(1), written);
  const order = origins.flatMap(origin => origin?.nth ?? []).toSorted((a, b) => a - b);
  const [start, ...old] = withoutLost(all, nth => order.includes(nth));
  const lost = new Map(all.filter((line, at) => line.text && !order.includes(at - 1)).map(line => [line.text, line]));
  const steps = stepsOf(written, origins, order);
  const homes = new Set(steps.flatMap(step => (step.isHome ? step.nth : [])));
  keepBelow(start!, old, steps);
  const lines = new NewLines(start!, wrapperOf(all.slice(1)));

  const nextAt = (at: number): Line | undefined => {
    const home = steps.find((step, later) => later >= at && step.isHome);
    return home && old[home.nth];
  };
  const countFrom = (at: number, test: (step: Step, at: number) => boolean) => {
    const end = steps.findIndex((step, later) => later > at && !test(step, later));
    return (end < 0 ? steps.length : end) - at;
  };

  /** Adds old lines that have moved together. Returns how many. */
  function addMoved(at: number): number {
    const { written, nth } = steps[at]!;
    const line = old[nth]!;
    const deeper = written.depth - line.depth;
    const count = countFrom(at, (step, later) => {
      const isNext = !step.isHome && step.nth === nth + later - at;
      return isNext && step.written.depth - old[step.nth]!.depth === deeper;
    });
    const group = steps.slice(at, at + count).map(step => editLine(old[step.nth]!, step.written, editing));
    const others = [
      old.findLast((_, place) => place < nth && homes.has(place)),
      old.find((_, place) => place >= nth + count && homes.has(place)),
    ];
    lines.insert(
      group,
      deeper,
      nextAt(at + count),
      others.flatMap(other => other ?? []),
    );
    return count;
  }

  /** Adds new lines. Returns how many. */
  function addNew(at: number): number {
    const next = nextAt(at);
    const { depth } = steps[at]!.written;
    const joinsTable = isRow(steps[at]!.written) && !beginsTable(steps[at]!);
    const like = joinsTable && rowBeside([lines.last, next ?? start!]);
    if (like) {
      lines.insert([newRow(steps[at]!.written, like)], 0, next);
      return 1;
    }
    const count = countFrom(at, step => {
      const isSameDepth = isItem(step.written) ? step.written.depth === depth : step.written.depth >= depth;
      return step.nth < 0 && isSameDepth;
    });
    const sources = steps.slice(at, at + count).map(step => step.written.source);
    const source = sources.join('\n');
    const [, indent] = /^\n*([^\S\n]*)/.exec(source)!;
    const leaves = newLeaves(source.replace(new RegExp(`^${indent}`, 'gm'), ''), editing);
    const group = linesOf(leaves).map(line => withFormOf(lost.get(line.text), line));
    lines.insert(group, depth, next);
    return count;
  }

  for (let at = 0; at < steps.length;) {
    const { written, nth, isHome } = steps[at]!;
    if (isHome && lines.isAtHome(old[nth]!, beginsTable(steps[at]!))) {
      lines.add(editLine(old[nth]!, written, editing));
      at++;
    } else at += nth < 0 ? addNew(at) : addMoved(at);
  }
  return lines.leaves;
}
