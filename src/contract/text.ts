// Rules for texts in all languages: where a text may be cut, and when two texts count as the same.

// Created at their first use, since they would slow down each start.
let characters: Intl.Segmenter | undefined;
let names: Intl.Collator | undefined;

/** More UTF-16 units than any emoji takes. Only this much around a cut is checked, so a longer pile of accents can be cut. */
const LONGEST_CHARACTER = 64;

/** The bounds of the character that contains the unit at `place`. */
function characterAt(text: string, place: number): { start: number; end: number } {
  const from = Math.max(0, place - LONGEST_CHARACTER);
  characters ??= new Intl.Segmenter('en', { granularity: 'grapheme' });
  const character = characters.segment(text.slice(from, place + LONGEST_CHARACTER)).containing(place - from);
  if (!character) return { start: place, end: place };
  const start = from + character.index;
  return { start, end: start + character.segment.length };
}

/**
 * The beginning of a text, of at most `max` UTF-16 units. Never halves a character: half an emoji can make the whole text
 * unreadable for a server or an agent.
 */
export const cut = (text: string, max: number): string =>
  text.length > max ? text.slice(0, characterAt(text, max).start) : text;

/** A text as part of a pattern, in which its own signs would mean something. */
export const inPattern = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');

/** The end of a text, of at most `max` units and without a halved character. */
export function cutStart(text: string, max: number): string {
  const from = text.length - max;
  if (from <= 0) return text;
  const { start, end } = characterAt(text, from);
  return text.slice(start === from ? start : end);
}

/** Like `cut`, with three dots after a text that was cut. */
export const shorten = (text: string, max: number): string => (text.length > max ? `${cut(text, max)}...` : text);

/** Pasted texts contain these characters, but nobody sees them. Those that join emoji or Persian letters are not among them. */
const UNSEEN = /[\u00ad\u061c\u200b\u200e\u200f\u202a-\u202e\u2060-\u2069\ufeff]/g;

/** What a user has typed or pasted, as a server can find it. A Japanese blank stays, since it is typed in titles, too. */
export const searchText = (typed: string): string =>
  typed
    .normalize('NFC')
    .replace(UNSEEN, '')
    .replace(/[^\S\u3000]/g, ' ');

/**
 * What a form says about a text that is over its limit. No field cuts what is typed or pasted: the text stays whole, and is not
 * sent until the user has shortened it.
 */
export const lengthProblem = (what: string, text: string, max: number): string | null =>
  text.trim().length > max ? `Keep ${what} under ${max} characters.` : null;

/** Reads the wide digits and signs that Japanese and Chinese input methods type, as in "１：３０". */
export const plainDigits = (text: string): string => text.normalize('NFKC').trim();

/**
 * A text as searches compare it, without accents, case, Unicode form or curly quotes, so that "cafe" finds "CAFÉ". Other marks, as
 * in Hindi or Japanese, are letters and stay.
 */
export const searchForm = (text: string): string =>
  text
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(UNSEEN, '')
    .replace(/[‘’]/g, "'")
    .replace(/[“”„]/g, '"')
    .toUpperCase() // first to capitals, as "ß" and "SS", or "ı" and "I", match only there
    .toLowerCase()
    .normalize('NFC');

/** Returns a test for the text of a search field: whether one of the given texts contains it. An empty field finds everything. */
export function searchFor(typed: string): (...texts: (string | null | undefined)[]) => boolean {
  const wanted = searchForm(typed.trim());
  return (...texts) => !wanted || texts.some(text => text && searchForm(text).includes(wanted));
}

/** The same for fields that can take several words: each word has to occur, in any order. */
export function searchForWords(typed: string): (...texts: (string | null | undefined)[]) => boolean {
  const words = searchForm(typed).split(/\s+/);
  return (...texts) => {
    const text = searchForm(texts.filter(Boolean).join(' '));
    return words.every(word => text.includes(word));
  };
}

/** The order of names in a list: "Sprint 2" before "Sprint 10", whatever their case and accents. */
export function compareNames(one: string, other: string): number {
  names ??= new Intl.Collator(undefined, { sensitivity: 'base', numeric: true });
  return names.compare(one, other);
}

const RIGHT_TO_LEFT = /[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/u;

/**
 * Keeps a name's writing direction to the name, in a sentence that is a plain string, as <bdi> does in markup. An Arabic name at
 * the start would reverse the whole sentence, and take a number after it along.
 */
export const isolated = (text: string): string => (RIGHT_TO_LEFT.test(text) ? `\u2068${text}\u2069` : text);

/** These characters reorder the text around them, so that a path or a command looks like another one. */
const DIRECTION_CONTROLS = /[\u202a-\u202e\u2066-\u2069]/g;

/** Replaces the characters that reorder a text by names such as "<U+202E>". */
export const withVisibleControls = (text: string): string =>
  text.replace(DIRECTION_CONTROLS, control => `<U+${control.charCodeAt(0).toString(16).toUpperCase()}>`);

/** Returns the text unchanged if it cannot be decoded, such as one that is encoded in another way than UTF-8. */
export function tryDecode(text: string, decode = decodeURIComponent): string {
  try {
    return decode(text);
  } catch {
    return text;
  }
}
