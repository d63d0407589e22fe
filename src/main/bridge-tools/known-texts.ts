// Agents correct a word by writing all of a description, a comment or a wiki page again. But they may have read only its beginning,
// and meanwhile a colleague may have added a line. So the bridge remembers what it has given to each agent, and keeps the rest.
import { diffArrays } from 'diff';
import { isDeepStrictEqual } from 'node:util';
import { cut } from '../../contract/text.js';
import type { ToolName } from '../../contract/tool-verbs.js';
import type { KnownText, ToolClient } from './client.js';

const MAX_KNOWN_TEXTS = 500;
/** So many characters before a cut tell its three dots from others. */
const TAIL = 20;

/** Names a text that agents read and write, by the tool that gives it and the id of its record. */
interface TextOf {
  reader: ToolName;
  id: number;
}

/** A text on a server, and how it changes there. */
export interface StoredText {
  /** As agents read it. */
  text: string;
  /** What to store for a new text. */
  rewrite(text: string): string;
  /** What agents read of that. */
  read(stored: string): string;
}

const keyOf = ({ caller }: ToolClient, { reader, id }: TextOf) => `${caller} ${reader} ${id}`;

function remember({ knownTexts }: ToolClient, key: string, known: KnownText): KnownText {
  knownTexts.delete(key); // so that it becomes the newest
  knownTexts.set(key, known);
  if (knownTexts.size > MAX_KNOWN_TEXTS) knownTexts.delete(knownTexts.keys().next().value!);
  return known;
}

/** The end of a text that is too long. If possible, it begins with a new line. */
function endBeyond(limit: number, text: string): string {
  if (text.length <= limit) return '';
  const line = text.lastIndexOf('\n', limit);
  return text.slice(line > limit / 2 ? line : cut(text, limit).length);
}

const dotsFor = (unread: string) => (unread.startsWith('\n') ? '\n...' : '...');

/** Gives an agent a text, with three dots if it is too long. */
export function showText(client: ToolClient, of: TextOf, text: string, limit: number): string {
  const key = keyOf(client, of);
  const old = client.knownTexts.get(key);
  const unread = endBeyond(limit, text);
  remember(client, key, { text, unread, isWhole: !unread || (old?.text === text && old.isWhole) });
  return unread ? text.slice(0, -unread.length) + dotsFor(unread) : text;
}

/** An agent's text with the end that it has not read: in place of the three dots, or behind all if it has dropped them. */
function withUnread(written: string, { text, unread, isWhole }: KnownText, read: StoredText['read']): string {
  if (!unread) return written;
  const tail = text.slice(0, text.lastIndexOf(unread)).slice(-TAIL);
  const dots = tail + dotsFor(unread);
  const at = written.lastIndexOf(dots);
  if (at >= 0) return written.slice(0, at) + tail + unread + written.slice(at + dots.length);
  if (isWhole) return written;
  const own = (written.startsWith('<') ? read(written) : written).trimEnd().replace(/\s?\.{3}$/, '');
  return own + (own.endsWith(tail) ? '' : '\n') + unread;
}

/** Replaces the lines from `at` to `end`. */
interface Change {
  at: number;
  end: number;
  lines: string[];
}

/** Each with the line breaks before it. */
const linesOf = (text: string) => `\n${text}`.match(/\n+[^\n]+/g) ?? [];

function changesOf(old: string[], text: string): Change[] {
  const changes: Change[] = [];
  let at = 0;
  let open: Change | undefined;
  for (const { added, removed, value } of diffArrays(old, linesOf(text))) {
    if (!added && !removed) open = undefined;
    else if (!open) changes.push((open = { at, end: at, lines: [] }));
    if (added) open!.lines.push(...value);
    else at += value.length;
    if (removed) open!.end = at;
  }
  // If several lines were corrected, each is a change of its own, so that others can add lines between them.
  return changes.flatMap(change => {
    const { at, end, lines } = change;
    return lines.length === end - at ? lines.map((line, n) => ({ at: at + n, end: at + n + 1, lines: [line] })) : change;
  });
}

/** A text with the changes of two people; undefined if both have changed the same line. */
export function mergeTexts(old: string, theirs: string, mine: string): string | undefined {
  const lines = linesOf(old);
  const own = changesOf(lines, mine);
  const others = changesOf(lines, theirs).filter(change => !own.some(same => isDeepStrictEqual(same, change)));
  const merged: string[] = [];
  let done = 0;
  for (const change of [...others, ...own].sort((a, b) => a.at - b.at || a.end - b.end)) {
    if (change.at < done) return undefined;
    merged.push(...lines.slice(done, change.at), ...change.lines);
    done = change.end;
  }
  return [...merged, ...lines.slice(done)].join('').trim();
}

interface NewText<Answer> {
  written: string;
  /** An agent that has read nothing here since the app started can have read no more than this. */
  limit: number;
  load(): Promise<StoredText>;
  save(stored: string): Promise<Answer>;
}

/** Saves an agent's new text with all that it has not read: the end of a long text, and what others have written meanwhile. */
export const saveText = <Answer extends object>(
  client: ToolClient,
  of: TextOf,
  { written, limit, load, save }: NewText<Answer>,
): Promise<Answer & { note?: string }> =>
  client.inTurn(`text of ${of.reader} ${of.id}`, async () => {
    const { text: now, rewrite, read } = await load();
    const key = keyOf(client, of);
    if (!client.knownTexts.has(key)) showText(client, of, now, limit);
    const known = client.knownTexts.get(key)!;
    const text = written.replace(/\r\n?/g, '\n');
    const whole = withUnread(text, known, read);
    const stored = rewrite(whole);
    const mine = read(stored);
    const merged = known.text === now ? mine : mergeTexts(known.text, now, mine);
    if (merged === undefined)
      throw new Error(`The text changed since you read it. Read it again with ${of.reader}, merge your change and retry.`);
    const answer = await save(merged === mine ? stored : rewrite(merged));
    remember(client, key, { text: mine, unread: known.isWhole ? '' : known.unread, isWhole: known.isWhole });
    const isMore = whole !== text || merged !== mine;
    return { ...answer, ...(isMore && { note: `What you had not read of the text was kept. See ${of.reader}.` }) };
  });
