// New texts of the wiki, from the Markdown of agents. Only a part is supported: lists have one level, and most HTML stays text.
import { escapeHtml } from '../../../contract/escape-html.js';
import { blocksHtml, linkTo, withEnds } from './written-html.js';

const REFERENCE = /(!?)\[((?:\\.|[^[\]\\]){0,300})\]\(([^)\s]{0,2000})\)/g;
/** Before an entity, an escape belongs to its sign. */
const ESCAPE = /\\(&\w+;|[!-/:-@[-`{-~])/g;

/** Agents also copy what they have read of other texts. Of a mention, a picture or the like, only the name is left. */
export const withNames = (markdown: string, address = /^(?!#qv-(?:wiki|task)-)#qv-/): string =>
  markdown.replace(REFERENCE, (all, _, name: string, to: string) => (address.test(to) ? name.replace(ESCAPE, '$1') : all));
const withoutPictures = (line: string) => line.replace(REFERENCE, (all, sign, name: string) => (sign ? name : all));
/** The words of a line that is shown as it is written. */
export const plainLine = (line: string): string => withNames(withoutPictures(line), /^#qv-/).replace(ESCAPE, '$1');

/** The limits only keep a long run of "[" from taking hours. */
const LINK = /\[((?:[^\]]){1,300})\]\((https?:\/\/[^\s)<]{1,2000}|(?:mailto|tel):[^\s)<]{1,200}|#qv-(?:wiki|task)-\d+)\)/g;

/** Converts the Markdown of a line. Code and the addresses of links do not change. */
export function inline(line: string): string {
  // Escaped text contains no "<", so "<0>" can safely replace what must not change.
  const aside: string[] = [];
  const keep = (html: string) => `<${aside.push(html) - 1}>`;
  const withoutCode = escapeHtml(line.trimEnd()).replace(/`([^`]+)`/g, (_, code: string) => keep(`<code>${code}</code>`));
  return withNames(withoutPictures(withoutCode))
    .replace(ESCAPE, (_, sign: string) => keep(sign))
    .replace(LINK, (_, label: string, address: string) => `${keep(linkTo(address))}${label}</a>`)
    .replace(/\*\*([^*]+)\*\*/g, '<strong>$1</strong>')
    .replace(/(^|[^*])\*([^*\s][^*]*)\*/g, '$1<em>$2</em>')
    .replace(/&lt;(br|\/?(?:sub|sup|u|kbd|mark))&gt;/g, '<$1>')
    .replace(/<(\d+)>/g, (_, at: string) => aside[Number(at)]!);
}

export const inlineLines = (text: string) => text.split('\n').map(inline).join('<br>');
export const markdownToHtml = (markdown = '', toInline = inlineLines): string => withEnds(blocksHtml(markdown, toInline, true));
