// Pictures, drawings, videos and mentions. Agents read an address for each, and where they write it again, it is the same thing.
import { escapeHtml } from '../../../contract/escape-html.js';
import { readPage, type Block } from './read-page.js';
import type { Word } from './words.js';

interface Thing {
  isPicture: boolean;
  /** The name of a person, or the title of a picture, in HTML. */
  label: string;
  html: string;
}
/** Those of a page, by their addresses. */
export type Things = ReadonlyMap<string, Thing>;

const THING = /^(!?)\[([^]*)\]\(([^()]*)\)$/;
const wordsOfAll = ({ words, blocks }: Block): readonly Word[] => [...words, ...blocks.flatMap(wordsOfAll)];

export const thingsOf = (page: Block): Things =>
  new Map(
    wordsOfAll(page).flatMap(({ text, html }): [string, Thing][] => {
      const [, sign, label = '', address] = THING.exec(text) ?? [];
      return address ? [[address, { isPicture: sign !== '', label: escapeHtml(label.replace(/\\(.)/g, '$1')), html }]] : [];
    }),
  );

/** Puts the things of a page into the HTML of what an agent has written. Of others, only the name of a mention is left. */
export const withThings = (written: string, things: Things): string =>
  written
    .replace(/<a href="(#qv-person-[^"]*)">([^]*?)<\/a>/g, (_, address: string, name: string) => {
      const known = things.get(address);
      return known?.label === name ? known.html : name;
    })
    .replace(/<p><img src="([^"]*)"[^>]*><\/p>|<img src="([^"]*)"[^>]*>/g, (all, alone: string | undefined, inLine = '') => {
      const address = (alone ?? inLine).replaceAll('&amp;', '&');
      const old = things.get(address)?.html;
      if (old === undefined) return address.startsWith('#qv-') ? '' : all;
      const title = / alt="[^"]*"/.exec(all)![0];
      const picture = old.startsWith('<img') ? old.replace(/ alt="[^"]*"/, () => title) : old;
      // A drawing is a block of its own.
      return alone === undefined || picture.startsWith('<div') ? picture : `<p>${picture}</p>`;
    });

const inPattern = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');

/** Agents also write "@Bo Ray" without its address. In a line that they have changed, that is the mention which the page has. */
export function withNames(line: Block, things: Things): Block {
  const people = [...things.values()]
    .filter(({ isPicture, label }) => !isPicture && label.startsWith('@'))
    .toSorted((a, b) => b.label.length - a.label.length);
  if (!line.html.includes('@') || people.length === 0) return line;
  const known = people.map(({ html }) => inPattern(html)).join('|');
  const names = people.map(({ label }) => inPattern(label)).join('|');
  const pattern = new RegExp(`${known}|<(code|a)\\b[^]*?</\\1>|<[^>]*>|(${names})(?![\\p{Script=Latin}\\p{N}])`, 'gu');
  const html = line.html.replace(pattern, (all, _, name?: string) => people.find(({ label }) => label === name)?.html ?? all);
  return html === line.html ? line : { ...line, html, words: readPage(html).blocks[0]!.words };
}

/** Adds the pictures, diagrams and videos of an old text at the end that a new one does not have. */
export function withPictures(html: string, old: string): string {
  const [left, before] = [html, old].map(text => thingsOf(readPage(text))) as [Things, Things];
  const missing = [...before].flatMap(([address, { isPicture, html }]) => (isPicture && !left.has(address) ? html : []));
  return html + missing.map(picture => (picture.startsWith('<div') ? picture : `<p>${picture}</p>`)).join('');
}
