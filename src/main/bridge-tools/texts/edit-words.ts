// Changes words in a line of HTML.
import { diffArrays } from 'diff';
import { sharedBy, type Tag, type Word } from './words.js';

/** With more changes than these, a comparison would take seconds. Then all is new. */
const MOST_CHANGES = 2000;

const textsOf = (words: readonly Word[]) => words.map(({ text }) => text);
const has = ({ tags }: Word, mark: string | undefined) => mark !== undefined && tags.some(tag => tag.mark === mark);
const isSeen = ({ marks }: Word, { mark = '' }: Tag) => marks.includes(mark) || mark.startsWith('address');

/** The elements around several words. */
function sharedTags([first, ...others]: readonly Word[]): readonly Tag[] {
  return first?.tags.slice(0, Math.min(first.tags.length, ...others.map(({ tags }) => sharedBy(first.tags, tags)))) ?? [];
}

/** Words that stay keep the elements that agents do not see, and new ones get those that the words in their place share. */
export function editWords(all: readonly Word[], written: readonly Word[]): Word[] {
  const [old, now] = [all, written].map(words => words.filter(({ text }) => text)) as [Word[], Word[]];
  const known = new Map(old.flatMap(word => word.tags.filter(tag => isSeen(word, tag)).map(tag => [tag.mark, tag])));

  /** Puts the marks of a new word inside the elements that agents do not see around the old words. */
  const place = (word: Word, around: readonly Tag[], beside: readonly Word[], isNew: boolean): Word => {
    const left = around.filter(tag => has(word, tag.mark) || !beside.some(other => isSeen(other, tag)));
    const isMissing = (tag: Tag) => !left.some(({ mark, start }) => (mark ? mark === tag.mark : start === tag.start));
    const more = word.tags.filter(tag => isMissing(tag) && (isNew || word.marks.includes(tag.mark ?? '')));
    return { ...word, tags: [...left, ...more.map(tag => known.get(tag.mark) ?? tag)] };
  };

  const end = all.findLastIndex(({ text }) => text) + 1;
  /** What stands behind the last word, such as an empty line. */
  const tail = all.slice(end);
  const rest = all.slice(0, end);
  let same = 0;
  while (same < now.length && rest.at(-1 - same)?.text === now.at(-1 - same)!.text) same++;
  const [before, after] = [rest, now].map(words => textsOf(words.slice(0, words.length - same))) as [string[], string[]];
  const parts = diffArrays(before, after, { maxEditLength: MOST_CHANGES }) ?? [
    { removed: true, added: false, count: before.length },
    { removed: false, added: true, count: after.length },
  ];

  const result: Word[][] = [];
  let removed: Word[] = [];
  let last = old.at(-1);
  for (const { removed: isRemoved, added, count } of [...parts, { removed: false, added: false, count: same }]) {
    const gone = added ? [] : rest.splice(0, count);
    if (isRemoved) {
      result.push(gone.filter(({ text }) => !text));
      removed = gone.filter(({ text }) => text);
      continue;
    }
    const next = now.splice(0, count);
    if (added) {
      // At an end of the line, a new word has only the form that all of it has.
      const neighbours = [last, rest.find(({ text }) => text) ?? old[0]].filter(word => word !== undefined);
      const beside = removed.length > 0 ? removed : neighbours;
      const around = sharedTags(beside);
      if (rest.length === 0 && next[0]?.text === '\n') result.push(tail.splice(0));
      result.push(next.map(word => place(word, around, beside, true)));
    } else {
      result.push(gone.map((word, at) => ({ ...place(next[at]!, word.tags, [word], false), html: word.html })));
      last = gone.at(-1) ?? last;
    }
    removed = [];
  }
  return [...result.flat(), ...tail];
}
