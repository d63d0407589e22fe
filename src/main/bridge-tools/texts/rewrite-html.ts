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

/** The collapsed sections that have a title. If it goes, so does the section, or its text would be hidden behind the word "Details". */
const sectionsIn = (leaves: readonly Leaf[]) =>
  new Set(leaves.flatMap(({ path }) => path.filter((_, at) => path[at + 1]?.name === 'summary')));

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
  const rewritten = rewriteLines(linesOf(leaves), markdownLines(markdown), editing);
  const left = sectionsIn(rewritten);
  const lost = new Set([...sectionsIn(leaves)].filter(section => !left.has(section)));
  const html = htmlOf(rewritten.map(leaf => ({ ...leaf, path: leaf.path.filter(element => !lost.has(element)) })));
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
  /** The place of its old line among those that are left, or -1 if the line is new. */
  nth: number;
  /** Whether the old line still stands in order with the others. */
  isHome: boolean;
}

/** Whether a row has a blank line above it, or a rule below. */
const beginsTable = ({ written }: Step) => written.source.includes('\n');

/** `left` has the places of the old lines that are left. */
function stepsOf(written: WrittenLine[], origins: ReturnType<typeof originsOf>, left: number[]): Step[] {
  const steps: Step[] = [];
  for (const [at, line] of written.entries()) {
    const { nth, isHome } = origins[at] ?? { nth: -1, isHome: false };
    const last = steps.at(-1);
    // What stands below the first row only shows that a table begins.
    if (isRule(line) && nth < 0 && last) last.written = { ...last.written, source: `${last.written.source}\n${line.source}` };
    else steps.push({ written: line, nth: left.indexOf(nth), isHome });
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

/** The first of all old lines has no text. */
function rewriteLines(all: Line[], written: WrittenLine[], editing: Editing): Leaf[] {
  const origins = originsOf(all.slice(1), written);
  const left = origins.flatMap(origin => origin?.nth ?? []).toSorted((a, b) => a - b);
  const lost = new Map(all.filter((line, at) => line.text && !left.includes(at - 1)).map(line => [line.text, line]));
  const [start, ...old] = withoutLost(all, nth => left.includes(nth));
  const steps = stepsOf(written, origins, left);
  keepBelow(start!, old, steps);
  const lines = new NewLines(start!, wrapperOf(all.slice(1)));

  const homes = new Set(steps.flatMap(({ nth, isHome }) => (isHome ? old[nth]! : [])));
  const isHome = (line: Line) => homes.has(line);
  /** The next old line that has not moved. */
  const homeBelow = (at: number) => old[steps.find((step, later) => later >= at && step.isHome)?.nth ?? -1];
  /** The step at a place, and those below it that belong to it. */
  const stepsFrom = (at: number, belongs: (step: Step, distance: number) => boolean): Step[] => {
    const end = steps.findIndex((step, later) => later > at && !belongs(step, later - at));
    return steps.slice(at, end < 0 ? undefined : end);
  };

  /** Adds old lines that have moved together. Returns how many. */
  function addMoved(at: number): number {
    const { written, nth } = steps[at]!;
    const deeper = written.depth - old[nth]!.depth;
    const group = stepsFrom(at, (step, distance) => {
      const isNext = !step.isHome && step.nth === nth + distance;
      return isNext && step.written.depth - old[step.nth]!.depth === deeper;
    });
    const edited = group.map(step => editLine(old[step.nth]!, step.written, editing));
    const beside = [old.slice(0, nth).findLast(isHome), old.slice(nth + group.length).find(isHome)];
    lines.insert(
      edited,
      deeper,
      homeBelow(at + group.length),
      beside.filter(line => line !== undefined),
    );
    return group.length;
  }

  /** Adds new lines. Returns how many. */
  function addNew(at: number): number {
    const next = homeBelow(at);
    const { written } = steps[at]!;
    const like = isRow(written) && !beginsTable(steps[at]!) ? rowBeside([lines.last, next ?? start!]) : undefined;
    if (like) {
      lines.insert([newRow(written, like)], 0, next);
      return 1;
    }
    const group = stepsFrom(at, ({ nth, written: { mark, depth } }) => {
      const isSameDepth = isItem({ mark }) ? depth === written.depth : depth >= written.depth;
      return nth < 0 && isSameDepth;
    });
    const source = group.map(step => step.written.source).join('\n');
    const [, indent] = /^\n*([^\S\n]*)/.exec(source)!;
    const leaves = newLeaves(source.replace(new RegExp(`^${indent}`, 'gm'), ''), editing);
    const added = linesOf(leaves).map(line => withFormOf(lost.get(line.text), line));
    lines.insert(added, written.depth, next);
    return group.length;
  }

  for (let at = 0; at < steps.length;) {
    const step = steps[at]!;
    const line = old[step.nth];
    if (!line) at += addNew(at);
    else if (step.isHome && lines.isAtHome(line, beginsTable(step))) {
      lines.add(editLine(line, step.written, editing));
      at++;
    } else at += addMoved(at);
  }
  return lines.leaves;
}
