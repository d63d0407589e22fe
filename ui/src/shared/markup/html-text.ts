// Texts of people and agents are stored as HTML, or as they were typed: the server takes both.
import { escapeHtml } from '#contract/escape-html.js';

/**
 * A block without an end reaches to the end of the text. It begins a line, or three backticks in HTML would hide its end tags.
 * A quoted line may be one of code, as in a review note.
 */
const CODE = /(?<=^|\n)[ \t]*(?:(`{3,})[^]*?(?:\1|$)|>.*)|`[^`\n]+`/g;
const END_TAG = /<\/(p|div|ul|ol|li|strong|b|em|i|a|span|h[1-6]|pre|code|table|blockquote)\s*>/i;
const EMPTY_TAG = /<(br|img)(\s[^>]*)?\/?>/i;

/** In "the <div> is missing" a tag is only spoken of, and would vanish from the screen. HTML also ends its elements. */
export function isHtml(text: string): boolean {
  const written = text.replace(CODE, '');
  return END_TAG.test(written) || EMPTY_TAG.test(written);
}

/** For what was typed as plain text and is stored as HTML: it reads as it was typed, each line as a paragraph. */
export function typedToHtml(text: string): string {
  if (!text.trim()) return '';
  const paragraphOf = (line: string) => {
    const kept = escapeHtml(line).replace(/^ +| {2,}/g, spaces => '&nbsp;'.repeat(spaces.length));
    return `<p>${kept || '<br>'}</p>`;
  };
  return text.trim().split(/\r?\n/).map(paragraphOf).join('');
}

/**
 * For an editor of HTML that is to open a text without a tag. Such a text can come from that editor, and then has entities
 * already, so only tags are escaped.
 */
export const untaggedToHtml = (text: string): string => text.replaceAll('<', '&lt;').replace(/\r?\n/g, '<br>');

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', nbsp: ' ', '#39': "'", '#039': "'" };

/** The words alone, for a prompt. A tag leaves a space. */
export const wordsOf = (text: string): string =>
  (isHtml(text) ? text.replace(/<[^>]*>/g, ' ') : text).replace(
    /&(\w+|#\d+);/g,
    (entity, name: string) => ENTITIES[name] ?? entity,
  );
