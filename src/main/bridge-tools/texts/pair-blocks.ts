// Finds out what an agent has done with each block of a text: kept, corrected or moved it, or written a new one.
import { diffArrays } from 'diff';
import { tickOf, type Block } from './read-page.js';
import { wordsOf } from './words.js';

type Test = (old: Block, now: Block) => boolean;

const hasTypedWords = ({ words }: Block) => words.some(({ text, isMarkdown }) => text && !isMarkdown);
/** A paragraph can become a heading, but not a list or a picture. */
const kindOf = (block: Block) => (/^(?:paragraph|heading)$/.test(block.type) && hasTypedWords(block) ? 'text' : block.type);
const hasBoxes = ({ blocks }: Block) => blocks.some(item => tickOf(item) !== undefined);
/** If an agent leaves out all tick boxes of a list, it is a new one. */
const isSameKind: Test = (old, now) => kindOf(old) === kindOf(now) && (!hasBoxes(old) || hasBoxes(now));

const vocabularies = new WeakMap<Block, Set<string>>();
function vocabularyOf(block: Block): Set<string> {
  const words = () => wordsOf(block.signs.replace(/\uE004\w+\uE004|\uE002[^\uE002]*\uE002/g, ' ').toLowerCase());
  const known = vocabularies.get(block) ?? new Set(words().filter(word => /[\p{L}\p{N}]/u.test(word)));
  vocabularies.set(block, known);
  return known;
}
/** Half of the words are the same. */
const isAlike: Test = (old, now) => {
  const [few, many] = [vocabularyOf(old), vocabularyOf(now)].toSorted((a, b) => a.size - b.size) as [Set<string>, Set<string>];
  const same = [...few].filter(word => many.has(word)).length;
  // Of a block of code, one line may be left.
  return same > 0 && isSameKind(old, now) && (now.type === 'code' || same * 2 >= few.size);
};
/** Other lines can have moved into an item or a section, so the first one counts more. */
const beginsAlike: Test = (old, now) =>
  /^(?:listItem|details)$/.test(now.type) && old.type === now.type && isAlike(old.blocks[0]!, now.blocks[0]!);

/** With more changes than these, a comparison would take seconds. */
const MOST_CHANGES = 500;

/** The old block of each new one, or undefined if there is none. Those at home still have their places among the others. */
export function originsOf(old: readonly Block[], now: readonly Block[]) {
  // Cells do not change places only because they share a word, or have none.
  const isRow = now[0]?.type === 'tableCell' && old.length === now.length;
  const origins = now.map(({ signs }, at) => (isRow && old[at]!.signs === signs ? old[at] : undefined));
  const free = new Set(old.filter((block, at) => block !== origins[at]));
  const places = new Map(old.map((block, nth) => [block, nth]));
  /** Most likely, it is the one before that of the next block. */
  const likely = (at: number) => old[isRow ? at : (places.get(origins.slice(at).find(Boolean)!) ?? old.length) - 1];
  /** A cell that spans rows stays in its column. */
  const isEqual: Test = ({ signs, span }, { signs: written }) => signs === written && !(isRow && span);

  for (const test of [isEqual, beginsAlike, isAlike, isSameKind]) {
    const open = [...origins.keys()].filter(at => !origins[at]).toReversed();
    const canMove = test !== isSameKind && !isRow && open.length * free.size <= MOST_CHANGES ** 2;
    const others = canMove || test === isEqual ? [...free].toReversed() : [];
    for (const at of open) {
      const fits = (block?: Block) => block && free.has(block) && test(block, now[at]!);
      origins[at] = [likely(at)].find(fits) ?? others.find(fits);
      free.delete(origins[at]!);
    }
  }
  const [left, paired] = [old.filter(block => !free.has(block)), origins.filter(block => block !== undefined)];
  const parts = diffArrays(left, paired, { maxEditLength: MOST_CHANGES }) ?? [];
  const atHome = new Set<Block | undefined>(parts.flatMap(({ added, removed, value }) => (added || removed ? [] : value)));
  return { origins, atHome, gone: free };
}
