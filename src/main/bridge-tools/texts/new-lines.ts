// Puts a text together again, from lines that stay, lines that have moved and new ones.
import { sharedBy, type Leaf, type Path } from './html-leaves.js';
import { isBreak, listsIn, type Line } from './html-lines.js';
import { inFormOf, isSameBlock, itemLike, moveTo, placeOf, type Place } from './line-places.js';
import { isItem, isRow } from './markdown-lines.js';

/** How many blocks of a line are also around others. A single tab cannot stand outside its group. */
function sharedWith(others: readonly Line[], { path }: Line): number {
  const shared = Math.max(0, ...others.map(other => sharedBy(other.path, path)));
  return path[shared - 1]?.start.includes('wkd-tabs') ? shared + 1 : shared;
}

export class NewLines {
  readonly #edge: Line;
  readonly #lines: Line[];

  /** `start` has what stands before all text, and `wrapper` is what stands around it. */
  constructor(start: Line, wrapper: Path) {
    this.#edge = { ...start, path: wrapper, after: [] };
    this.#lines = [start];
  }

  get last(): Line {
    return this.#lines.length > 1 ? this.#lines.at(-1)! : this.#edge;
  }

  /** Whether an old line would still stand in the same item, or in the same table unless it begins one. */
  isAtHome({ mark, path }: Line, beginsTable: boolean): boolean {
    if (isRow({ mark }) && isRow(this.last) && !beginsTable) return this.last.path.at(-3) === path.at(-3);
    const item = path[(listsIn(path).at(isItem({ mark }) ? -2 : -1) ?? -2) + 1];
    return item?.name !== 'li' || this.last.path.includes(item);
  }

  add(line: Line): void {
    const before = this.#lines.at(-1)!;
    // What follows a list or a table also follows what is added to it.
    const shared = sharedBy(before.path, line.path);
    const isInside = (leaf: Leaf) => sharedBy(leaf.path, before.path) >= shared;
    this.#lines.push({ ...line, after: [...line.after, ...before.after.filter(leaf => !isInside(leaf))] });
    before.after = before.after.filter(isInside);
  }

  /**
   * Adds lines that belong together, so that they keep the blocks around them. `next` is the old line that stays below them, and
   * `left` are the lines beside which they stood. New lines have none.
   */
  insert(lines: readonly Line[], deeper: number, next = this.#edge, left?: readonly Line[]): void {
    let [first, place]: [Line?, Place?] = [];
    for (const line of lines) {
      const beside = [this.last, next] as const;
      if (line.leaves.length === 0) {
        // A picture can stand before all new text, or alone.
        this.#lines.at(-1)!.after.push(...moveTo(line, placeOf(line, deeper, beside)).after);
        continue;
      }
      if (!first || !place || sharedBy(first.path, line.path) < place.replaced) {
        first = line;
        place = placeOf(line, line.depth + deeper, beside, left && sharedWith(left, line));
      }
      const moved = moveTo(line, place);
      const like = !left && isItem(line) ? itemLike(moved, [...this.#lines, next]) : undefined;
      this.add(like ? inFormOf(like, moved) : moved);
    }
  }

  get leaves(): Leaf[] {
    return this.#lines.flatMap((line, at) => {
      const next = this.#lines[at + 1];
      const needsBreak = at > 0 && next && isSameBlock(line, next) && !isBreak(line.leaves.at(-1));
      return [...line.leaves, ...(needsBreak ? [{ path: line.path, text: '', html: '<br>' }] : []), ...line.after];
    });
  }
}
