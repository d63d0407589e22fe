// Changes words in a line of HTML. All others keep what Markdown does not show, such as their colour or a link to a page.
import { diffArrays } from 'diff';
import { gfmToHtml } from './gfm-to-html.js';
import { blocksIn, leavesOf, sharedBy, textLeaf, wordsOf, type Element, type Leaf, type Path } from './html-leaves.js';
import { markOf, piecesOf } from './html-lines.js';

/** Stands for the words of the old line while Markdown is converted. Nobody types these characters. */
const FIRST_SIGN = 0x100000;
const signOf = (nth: number) => String.fromCodePoint(FIRST_SIGN + nth);
/** Whether "**" begins or ends bold words depends on the signs beside it. */
const EDGE = '\u{1D800}';
/** The first sign stands before all text, so that "1. " or "#" in it begins no list and no heading. */
const convert = (line: string) =>
  leavesOf(gfmToHtml(signOf(0) + line).replaceAll(EDGE, ''))
    .slice(1)
    .map(leaf => ({ ...leaf, path: leaf.path.slice(1) }));

/** The HTML of a new line, without a block around it. */
export const inlineLeaves = (line: string): Leaf[] => convert(line);

/** Links that Markdown does not show belong to their words only, and mentions to all of theirs. */
const isMention = ({ start }: Element) => /mention/i.test(start);
const isBound = (element: Element) => isMention(element) || (element.name === 'a' && !markOf(element));

/** With more changes than these, a comparison would take seconds. */
const MOST_CHANGES = 2000;

const isBlank = (text: string) => text.trim() === '';

export function reword(leaves: readonly Leaf[], text: string, isCode: boolean): Leaf[] {
  const pieces = isCode
    ? [{ read: '', unread: [] as Leaf[] }, ...leaves.map(leaf => ({ read: leaf.text || '\n', leaf, unread: [] as Leaf[] }))]
    : piecesOf(leaves);
  const oldWords = pieces.slice(1).map(({ read }) => (isCode || !isBlank(read) ? read : ' '));
  const newWords = wordsOf(text).map(word => (isCode || !isBlank(word) ? word : ' '));
  const changes = diffArrays(oldWords, newWords, { maxEditLength: MOST_CHANGES }) ?? [
    { value: oldWords, removed: true, added: false },
    { value: newWords, removed: false, added: true },
  ];
  const kept: Leaf[] = [];
  const keep = (leaf: Leaf) => {
    if (!isCode && /^\s$/.test(leaf.text) && leaf.text !== '\u00a0') return ' ';
    const sign = signOf(kept.push(leaf));
    return isCode || /[\p{L}\p{M}\p{N}_]/u.test(leaf.text) || !leaf.text ? sign : EDGE + sign + EDGE;
  };
  /** The old words that have been replaced behind each kept one. */
  const replaced: Leaf[][] = [];
  let line = pieces[0]!.unread.map(keep).join('');
  let at = 1;
  for (const { value, added, removed } of changes) {
    if (added) {
      line += value.join('');
      continue;
    }
    for (const read of value) {
      const { leaf, unread } = pieces[at++]!;
      if (removed && leaf && !isBlank(leaf.text)) (replaced[kept.length] ??= []).push(leaf);
      if (!removed) line += leaf ? keep(leaf) : read;
      line += unread.map(keep).join('');
    }
  }

  const isKept = new Set(kept);
  const withoutBlanks = text.replace(/[\s*]/g, '');
  const isWhole = (words: Leaf[]) =>
    words.every(word => isKept.has(word)) && withoutBlanks.includes(words.map(word => word.text).join(''));
  const lost = new Set(
    [...new Set(leaves.flatMap(leaf => leaf.path))].filter(isBound).filter(element => {
      const words = leaves.filter(leaf => !isBlank(leaf.text) && leaf.path.includes(element));
      return isMention(element) ? !isWhole(words) : !words.some(word => isKept.has(word));
    }),
  );
  const blocks = leaves.find(leaf => !isBlank(leaf.text))!.path;
  const outside = blocks.slice(0, blocksIn(blocks));
  /** The elements around a word: those that it had, with the marks that it has now. */
  const around = (path: Path, marks: Path): Path => {
    const inner = path.slice(outside.length).filter(element => !lost.has(element));
    if (isCode) return [...outside, ...inner];
    const isLink = ({ name }: Element) => name === 'a';
    const isMarked = (element: Element, by: Path) => by.some(mark => markOf(mark) === markOf(element));
    return [
      ...outside,
      ...inner.filter(element => (markOf(element) ? isMarked(element, marks) : !(isLink(element) && marks.some(isLink)))),
      ...marks.filter(mark => !isMarked(mark, inner)),
    ];
  };
  const converted = isCode ? wordsOf(line).map(word => textLeaf([], word)) : convert(line);
  let last = 0;
  let words = 0;
  return converted.map(leaf => {
    const nth = (leaf.text.codePointAt(0) ?? 0) - FIRST_SIGN;
    const old = kept[nth - 1];
    if (old) {
      [last, words] = [nth, 0];
      return { ...old, path: around(old.path, leaf.path) };
    }
    const instead = replaced[last] ?? [];
    const [before, next] = [kept[last - 1]?.path, kept[last]?.path];
    const free = (path: Path = []) => path.filter(element => !isBound(element));
    const path =
      instead[Math.min(words, instead.length - 1)]?.path ??
      (before && next ? before.slice(0, sharedBy(before, next)) : free(before ?? next));
    if (!isBlank(leaf.text)) words++;
    return { ...leaf, path: around(path, leaf.path) };
  });
}
