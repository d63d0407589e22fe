// Notes on the lines of a diff, and their text for the chat, an agent or the task.
import { counted } from '#contract/counted.js';
import { shorten } from '#contract/text.js';

export const MAX_REVIEW_NOTES = 50;
export const REVIEW_NOTE_MAX_CHARS = 2000;
const MAX_QUOTED_CHARS = 300;

export interface NotedLine {
  path: string;
  /** The diff component's key for the line in its file. */
  changeKey: string;
  line: number;
  code: string;
}

/** A note that the user is still writing. */
export interface HalfNote extends NotedLine {
  text: string;
}

export interface ReviewNote extends NotedLine {
  id: string;
  text: string;
}

export const newReviewNote = (line: NotedLine, text: string): ReviewNote => ({
  ...line,
  id: crypto.randomUUID(),
  text: text.trim(),
});

/** A path may contain a line break, and a line of code a carriage return. */
const onOneLine = (text: string): string => text.replace(/[\r\n\u2028\u2029]+/g, ' ').trim();

export function formatReviewNotes(notes: readonly ReviewNote[], header: string): string {
  const entries = notes.flatMap(({ path, line, code, text }, at) => [
    `${at + 1}. ${onOneLine(path)}:${line}`,
    `   > ${onOneLine(shorten(code, MAX_QUOTED_CHARS))}`,
    `   ${text.replaceAll('\n', '\n   ')}`,
  ]);
  return [header, '', ...entries].join('\n');
}

/** Returns a text with as many of the first notes as fit into `budget` characters, and the remaining notes. */
export function fitReviewNotes(notes: readonly ReviewNote[], header: string, budget: number) {
  for (let count = notes.length; count > 0; count--) {
    const dropped = notes.slice(count);
    const ending = dropped.length > 0 ? `\n\n[truncated ${counted(dropped.length, 'note')}]` : '';
    const text = formatReviewNotes(notes.slice(0, count), header) + ending;
    if (text.length <= budget) return { text, dropped };
  }
  return { text: '', dropped: notes };
}
