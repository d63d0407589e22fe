// Finds out what an agent has done with each block of a text: kept, corrected or moved it, or written a new one.
import { diffArrays } from 'diff';
import { tickOf, type Block } from './read-page.js';
import { wordsOf } from './words.js';

export interface Origin {
  block: Block;
  /** It still has its place among the others. */
  isHome: boolean;
}
type Test = (old: Block, now: Block) => boolean;

const isLine = ({ type }: Block) => type === 'paragraph' || type === 'heading';
const hasBoxes = ({ blocks }: Block) => blocks.some(item => tickOf(item) !== undefined);
/** A paragraph can become a heading, but not a list. If an agent leaves out all tick boxes of a list, it is a new one. */
const isSameKind: Test = (old, now) => {
  if (old.type === 'list' && now.type === 'list') return !hasBoxes(old) || hasBoxes(now);
  return old.type === now.type || (isLine(old) && isLine(now));
};

const vocabularies = new WeakMap<Block, Set<string>>();
function vocabularyOf(block: Block): Set<string> {
  const text = () => block.signs.replace(/\uE004\w+\uE004|\uE005|\uE002[^\uE002]*\uE002/g, ' ').toLowerCase();
  const words = vocabularies.get(block) ?? new Set(wordsOf(text()).filter(word => /[\p{L}\p{N}]/u.test(word)));
  vocabularies.set(block, words);
  return words;
}
/** Half of the words are the same. Of an item, only its first line counts, as others can have moved there. */
const isAlike: Test = (old, now) => {
  if (!isSameKind(old, now)) return false;
  if (now.type === 'listItem') return isAlike(old.blocks[0]!, now.blocks[0]!);
  const [few, many] = [vocabularyOf(old), vocabularyOf(now)].toSorted((a, b) => a.size - b.size) as [Set<string>, Set<string>];
  const same = [...few].filter(word => many.has(word)).length;
  // Of a block of code, one line may be left.
  return same > 0 && (now.type === 'code' || same * 2 >= few.size);
};

/** With more changes than these, a comparison would take seconds. */
const MOST_CHANGES = 500;
/** The places of what is the same in both lists, in order. */
function sameIn<T>(old: readonly T[], now: readonly T[]): [nth: number, at: number][] {
  let [nth, at] = [0, 0];
  return (diffArrays([...old], [...now], { maxEditLength: MOST_CHANGES }) ?? []).flatMap(({ added, removed, value }) => {
    const [from, to] = [nth, at];
    if (!added) nth += value.length;
    if (!removed) at += value.length;
    return added || removed ? [] : value.map((_, index): [number, number] => [from + index, to + index]);
  });
}

/** The old block of each new one, or undefined if there is none. */
export function originsOf(old: readonly Block[], now: readonly Block[]): (Origin | undefined)[] {
  const origins: (Block | undefined)[] = now.map(() => undefined);
  const free = new Set(old);
  const pair = (at: number, block: Block | undefined) => {
    if (block && free.delete(block)) origins[at] = block;
  };
  const open = () => [...origins.keys()].filter(at => !origins[at]).toReversed();

  for (const [nth, at] of sameIn(
    old.map(({ signs }) => signs),
    now.map(({ signs }) => signs),
  ))
    pair(at, old[nth]);
  // Even a long table can be sorted, so this does not compare each row with each other one.
  const moved = new Map([...free].map(block => [block.signs, block]));
  for (const at of open()) pair(at, moved.get(now[at]!.signs));

  const places = new Map(old.map((block, nth) => [block, nth]));
  for (const test of [isAlike, isSameKind]) {
    const left = open();
    const others = test === isAlike && left.length * free.size <= MOST_CHANGES ** 2 ? free : [];
    for (const at of left) {
      // Most likely, it is the one before that of the next block.
      const next = origins.slice(at).find(Boolean);
      const above = old[(next ? places.get(next)! : old.length) - 1];
      pair(
        at,
        [above, ...others].find(block => block && free.has(block) && test(block, now[at]!)),
      );
    }
  }
  const paired = origins.filter(block => block !== undefined);
  const homes = new Set(
    sameIn(
      old.filter(block => !free.has(block)),
      paired,
    ).map(([, at]) => paired[at]),
  );
  return origins.map(block => block && { block, isHome: homes.has(block) });
}
