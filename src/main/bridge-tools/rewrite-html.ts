// Agents read a page or a description as Markdown, and write all of it again to correct a word. Whatever they have not changed keeps
// its HTML, with all that they did not see: mentions, links to pages, pictures, colours, ticks.
import { isHtml } from '../../contract/html-text.js';
import { gfmToHtml } from './gfm-to-html.js';
import { htmlOf, leavesOf, sharedBy, type Leaf } from './html-leaves.js';
import { isBreak, linesOf, listsIn, type Cell, type Line } from './html-lines.js';
import { htmlToMarkdown } from './html-to-markdown.js';
import { isSameText, originsOf } from './line-origins.js';
import { inFormOfList, isSameBlock, moveTo, placeOf, rowBeside, wrapperOf, type Beside, type Place } from './line-places.js';
import { cellsOf, isCode, isItem, isRow, isRule, markdownLines, type WrittenLine } from './markdown-lines.js';
import { inlineLeaves, reword } from './reword.js';

type ToHtml = (markdown: string) => string;

/** The new HTML of a text. `toHtml` converts what is new in it. */
export function rewriteHtml(stored: string, markdown: string, toHtml: ToHtml): string {
  const leaves = leavesOf(stored);
  const html = htmlOf(rewriteLines(linesOf(leaves), markdownLines(markdown), toHtml));
  return html === htmlOf(leaves) ? stored : html;
}

/** What has no text of its own and still must never be lost with one. */
const isPrecious = ({ text, html }: Leaf) => !text && /^<(?!br|input|wbr|!)/.test(html);

/** Returns the lines that are left. What cannot be read follows the line before it, and outlives the one that contained it. */
function withoutLost([start, ...old]: Line[], kept: ReadonlySet<number | undefined>): Line[] {
  const lines = [{ ...start! }];
  for (const [nth, line] of old.entries()) {
    const last = lines.at(-1)!;
    const isOutside = (leaf: Leaf) => sharedBy(leaf.path, line.path) < line.path.length;
    if (kept.has(nth)) lines.push({ ...line });
    else
      last.after = [
        ...last.after,
        ...line.leaves.filter(isPrecious),
        ...line.after.filter(leaf => isPrecious(leaf) || isOutside(leaf)),
      ];
  }
  return lines;
}

function rewriteLines(old: Line[], now: WrittenLine[], toHtml: ToHtml): Leaf[] {
  const origins = originsOf(old.slice(1), now);
  const order = origins.flatMap(origin => origin?.nth ?? []).toSorted((a, b) => a - b);
  const [start, ...left] = withoutLost(old, new Set(order));
  const placeIn = (at: number) => (origins[at] ? order.indexOf(origins[at].nth) : -1);
  const edge = { ...start!, path: wrapperOf(old.slice(1)), after: [] };
  const lines = [start!];

  const add = (line: Line) => {
    const before = lines.at(-1)!;
    // What follows a list or a table also follows what is added to it.
    const shared = before === start ? 0 : sharedBy(before.path, line.path);
    const isInside = (leaf: Leaf) => sharedBy(leaf.path, before.path) >= shared;
    lines.push({ ...line, after: [...line.after, ...before.after.filter(leaf => !isInside(leaf))] });
    before.after = before.after.filter(isInside);
  };
  const besideAt = (at: number): Beside => {
    const next = now.findIndex((_, later) => later >= at && origins[later]?.isHome);
    return [lines.length > 1 ? lines.at(-1)! : edge, left[placeIn(next)] ?? edge];
  };
  /** Adds lines that belong together, so that they keep the blocks around them. */
  const insert = (group: Line[], at: number, deeper: number, shared?: number) => {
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
  const edited = (at: number) => editLine(left[placeIn(at)]!, now[at]!, toHtml);
  /** Whether a line still stands in the item in which it stood. */
  const isAtHome = (at: number) => {
    if (!origins[at]?.isHome) return false;
    const line = left[placeIn(at)]!;
    const item = line.path[(listsIn(line.path).at(isItem(line) ? -2 : -1) ?? -2) + 1];
    return item?.name !== 'li' || besideAt(at)[0].path.includes(item);
  };

  for (let at = 0; at < now.length; at++) {
    const { depth } = now[at]!;
    const nth = placeIn(at);
    let end = at + 1;
    if (isAtHome(at)) add(edited(at));
    else if (nth >= 0) {
      const deeper = depth - left[nth]!.depth;
      const follows = (later: number) =>
        placeIn(later) === nth + later - at &&
        !origins[later]?.isHome &&
        now[later]!.depth - left[placeIn(later)]!.depth === deeper;
      while (end < now.length && follows(end)) end++;
      const others = [left[nth - 1], left[nth + end - at]].map(other => sharedBy(other?.path ?? [], left[nth]!.path));
      insert(
        now.slice(at, end).map((_, later) => edited(at + later)),
        at,
        deeper,
        Math.max(...others),
      );
    } else if (!isRule(now[at]!)) {
      const joinsTable = (line: WrittenLine) => isRow(line) && !line.source.startsWith('\n') && rowBeside(besideAt(at));
      if (joinsTable(now[at]!)) {
        insert([newRow(now[at]!)], at, 0);
        continue;
      }
      while (end < now.length && !origins[end] && now[end]!.depth >= depth && !(isRow(besideAt(end)[1]) && joinsTable(now[end]!)))
        end++;
      const source = now
        .slice(at, end)
        .map(line => line.source)
        .join('\n')
        .replace(/^\n+/, '');
      const indent = /^[^\S\n]*/.exec(source)![0];
      const html = toHtml(source.replace(new RegExp(`^${indent}`, 'gm'), ''));
      insert(linesOf(leavesOf(html)).slice(1), at, depth);
    }
    at = end - 1;
  }

  return lines.flatMap((line, at) => {
    const next = lines[at + 1];
    const needsBreak = at > 0 && next && isSameBlock(line, next) && !isRow(line) && !isBreak(line.leaves.at(-1));
    return [...line.leaves, ...(needsBreak ? [{ path: line.path, text: '', html: '<br>' }] : []), ...line.after];
  });
}

function editLine(line: Line, written: WrittenLine, toHtml: ToHtml): Line {
  if (isSameText(line, written)) return line;
  if (line.cells) return { ...line, leaves: editCells(line.cells, cellsOf(written.text), toHtml) };
  const end = isBreak(line.leaves.at(-1)) ? -1 : undefined;
  const leaves = reword(line.leaves.slice(0, end), written.text, isCode(line));
  return { ...line, leaves: [...leaves, ...(end ? line.leaves.slice(end) : [])] };
}

function editCells(cells: Cell[], now: string[], toHtml: ToHtml): Leaf[] {
  const asLine = (text: string) => ({ mark: '', depth: 0, text });
  const old = cells.map(({ lines }) =>
    asLine(
      lines
        .slice(1)
        .map(({ text }) => text)
        .join('<br>'),
    ),
  );
  // If there are as many cells as before, each has only changed.
  const origins = now.length === cells.length ? cells : originsOf(old, now.map(asLine)).map(origin => cells[origin?.nth ?? -1]);
  return now.flatMap((text, at) => {
    const cell = origins[at];
    const { path } = cell ?? cells[at] ?? cells.at(-1)!;
    if (!cell) return newCell(text, path.at(-1)!.name).map(leaf => ({ ...leaf, path: [...path.slice(0, -1), ...leaf.path] }));
    const lines = markdownLines(text.replace(/<br ?\/?>/g, '\n').replaceAll('\\|', '|'));
    const isEmpty = cell.lines.length === 1;
    const leaves = isEmpty
      ? [...cell.lines[0]!.after.filter(isPrecious), ...inlineLeaves(text)]
      : rewriteLines(cell.lines, lines, toHtml);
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

/** An agent's new description or comment, as HTML if the old one is. Agents do not see pictures, so missing ones are added at its end. */
export function rewriteText(stored: string | null | undefined, text: string): string {
  if (!stored || !isHtml(stored)) return text;
  // Markdown that speaks of tags can look like HTML, but does not begin with one.
  const isMarkdown = !isHtml(text) || (isHtml(htmlToMarkdown(stored)) && !text.startsWith('<'));
  if (isMarkdown) return rewriteHtml(stored, text, gfmToHtml);
  const missing = stored.match(PICTURE)?.filter(picture => !text.includes(picture)) ?? [];
  return missing.length > 0 ? `${text}<p>${missing.join('<br>')}</p>` : text;
}
