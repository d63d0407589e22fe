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
const isSameKind: Test = (old, now) =>
  old.type === 'list' && now.type === 'list'
    ? !hasBoxes(old) || hasBoxes(now)
    : old.type === now.type || (isLine(old) && isLine(now));
const isEqual: Test = (old, now) => old.signs === now.signs;

const vocabularies = new WeakMap<Block, Set<string>>();
function vocabularyOf(block: Block): Set<string> {
  const known = vocabularies.get(block);
  if (known) return known;
  const text = block.signs.replace(/\uE004\w+\uE004|\uE005|\uE002[^\uE002]*\uE002/g, ' ').toLowerCase();
  const words = new Set(wordsOf(text).filter(word => /[\p{L}\p{N}]/u.test(word)));
  vocabularies.set(block, words);
  return words;
}
/** Half of the words are the same. Of an item, only its first line counts, as others can have moved there. */
const isAlike: Test = (old, now) => {
  if (!isSameKind(old, now)) return false;
  if (now.type === 'listItem') return isAlike(old.blocks[0]!, now.blocks[0]!);
  const [few, many] = [vocabularyOf(old), vocabularyOf(now)].toSorted((a, b) => a.size - b.size) as [Set<string>, Set<string>];
  let same = 0;
  for (const word of few) same += Number(many.has(word));
  // Of a block of code, one line may be left.
  return same > 0 && (now.type === 'code' || same * 2 >= few.size);
};

/** With more changes than these, a comparison would take seconds. */
const MOST_CHANGES = 500;

/** The old block of each new one, or undefined if there is none. */
export function originsOf(old: readonly Block[], now: readonly Block[]): (Origin | undefined)[] {
  const origins: (Origin | undefined)[] = now.map(() => undefined);
  const free = new Set(old);
  const pair = (block: Block, at: number, isHome: boolean) => {
    origins[at] = { block, isHome };
    free.delete(block);
  };

  /** Pairs blocks between those that are paired already, so that they keep their order. */
  const pairInOrder = (test: Test, needsSameCount = false) => {
    let [from, start] = [0, 0];
    for (const end of [...[...origins.keys()].filter(at => origins[at]?.isHome), now.length]) {
      const home = origins[end]?.block;
      const to = home ? old.indexOf(home, from) : old.length;
      const blocks = old
        .slice(from, to)
        .filter(block => free.has(block))
        .toReversed();
      const places = Array.from(now.slice(start, end), (_, nth) => start + nth)
        .filter(at => !origins[at])
        .toReversed();
      [from, start] = [to + 1, end + 1];
      if (blocks.length === 0 || places.length === 0 || (needsSameCount && blocks.length !== places.length)) continue;
      const comparator = (block: Block | number, at: Block | number) => test(block as Block, now[at as number]!);
      const parts = diffArrays<Block | number>(blocks, places, { comparator, maxEditLength: MOST_CHANGES }) ?? [];
      for (const { added, removed, count } of parts) {
        const olds = added ? [] : blocks.splice(0, count);
        const news = removed ? [] : places.splice(0, count);
        if (!removed && !added) for (const [nth, block] of olds.entries()) pair(block, news[nth]!, true);
      }
    }
  };

  pairInOrder(isEqual);
  // Even a long table can be sorted, so this does not compare each row with each other one.
  const moved = new Map([...free].toReversed().map(block => [block.signs, block]));
  for (const [at, block] of now.entries()) {
    const same = origins[at] ? undefined : moved.get(block.signs);
    if (same && free.has(same)) pair(same, at, false);
  }
  pairInOrder(isAlike);
  const places = [...now.keys()].filter(at => !origins[at]);
  if (places.length * free.size <= MOST_CHANGES ** 2)
    for (const at of places) {
      const alike = [...free].find(block => isAlike(block, now[at]!));
      if (alike) pair(alike, at, false);
    }
  // All words are new, as in a translation.
  pairInOrder(isSameKind, true);
  return origins;
}
