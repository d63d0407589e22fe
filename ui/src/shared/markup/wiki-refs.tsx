// "[wiki:42 Release plan]" is how the user and the agents name a wiki page in a chat.
import type { ReactNode } from 'react';
import type { Source } from '../../api/source.js';
import { openWikiPreview } from '../tabs/open-preview.js';

const WIKI_REF = /\[wiki:(\d{1,10}) ([^\]\n]{1,200})\]/g;
/** A code block, closed or not, or code between single or double backticks. */
const CODE = /(```[\s\S]*?(?:```|$)|``[^\n]*?``|`[^`\n]*`)/;
export const WIKI_LINK = /^#qv-wiki-(\d{1,10})$/;

export const wikiMentionText = ({ id, title }: { id: number; title: string }): string =>
  `[wiki:${id} ${title.replace(/[[\]]/g, '')}]`;

const asLink = (reference: string, id: string, title: string) =>
  title.trim() ? `[${title.trim().replace(/[[\]\\]/g, '\\$&')}](#qv-wiki-${id})` : reference;

/** Turns the references in Markdown into links, except those in code. */
export function rewriteWikiRefs(text: string): string {
  if (!text.includes('[wiki:')) return text;
  // The pattern has one group, so the code is at the odd positions.
  return text
    .split(CODE)
    .map((piece, index) => (index % 2 ? piece : piece.replace(WIKI_REF, asLink)))
    .join('');
}

/** Plain text whose references are buttons. */
export function WikiRefText({ text, source }: { text: string; source: Source }) {
  const pieces: ReactNode[] = [];
  let end = 0;
  for (const { 0: reference, 1: id, 2: written = '', index } of text.matchAll(WIKI_REF)) {
    const title = written.trim();
    if (!title) continue;
    pieces.push(
      text.slice(end, index),
      <button
        key={index}
        type="button"
        onClick={() => openWikiPreview({ id: Number(id), title, source })}
        className="text-left underline underline-offset-2"
      >
        {title}
      </button>,
    );
    end = index + reference.length;
  }
  return [...pieces, text.slice(end)];
}
