// Changes words in a line of HTML.
import { diffArrays } from 'diff';
import type { Tag, Word } from './words.js';

/** With more changes than these, a comparison would take seconds. Then all is new. */
const MOST_CHANGES = 2000;

const isWord = ({ text }: Word) => /[\p{L}\p{N}]/u.test(text);

/** Puts the marks of a word inside the elements that agents do not see around some old words: itself, or those in its place. */
function place(word: Word, old: readonly Word[], isNew: boolean, before?: Word): Word {
  const shared = old[0]?.tags.filter(tag => old.every(({ tags }) => tags.some(({ start }) => start === tag.start))) ?? [];
  const isSeen = ({ mark = '' }: Tag) => mark.startsWith('address') || old.some(({ marks }) => marks.includes(mark));
  const left = shared.filter(tag => !isSeen(tag) || word.tags.some(({ mark }) => mark && mark === tag.mark));
  const isMissing = (tag: Tag) => !left.some(({ mark, start }) => (mark ? mark === tag.mark : start === tag.start));
  const more = word.tags.filter(tag => isMissing(tag) && (isNew || word.marks.includes(tag.mark ?? '')));
  // What is added to code or a link belongs to it.
  const known = [before, ...old].flatMap(other => other?.tags ?? []);
  return { ...word, tags: [...left, ...more.map(tag => known.find(({ mark }) => mark && mark === tag.mark) ?? tag)] };
}

/** Words that stay keep the elements that agents do not see, and new ones get those that the words in their place share. */
export function editWords(all: readonly Word[], written: readonly Word[]): Word[] {
  const [old, now] = [all, written].map(words => words.filter(({ text }) => text)) as [Word[], Word[]];
  const end = all.findLastIndex(({ text }) => text) + 1;
  /** What stands behind the last word, such as an empty line. */
  const [rest, tail] = [all.slice(0, end), all.slice(end)];
  const changes = diffArrays(rest, now, { maxEditLength: MOST_CHANGES, comparator: (a, b) => a.text === b.text });
  const parts = changes ?? [...diffArrays(rest, []), ...diffArrays([], now)];
  const result: Word[] = [];
  let gone: Word[] = [];
  let last = old.at(-1);
  for (const { removed, added, count } of parts) {
    const words = rest.splice(0, added ? 0 : count);
    const next = now.splice(0, removed ? 0 : count);
    if (removed) result.push(...words.filter(({ text }) => !text));
    else if (added) {
      // At an end of the line, a new word has only the form that all of it has.
      const neighbours = [last, rest.find(({ text }) => text) ?? old.find(isWord)].filter(word => word !== undefined);
      if (rest.length === 0 && next[0]?.text === '\n') result.push(...tail.splice(0));
      for (const word of next) result.push(place(word, gone.length > 0 ? gone : neighbours, true, result.at(-1)));
    } else {
      for (const [at, word] of words.entries())
        result.push({ ...place(next[at]!, [word], false, result.at(-1)), html: word.html });
      last = words.at(-1) ?? last;
    }
    gone = removed ? words.filter(({ text }) => text) : [];
  }
  return [...result, ...tail];
}
