// Agents correct a word by writing all of a description, a comment or a wiki page again. But they may have read only its beginning,
// and meanwhile a colleague may have changed it. So the bridge remembers which text each agent knows.
import { createHash } from 'node:crypto';
import { cut } from '../../contract/text.js';
import type { ToolName } from '../../contract/tool-verbs.js';
import type { KnownText, ToolClient } from './client.js';
import { isWrittenAsHtml } from './texts/rewrite-text.js';
import { withPictures } from './texts/things.js';

/** So many characters before a cut tell its three dots from others. */
const TAIL = 20;
/** Nobody gives agents less than this of a text that is longer. */
const SHORTEST_CUT = 1000;
const DOTS = /\s*(?:\.{3}|…)/.source;
const END = /(?:\s*(?:<\/\w+>|`{3,}(?!.|\n(?!\s*(?:<\/|\.{3}|…)).)))/.source;
/** Agents also end a block of code, a section or tabs before the dots, behind them, or in their place. */
const CUT = new RegExp(`^(?:${END}*${DOTS}${END}*|${END}+)`);
const LINE_OF_DOTS = /(?<!\s)\s*^(?:\.{3}|…)(?!.|\n.)/m;

/** Names a text that agents read and write, by the tool that gives it and the id of its record. */
interface TextOf {
  reader: ToolName;
  id: number;
}

/** A text on a server, and how it changes there. */
export interface StoredText {
  /** As agents read it. */
  text: string;
  html: string; // empty if it is not HTML
  /** What to store for a new text. */
  rewrite(text: string): string;
  /** What agents read of that. */
  read(stored: string): string;
}

const keyOf = ({ caller }: ToolClient, { reader, id }: TextOf) => `${caller} ${reader} ${id}`;
const hashOf = (text: string) => createHash('sha256').update(text).digest('base64');

/** Gives an agent a text, with three dots if it is too long. */
export function showText(client: ToolClient, of: TextOf, text: string, limit: number): string {
  const line = text.lastIndexOf('\n', limit);
  const shown = text.length > limit && line > limit / 2 ? text.slice(0, line) : cut(text, limit);
  const [key, hash] = [keyOf(client, of), hashOf(text)];
  const old = client.knownTexts.get(key);
  const isWhole = shown === text || Boolean(old?.isWhole && old.hashes.includes(hash));
  client.knownTexts.set(key, { hashes: [hash], unread: text.length - shown.length, isWhole });
  if (shown === text) return text;
  return shown + (text[shown.length] === '\n' ? '\n...' : '...');
}

/** What an agent writes, with the end that was cut off: in place of the three dots, or below all if it has never read that. */
function withEnd(written: string, { text, read }: StoredText, { unread, isWhole }: KnownText): string {
  if (unread === 0) return written;
  const beginning = text.slice(0, -unread).trimEnd();
  const end = text.slice(beginning.length);
  const tail = beginning.slice(-TAIL);
  const own = isWrittenAsHtml(written, text) ? read(written) : written;
  const cutAt = own.lastIndexOf(tail) + tail.length;
  const after = own.slice(cutAt);
  const hasOwnDots = new RegExp(`^${DOTS}`).test(end);
  if (cutAt >= TAIL && CUT.test(after) && !hasOwnDots) return own.slice(0, cutAt) + end + after.replace(CUT, '');
  // In other words, such as a translation, the dots still have a line of their own.
  if (LINE_OF_DOTS.test(own) && !LINE_OF_DOTS.test(text)) return own.replace(LINE_OF_DOTS, () => end);
  if (isWhole) return written;
  const kept = own.trimEnd().replace(/\s?(?:\.{3}|…)$/, '');
  return kept + (kept.endsWith(tail) ? '' : '\n') + end;
}

/** How many pictures, diagrams and videos are in one text, and not in another. */
function picturesOnlyIn(one: string, other: string): number {
  const pictures = new Set(Array.from(one.matchAll(/!\[(?:\\.|[^\]\\])*(\]\([^)\s]*\))/g), ([, address]) => address!));
  return [...pictures].filter(address => !other.includes(address)).length;
}
const note = (what: string, count: number) => count > 0 && `${what}: ${count} picture${count === 1 ? '' : 's'}.`;

interface NewText<Answer> {
  written: string;
  load(): Promise<StoredText>;
  save(stored: string): Promise<Answer>;
}

/** Saves an agent's new text, unless the agent knows another one than is stored. Who has read nothing may write. */
export const saveText = <Answer extends object>(
  client: ToolClient,
  of: TextOf,
  { written, load, save }: NewText<Answer>,
): Promise<Answer & { note?: string }> =>
  client.inTurn(`text of ${of.reader} ${of.id}`, async () => {
    const old = await load();
    const hash = hashOf(old.text);
    const known = client.knownTexts.get(keyOf(client, of)) ?? { hashes: [hash], unread: 0, isWhole: true, isUnseen: true };
    if (!known.hashes.includes(hash))
      throw new Error(`The text changed since you read it. Read it again with ${of.reader}, and retry.`);
    const own = written.replace(/\r\n?/g, '\n');
    // The first prompt of an agent has only the beginning of a long text, in one line.
    if (known.isUnseen && old.text.length > SHORTEST_CUT && /\.{3}|…/.test(own))
      throw new Error(`The text goes on where you wrote "...". Read it with ${of.reader}, and retry.`);
    const text = withEnd(own, old, known);

    const stored = known.isUnseen ? withPictures(old.rewrite(text), old.html) : old.rewrite(text);
    const now = old.read(stored);
    const newHash = hashOf(now);
    // If the call fails, either text can be there, and the agent may try again.
    const next = { ...known, hashes: [hash, newHash] };
    client.knownTexts.set(keyOf(client, of), next);
    const answer = await save(stored);
    // Otherwise, only reading shows an agent where its text ends now.
    Object.assign(next, text === own ? { hashes: [newHash], unread: 0 } : { hashes: [] });
    const notes = [
      text !== own && `What you had not read of the text was kept. See ${of.reader}.`,
      note('Removed', picturesOnlyIn(old.text, now)),
      note('Not in this text, so left out', picturesOnlyIn(own, now)),
    ].filter(Boolean);
    return { ...answer, ...(notes.length > 0 && { note: notes.join(' ') }) };
  });
