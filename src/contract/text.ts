// The rules for what people write, whatever its language: where a text may be cut, and when two texts count as the same.

// Made at their first use, or each start would wait for them.
let characters: Intl.Segmenter | undefined;
let names: Intl.Collator | undefined;

/** More UTF-16 units than any emoji takes. So only the text around a cut is looked at, and a tower of accents can be cut. */
const LONGEST_CHARACTER = 64;

/** Where the character begins and ends that holds the unit at `place`. */
function characterAt(text: string, place: number): { start: number; end: number } {
  const from = Math.max(0, place - LONGEST_CHARACTER);
  characters ??= new Intl.Segmenter('en', { granularity: 'grapheme' });
  const character = characters.segment(text.slice(from, place + LONGEST_CHARACTER)).containing(place - from);
  if (!character) return { start: place, end: place };
  const start = from + character.index;
  return { start, end: start + character.segment.length };
}

/**
 * The beginning of a text, of at most `max` UTF-16 units. No character is halved: half an emoji makes the text unreadable for
 * a server or an agent, and an accent belongs to its letter.
 */
export const cut = (text: string, max: number): string =>
  text.length > max ? text.slice(0, characterAt(text, max).start) : text;

/** The end of a text, of at most `max` units and without a halved character. */
export function cutStart(text: string, max: number): string {
  const from = text.length - max;
  if (from <= 0) return text;
  const { start, end } = characterAt(text, from);
  return text.slice(start === from ? start : end);
}

/** As `cut`, with three dots behind a text that was cut. */
export const shorten = (text: string, max: number): string => (text.length > max ? `${cut(text, max)}...` : text);

/**
 * A text as searches compare it: without accents, case or Unicode form, so that "cafe" finds "CAFÉ" however it was typed.
 * Other marks, as in Hindi or Japanese, are letters and stay.
 */
export const searchForm = (text: string): string =>
  text
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toUpperCase() // in between, as "ß" and "SS", or the dotless "ı" and "I", only meet in capitals
    .toLowerCase()
    .normalize('NFC');

/** A test for what was typed into a search field: whether one of the texts contains it. An empty field finds everything. */
export function searchFor(typed: string): (...texts: (string | null | undefined)[]) => boolean {
  const wanted = searchForm(typed.trim());
  return (...texts) => !wanted || texts.some(text => text && searchForm(text).includes(wanted));
}

/** The same test for entries with several words: each word that was typed has to occur, in any order. */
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
 * Somebody's words inside a sentence of the app that is a plain string, as <bdi> does it in markup. An Arabic name at its start
 * would turn the whole sentence around, and one before a number would swallow that.
 */
export const isolated = (text: string): string => (RIGHT_TO_LEFT.test(text) ? `\u2068${text}\u2069` : text);

/** These reorder the text around them, so that a path, a command or a line of code reads other than it is. */
const DIRECTION_CONTROLS = /[\u202a-\u202e\u2066-\u2069]/g;

/** Spells out the characters that reorder a text, such as "<U+202E>". */
export const withVisibleControls = (text: string): string =>
  text.replace(DIRECTION_CONTROLS, control => `<U+${control.charCodeAt(0).toString(16).toUpperCase()}>`);
