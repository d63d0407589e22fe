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
  /** Puts the marks of a new word inside the elements that agents do not see around the old words. */
  const place = (word: Word, around: readonly Tag[], beside: readonly Word[], isNew: boolean): Word => {
    const left = around.filter(tag => has(word, tag.mark) || !beside.some(other => isSeen(other, tag)));
    const isMissing = (tag: Tag) => !left.some(({ mark, start }) => (mark ? mark === tag.mark : start === tag.start));
    const more = word.tags.filter(tag => isMissing(tag) && (isNew || word.marks.includes(tag.mark ?? '')));
    return { ...word, tags: [...left, ...more] };
  };

  const end = all.findLastIndex(({ text }) => text) + 1;
  const rest = all.slice(0, end);
  /** What stands behind the last word, such as an empty line. */
  const tail = all.slice(end);
  const parts = diffArrays(textsOf(rest), textsOf(now), { maxEditLength: MOST_CHANGES }) ?? [
    { removed: true, added: false, count: rest.length },
    { removed: false, added: true, count: now.length },
  ];
  const result: Word[][] = [];
  let removed: Word[] = [];
  let last = old.at(-1);
  for (const { removed: isRemoved, added, count } of parts) {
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
      if (rest.length === 0 && next[0]?.text === '\n') result.push(tail.splice(0));
      result.push(next.map(word => place(word, sharedTags(beside), beside, true)));
    } else {
      result.push(gone.map((word, at) => ({ ...place(next[at]!, word.tags, [word], false), html: word.html })));
      last = gone.at(-1) ?? last;
    }
    removed = [];
  }
  return [...result.flat(), ...tail];
}
