// Agents read a page or a description as Markdown, and write all of it again to correct a word. Whatever they have not changed keeps
// its HTML, with all that they did not see: mentions, links to pages, pictures, colours, ticks.
import { isHtml } from '../../contract/html-text.js';
import { gfmToHtml } from './gfm-to-html.js';
import { blocksIn, htmlOf, leavesOf, sharedBy, type Leaf } from './html-leaves.js';
import { isBlank, isBreak, linesOf, listsIn, type Cell, type Line } from './html-lines.js';
import { isSameText, originsOf, type Origin } from './line-origins.js';
import { inFormOfList, isSameBlock, moveTo, placeOf, rowBeside, wrapperOf, type Beside, type Place } from './line-places.js';
import { cellsOf, isCode, isItem, isRow, isRule, markdownLines, tickIn, type WrittenLine } from './markdown-lines.js';
import { inlineLeaves, mentionsIn, reword, rewordCode, withMentions } from './reword.js';
import { hasTickBox, withTick } from './tick-boxes.js';

interface Conversion {
  toHtml: (markdown: string) => string;
  mentions: readonly Leaf[][];
}

/** The new HTML of a text. `toHtml` converts what is new in it. */
export function rewriteHtml(stored: string, markdown: string, toHtml: Conversion['toHtml']): string {
  const leaves = leavesOf(stored);
  const html = htmlOf(rewriteLines(linesOf(leaves), markdownLines(markdown), { toHtml, mentions: mentionsIn(leaves) }));
  return html === htmlOf(leaves) ? stored : html;
}

/** What has no text of its own and still must never be lost with one. */
const isPrecious = ({ text, html }: Leaf) => !text && /^<(?!br|input|wbr|!)/.test(html);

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

function rewriteLines(all: Line[], written: WrittenLine[], conversion: Conversion): Leaf[] {
  const found = originsOf(all.slice(1), written);
  const order = found.flatMap(origin => origin?.nth ?? []).toSorted((a, b) => a - b);
  const [start, ...old] = withoutLost(all, nth => order.includes(nth));
  const now: WrittenLine[] = [];
  const origins: (Origin | undefined)[] = [];
  for (const [at, line] of written.entries()) {
    const origin = found[at];
    const last = now.at(-1);
    // What stands below the first row only shows that a table begins.
    if (isRule(line) && !origin && last) now[now.length - 1] = { ...last, source: `${last.source}\n${line.source}` };
    else {
      now.push(line);
      origins.push(origin && { ...origin, nth: order.indexOf(origin.nth) });
    }
  }
  const lost = new Map(
    all.filter((line, nth) => nth > 0 && !order.includes(nth - 1) && !line.cells).map(line => [line.text, line]),
  );
  const edge = { ...start!, path: wrapperOf(all.slice(1)), after: [] };
  const lines = [start!];

  const besideAt = (at: number): Beside => {
    const home = origins.findIndex((origin, later) => later >= at && origin?.isHome);
    const next = old[origins[home]?.nth ?? -1] ?? edge;
    // A new row never belongs to the table that begins below it.
    const isOther = isRow(next) && beginsTable(now[home]!);
    return [lines.length > 1 ? lines.at(-1)! : edge, isOther ? { ...next, mark: '' } : next];
  };
  const add = (line: Line) => {
    const before = lines.at(-1)!;
    // What follows a list or a table also follows what is added to it.
    const shared = before === start ? 0 : sharedBy(before.path, line.path);
    const isInside = (leaf: Leaf) => sharedBy(leaf.path, before.path) >= shared;
    lines.push({ ...line, after: [...line.after, ...before.after.filter(leaf => !isInside(leaf))] });
    before.after = before.after.filter(isInside);
  };
  /** Adds lines that belong together, so that they keep the blocks around them. */
  const insert = (at: number, group: Line[], deeper: number, shared?: number) => {
    let [first, place]: [Line?, Place?] = [];
    for (const line of group) {
      const beside = besideAt(at);
      if (!first || !place || sharedBy(first.path, line.path) < place.replaced) {
        first = line;
        place = placeOf(line, line.depth + deeper, beside, shared);
      }
      const moved = moveTo(line, place);
      add(shared === undefined && isItem(line) ? inFormOfList(moved, beside) : moved);
    }
  };

  /** Adds one or more lines, and returns how many. */
  function addFrom(at: number): number {
    const written = now[at]!;
    const origin = origins[at];
    const rest = now.slice(at);
    const countWhile = (test: (line: WrittenLine, at: number) => boolean) => {
      const end = rest.findIndex((line, later) => later > 0 && !test(line, at + later));
      return end < 0 ? rest.length : end;
    };
    if (origin) {
      const line = old[origin.nth]!;
      if (origin.isHome && isAtHome(line, written, besideAt(at)[0])) {
        add(editLine(line, written, conversion));
        return 1;
      }
      const deeper = written.depth - line.depth;
      const count = countWhile((later, place) => {
        const { nth, isHome } = origins[place] ?? { nth: -1, isHome: true };
        return !isHome && nth - origin.nth === place - at && later.depth - old[nth]!.depth === deeper;
      });
      const group = old.slice(origin.nth, origin.nth + count).map((line, later) => editLine(line, rest[later]!, conversion));
      const others = [old[origin.nth - 1], old[origin.nth + count]];
      insert(at, group, deeper, Math.max(...others.map(other => sharedBy(other?.path ?? [], line.path))));
      return count;
    }
    const joinsTable = (line: WrittenLine) => isRow(line) && !beginsTable(line) && rowBeside(besideAt(at));
    if (joinsTable(written)) {
      insert(at, [newRow(written)], 0);
      return 1;
    }
    const isAboveRow = isRow(besideAt(at)[1]);
    const count = countWhile(
      (later, place) =>
        !origins[place] &&
        (isItem(later) ? later.depth === written.depth : later.depth >= written.depth) &&
        !(isAboveRow && joinsTable(later)),
    );
    const source = rest
      .slice(0, count)
      .map(line => line.source)
      .join('\n')
      .replace(/^\n+/, '');
    const indent = /^[^\S\n]*/.exec(source)![0];
    const html = conversion.toHtml(source.replace(new RegExp(`^${indent}`, 'gm'), ''));
    const [start, ...group] = linesOf(withMentions(leavesOf(html), conversion.mentions)).map(line =>
      withFormOf(lost.get(line.text), line),
    );
    // A new picture can stand before all new text, or alone.
    lines.at(-1)!.after.push(...moveTo(start!, placeOf(start!, written.depth, besideAt(at))).after);
    insert(at, group, written.depth);
    return count;
  }
  for (let at = 0; at < now.length; at += addFrom(at));

  return lines.flatMap((line, at) => {
    const next = lines[at + 1];
    const needsBreak = at > 0 && next && isSameBlock(line, next) && !isRow(line) && !isBreak(line.leaves.at(-1));
    return [...line.leaves, ...(needsBreak ? [{ path: line.path, text: '', html: '<br>' }] : []), ...line.after];
  });
}

const beginsTable = ({ source }: WrittenLine) => source.includes('\n');

/** Whether an old line is still in the item or table in which it stood. */
function isAtHome({ mark, path }: Line, written: WrittenLine, before: Line): boolean {
  if (isRow({ mark }) && isRow(before) && !beginsTable(written)) return before.path.at(-3) === path.at(-3);
  const item = path[(listsIn(path).at(isItem({ mark }) ? -2 : -1) ?? -2) + 1];
  return item?.name !== 'li' || before.path.includes(item);
}

/** If only the mark of a line has changed, as from "-" to "1.", its words keep their form. */
const withFormOf = (old: Line | undefined, line: Line): Line => {
  if (!old || isCode(line)) return line;
  const words = old.leaves.filter(leaf => !isPrecious(leaf) && !isBreak(leaf));
  return { ...line, leaves: words.map(leaf => ({ ...leaf, path: [...line.path, ...leaf.path.slice(blocksIn(leaf.path))] })) };
};

function editLine(line: Line, written: WrittenLine, conversion: Conversion): Line {
  const isSame = isSameText(line, written);
  const hasBox = tickIn(line) !== undefined;
  const tick = tickIn(written) ?? (isSame ? undefined : false);
  if (hasBox && tick !== undefined && tick !== tickIn(line)) {
    const { path } = line.leaves.find(leaf => !isBlank(leaf))!;
    for (const element of path.filter(hasTickBox)) element.start = withTick(element.start, tick);
  }
  if (isSame) return line;
  if (line.cells) return { ...line, leaves: editCells(line.cells, cellsOf(line.text), cellsOf(written.text), conversion) };
  const end = isBreak(line.leaves.at(-1)) ? -1 : undefined;
  // People also type "[ ]" in an item, or "1." in a paragraph.
  const typed = line.mark ? !hasBox && /\[.\] /.exec(written.mark)?.[0] : written.mark;
  const text = (typed || '') + written.text;
  const leaves = (isCode(line) ? rewordCode : reword)(line.leaves.slice(0, end), text);
  return { ...line, leaves: [...withMentions(leaves, conversion.mentions), ...(end ? line.leaves.slice(end) : [])] };
}

function editCells(cells: Cell[], old: string[], now: string[], conversion: Conversion): Leaf[] {
  const asLine = (text: string) => ({ mark: '', depth: 0, text });
  // If there are as many cells as before, each has only changed.
  const origins =
    now.length === cells.length ? cells : originsOf(old.map(asLine), now.map(asLine)).map(origin => cells[origin?.nth ?? -1]);
  return now.flatMap((text, at) => {
    const cell = origins[at];
    const { path } = cell ?? cells[at] ?? cells.at(-1)!;
    if (!cell) return newCell(text, path.at(-1)!.name).map(leaf => ({ ...leaf, path: [...path.slice(0, -1), ...leaf.path] }));
    const lines = markdownLines(text.replace(/<br ?\/?>/g, '\n').replaceAll('\\|', '|'));
    const isEmpty = cell.lines.length === 1;
    const leaves = isEmpty
      ? [...cell.lines[0]!.after.filter(isPrecious), ...inlineLeaves(text)]
      : rewriteLines(cell.lines, lines, conversion);
    return leaves.length > 0 ? leaves.map(leaf => ({ ...leaf, path: [...path, ...leaf.path] })) : [{ path, text: '', html: '' }];
  });
}

function newCell(text: string, name: string): Leaf[] {
  const cell = { name, start: `<${name}>` };
  const leaves = inlineLeaves(text.replaceAll('\\|', '|'));
  return leaves.length > 0
    ? leaves.map(leaf => ({ ...leaf, path: [cell, ...leaf.path] }))
    : [{ path: [cell], text: '', html: '' }];
}

function newRow(written: WrittenLine): Line {
  const row = { name: 'tr', start: '<tr>' };
  const cells = cellsOf(written.text).flatMap(text => newCell(text, 'td'));
  return { ...written, path: [row], leaves: cells.map(leaf => ({ ...leaf, path: [row, ...leaf.path] })), after: [] };
}

const PICTURE = /<img\b(?:"[^"]*"|'[^']*'|[^"'<>])*>/gi;

/** An agent's new text as the app shows it, which takes Markdown with a tag, such as "<br>" in a table, for HTML. */
export const newText = (text: string): string =>
  isHtml(text) && !text.trimStart().startsWith('<') && markdownLines(text).some(({ mark }) => mark) ? gfmToHtml(text) : text;

/** An agent's new description or comment, as HTML if the old one is. Agents do not see pictures, so missing ones are added at its end. */
export function rewriteText(stored: string | null | undefined, text: string): string {
  if (!stored || !isHtml(stored)) return newText(text);
  if (!isHtml(text) || !text.trimStart().startsWith('<')) return rewriteHtml(stored, text, gfmToHtml);
  const missing = stored.match(PICTURE)?.filter(picture => !text.includes(picture)) ?? [];
  return missing.length > 0 ? `${text}<p>${missing.join('<br>')}</p>` : text;
}
