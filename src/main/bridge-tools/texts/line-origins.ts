// Finds out what an agent has done with each line of a text: kept, corrected or moved it, or written a new one.
import { diffArrays } from 'diff';
import { wordsOf } from './html-leaves.js';
import type { Line } from './html-lines.js';
import { isCode, isItem, isRow, markdownLines } from './markdown-lines.js';

export interface Origin {
  /** The place of the old line. */
  nth: number;
  /** It still has its place among the others. */
  isHome: boolean;
}

type Readable = Pick<Line, 'mark' | 'text' | 'depth' | 'isQuote'>;

/** Steps are counted again, so their numbers do not matter, and an item is the same whether it is ticked or not. */
const withoutState = (line: string) => line.replace(/^\d+(?=\. )/, '1').replace(/(?<=^\S+ )\[[ xX]\] /, '');

const readingOf = (line: Readable): string =>
  isCode(line)
    ? line.text
    : withoutState(line.mark + line.text)
        .replace(/\s+/g, ' ')
        .trim();

export const isSameText = (line: Readable, written: Readable) => readingOf(line) === readingOf(written);

/** What two lines are compared by. */
function describe(line: Readable) {
  // People also type "- a" where there is no list.
  const [written = line] = line.mark ? [] : markdownLines(line.text);
  const words = wordsOf(written.text.toLowerCase()).filter(word => /[\p{L}\p{N}]/u.test(word));
  return {
    isQuote: line.isQuote || written.isQuote,
    reading: readingOf(line),
    kind: withoutState(written.mark),
    depth: isItem(written) ? line.depth : 0,
    words: new Set([...words, ...(isCode(line) ? line.text.split('\n') : [])]),
  };
}

type Description = ReturnType<typeof describe>;
type Test = (old: Description, now: Description) => boolean;

/** Agents may leave out the mark of a quote, but if they write a new one, they mean it. */
const isSameKind: Test = (old, now) => old.kind === now.kind && Boolean(old.isQuote || !now.isQuote);
const isSame: Test = (old, now) => old.reading === now.reading && isSameKind(old, now);
const isAlike: Test = (old, now) => {
  const same = [...old.words].filter(word => now.words.has(word));
  // Of a block of code, one line may be left.
  return isSameKind(old, now) && (same.length * 2 >= old.words.size || same.some(word => word.includes(' ')));
};
const areRows: Test = (old, now) => isRow({ mark: old.kind }) && isSameKind(old, now);

/** With more changes than these, a comparison would take seconds. */
const MOST_CHANGES = 500;

/** The old line of each new one, or undefined if there is none. */
export function originsOf(old: readonly Readable[], now: readonly Readable[]): (Origin | undefined)[] {
  const [before, after] = [old.map(describe), now.map(describe)];
  const origins: (Origin | undefined)[] = now.map(() => undefined);
  const free = new Set(old.keys());
  const pair = (nth: number, at: number, isHome: boolean) => {
    origins[at] = { nth, isHome };
    free.delete(nth);
  };

  /** Pairs lines between those that are paired already, so that they keep their order. */
  const pairInOrder = (test: Test, needsSameCount = false) => {
    let [nth, at] = [0, 0];
    for (const home of [...[...origins.keys()].filter(place => origins[place]?.isHome), now.length]) {
      const end = origins[home]?.nth ?? old.length;
      const lines = [...old.keys()].slice(nth, end).filter(line => free.has(line));
      const places = [...now.keys()].slice(at, home).filter(place => !origins[place]);
      [nth, at] = [end + 1, home + 1];
      if (lines.length === 0 || places.length === 0 || (needsSameCount && lines.length !== places.length)) continue;
      const comparator = (line: number, place: number) =>
        before[line]!.depth === after[place]!.depth && test(before[line]!, after[place]!);
      for (const { added, removed, count } of diffArrays(lines, places, { comparator, maxEditLength: MOST_CHANGES }) ?? []) {
        const oldLines = added ? [] : lines.splice(0, count);
        const newLines = removed ? [] : places.splice(0, count);
        if (!removed) for (const [index, line] of oldLines.entries()) pair(line, newLines[index]!, true);
      }
    }
  };
  /** Pairs the lines that have moved and changed. */
  const pairAnywhere = () => {
    const places = [...now.keys()].filter(at => !origins[at]);
    if (places.length * free.size > MOST_CHANGES ** 2) return;
    for (const at of places) {
      const nth = [...free].find(line => isAlike(before[line]!, after[at]!));
      if (nth !== undefined) pair(nth, at, false);
    }
  };

  pairInOrder(isSame);
  // Even a long table can be sorted, so this does not compare each line with each other one.
  const moved = new Map([...free].toReversed().map(nth => [before[nth]!.reading, nth]));
  for (const [at, line] of after.entries()) {
    const nth = origins[at] ? undefined : moved.get(line.reading);
    if (nth !== undefined && free.has(nth) && isSame(before[nth]!, line)) pair(nth, at, false);
  }
  pairInOrder(isAlike);
  pairAnywhere();
  // All words are new, as in a translation. A row without any old word is still a row of that table.
  pairInOrder(areRows);
  pairInOrder(isSameKind, true);
  return origins;
}
