// Changes words in a line of HTML. All others keep what Markdown does not show, such as their colour or a link to a page.
import { diffArrays } from 'diff';
import { gfmToHtml } from './gfm-to-html.js';
import { blocksIn, leavesOf, sharedBy, textLeaf, wordsOf, type Element, type Leaf, type Path } from './html-leaves.js';
import { isBlank, markOf, piecesOf } from './html-lines.js';
import { isMention } from './mentions.js';

/** With more changes than these, a comparison would take seconds. Then all is new. */
const MOST_CHANGES = 2000;
const compare = (old: string[], now: string[]) =>
  diffArrays(old, now, { maxEditLength: MOST_CHANGES }) ?? [
    { value: old, removed: true, added: false },
    { value: now, removed: false, added: true },
  ];

/** In code, all signs are what they are. */
export function rewordCode(leaves: readonly Leaf[], code: string): Leaf[] {
  const rest = [...leaves];
  let { path } = leaves[0]!;
  const old = leaves.map(({ text }) => text || '\n');
  return compare(old, wordsOf(code)).flatMap(({ value, added, removed }) => {
    if (added) return value.map(word => textLeaf(path, word));
    const same = rest.splice(0, value.length);
    path = same.at(-1)!.path;
    return removed ? [] : same;
  });
}

/** These characters stand for the old words while Markdown is converted. Nobody types them. */
const FIRST_SIGN = 0x100000;
const signOf = (nth: number) => String.fromCodePoint(FIRST_SIGN + nth);
/** Stands beside what is no word, since that decides whether "**" begins or ends bold words. */
const EDGE = '\u237D';

/** The HTML of a line, without a block around it. The sign before it keeps "1. " and "#" from beginning a list or a heading. */
export const inlineLeaves = (line: string): Leaf[] =>
  leavesOf(gfmToHtml(signOf(0) + EDGE + line).replaceAll(EDGE, ''))
    .slice(1)
    .map(leaf => ({ ...leaf, path: leaf.path.slice(1) }));

/** The new line in Markdown, with signs in place of the old words that stay. */
interface Draft {
  markdown: string;
  /** The old word of each sign. */
  kept: Leaf[];
  /** The elements around all words that have gone, by the number of words kept before them. */
  replaced: Path[];
}

function draftOf(leaves: readonly Leaf[], text: string): Draft {
  const draft: Draft = { markdown: '', kept: [], replaced: [] };
  const { kept, replaced } = draft;
  const keep = (leaf: Leaf) => {
    const isWrittenLink = /^https?:/.test(leaf.text) && leaf.path.some(({ name }) => name === 'a');
    if (/^[ \t\r\n]+$/.test(leaf.text)) return ' ';
    // An address alone is a link, too.
    if (isWrittenLink) return leaf.text;
    const sign = signOf(kept.push(leaf));
    return /^(?:[\p{L}\p{M}\p{N}_]|$)/u.test(leaf.text) ? sign : EDGE + sign + EDGE;
  };
  const remove = ({ path }: Leaf) => {
    const around = replaced[kept.length] ?? path;
    replaced[kept.length] = path.slice(0, sharedBy(path, around));
  };

  const pieces = piecesOf(leaves);
  const withoutEscape = (word: string) => word.replace(/^\\(?=.)/, '');
  const old = pieces.map(({ read }) => withoutEscape(read));
  for (const { value, added, removed } of compare(old, ['', ...wordsOf(text).map(withoutEscape)])) {
    if (added) {
      draft.markdown += value.join('');
      continue;
    }
    for (const { read, leaves, unread } of pieces.splice(0, value.length)) {
      if (removed) leaves.forEach(remove);
      else draft.markdown += leaves.map(keep).join('') || read;
      draft.markdown += unread.map(keep).join('');
    }
  }
  return draft;
}

/** A leaf of the new line, and the old word for which it stands. */
interface Converted {
  leaf: Leaf;
  sign: number;
  old: Leaf | undefined;
}

/** The old element for each new one that has the same mark around some of the same words. */
function oldElements(converted: Converted[]): Map<Element, Element> {
  const elements = new Map<Element, Element>();
  for (const { leaf, old } of converted) {
    for (const element of leaf.path) {
      const same = old?.path.find(other => markOf(other) === markOf(element));
      if (same) elements.set(element, same);
    }
  }
  return elements;
}

/** Changes words in a line. The marks of Markdown are then around those words around which they are written. */
export function reword(leaves: readonly Leaf[], text: string, isKnown: (leaf: Leaf) => boolean): Leaf[] {
  const { markdown, kept, replaced } = draftOf(leaves, text);
  const converted = inlineLeaves(markdown)
    .filter(leaf => !isKnown(leaf))
    .map((leaf): Converted => {
      const sign = (leaf.text.codePointAt(0) ?? 0) - FIRST_SIGN;
      return { leaf, sign, old: kept[sign - 1] };
    });
  const elements = oldElements(converted);
  const words = leaves.filter(leaf => !isBlank(leaf));
  const [first, end] = [words[0]!, words.at(-1)!];
  const blocks = first.path.slice(0, blocksIn(first.path));
  /** Of the elements around an old word, those stay that agents do not see. */
  const around = (path: Path, marks: Path): Path => {
    const now = marks.map(element => elements.get(element) ?? element);
    const mention = path.findIndex(isMention);
    const left = path
      .slice(blocks.length, mention < 0 ? undefined : mention)
      .filter(element => !markOf(element) || now.includes(element));
    return [...blocks, ...left, ...now.filter(element => !left.includes(element))];
  };

  let last = 0;
  const changed = converted.map(({ leaf, sign, old }) => {
    if (old) {
      last = sign;
      return { ...old, path: around(old.path, leaf.path) };
    }
    // At an end of the line, a new word has only the form that all of it has.
    const [before, next] = [kept[last - 1] ?? end, kept[last] ?? first];
    const path = replaced[last] ?? before.path.slice(0, sharedBy(before.path, next.path));
    return { ...leaf, path: around(path, leaf.path) };
  });
  return changed.map((leaf, at) => {
    const [before, next] = [changed[at - 1], changed[at + 1]];
    const isBetweenWords = isBlank(leaf) && leaf.text && before && next;
    // It stands in what both words have in common.
    return isBetweenWords ? { ...leaf, path: before.path.slice(0, sharedBy(before.path, next.path)) } : leaf;
  });
}
