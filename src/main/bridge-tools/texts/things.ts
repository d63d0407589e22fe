// Pictures, drawings, videos and mentions. Agents read an address for each, and where they write it again, it is the same thing.
import { escapeHtml } from '../../../contract/escape-html.js';
import { inPattern } from '../../../contract/text.js';
import { readPage, type Block } from './read-page.js';
import type { Word } from './words.js';

const THING = /^(!?)\[([^]*)\]\(([^()]*)\)$/;
const wordsOf = ({ words, blocks }: Block): Word[] => [...words, ...blocks.flatMap(wordsOf)];
/** The name is that of a person, or the title of a picture, in HTML. */
const thingsOf = (page: Block) =>
  wordsOf(page).flatMap(({ text, html }) => {
    const [, sign, name = '', address] = THING.exec(text) ?? [];
    return address ? { address, isPicture: sign !== '', name: escapeHtml(name.replace(/\\(.)/g, '$1')), html } : [];
  });

/** Puts the things of a page into the HTML of what an agent has written. Of others, only the name of a mention is left. */
export function withThings(written: string, page: Block): string {
  const things = thingsOf(page);
  // Agents also write "@Bo Ray" without its address. That is the mention, unless somebody has only typed the name there.
  const people = things.filter(({ isPicture, name }) => !isPicture && name.startsWith('@')).map(({ name }) => inPattern(name));
  const names = people.filter(name => !new RegExp(`(?<!\\[)${name}`).test(page.signs)).toSorted((a, b) => b.length - a.length);
  const person = `<a href="(#qv-person-[^"]*)">([^]*?)</a>|<(a|code|pre)\\b[^]*?</\\3>|<[^>]*>`;
  const pattern = new RegExp(`${person}|(${names.join('|') || '(?!)'})(?![\\p{Script=Latin}\\p{N}])`, 'gu');
  return written
    .replace(pattern, (all, address?: string, label?: string, _?: string, name = label) => {
      const known = things.find(thing => thing.name === name && (!address || thing.address === address));
      return name === undefined ? all : (known?.html ?? name);
    })
    .replace(/<p><img\b[^>]*? src="([^"]*)"[^>]*><\/p>|<img\b[^>]*? src="([^"]*)"[^>]*>/g, (all, alone?: string, inLine = '') => {
      const address = (alone ?? inLine).replaceAll('&amp;', '&');
      const old = things.find(thing => thing.address === address)?.html;
      if (old === undefined) return address.startsWith('#qv-') ? '' : all;
      const picture = old.startsWith('<img') ? old.replace(/ alt="[^"]*"/, alt => / alt="[^"]*"/.exec(all)?.[0] ?? alt) : old;
      // A drawing is a block of its own.
      return alone === undefined || picture.startsWith('<div') ? picture : `<p>${picture}</p>`;
    });
}

/** Adds the pictures, diagrams and videos of an old text at the end that a new one does not have. */
export function withPictures(html: string, old: string): string {
  const left = new Set(thingsOf(readPage(html)).map(({ address }) => address));
  const missing = thingsOf(readPage(old)).filter(({ isPicture, address }) => isPicture && !left.has(address));
  return html + missing.map(({ html }) => (html.startsWith('<div') ? html : `<p>${html}</p>`)).join('');
}
