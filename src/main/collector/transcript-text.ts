// Reads the texts that the app's own screens show from a transcript: a title and the last reply. They are never uploaded.
import { cut, shorten } from '../../contract/text.js';
import { listOf, recordOf, textOf } from '../../contract/values.js';
import { BRIEF_POINTER } from '../agents/brief.js';
import { readRecordsAt } from './jsonl-tail.js';
import type { JsonRecord } from './sources/values.js';

export const HEAD_BYTES = 256 * 1024;
const TITLE_MAX_LENGTH = 120;
const SUMMARY_TAIL_BYTES = 512 * 1024;
const SUMMARY_MAX_CHARS = 3000;

/** Texts that the tools and this app write in the user's name. */
const SKIP_PREFIXES = [
  BRIEF_POINTER,
  '<command-',
  '<local-command',
  '<environment_context',
  '<user_instructions',
  '<system-reminder',
  'Caveat:',
  '# AGENTS.md',
  '[Request interrupted',
];

/**
 * Keeps the texts of the parts with one of the given types, in their order. Other parts, and those
 * whose text is not a string, are dropped.
 */
const textParts = (content: unknown, types: string[]): string[] =>
  listOf(content)
    .map(recordOf)
    .flatMap(({ type, text }) => (types.includes(textOf(type)) && typeof text === 'string' ? text : []));

export const contentText = (content: unknown): string =>
  typeof content === 'string' ? content : textParts(content, ['text', 'input_text']).join(' ');

/**
 * White space is collapsed before the cut, so line breaks and indents don't use up the title's
 * length.
 */
const asTitle = (text: unknown): string => cut(textOf(text).replace(/\s+/g, ' ').trim(), TITLE_MAX_LENGTH);

/**
 * Handles two forms of record: `user` with a message, and `event_msg` with a payload, which itself
 * has two forms. An empty string means that the record holds nothing the user typed, as with meta,
 * sidechain and compact summary records.
 */
function typedText({ type, isMeta, isSidechain, isCompactSummary, message, payload }: JsonRecord): string {
  if (type === 'user') {
    const { role, content } = recordOf(message);
    return role === 'user' && !isMeta && !isSidechain && !isCompactSummary ? contentText(content) : '';
  }
  if (type !== 'event_msg') return '';
  const event = recordOf(payload);
  if (event['type'] === 'user_message') return textOf(event['message']);
  const item = recordOf(event['item']);
  return event['type'] === 'item_completed' && item['type'] === 'UserMessage' ? contentText(item['content']) : '';
}

/**
 * The prefixes are compared after `asTitle` has trimmed the text, so leading blanks or line breaks
 * don't hide them.
 */
function promptFrom(record: JsonRecord): string {
  const prompt = asTitle(typedText(record));
  return SKIP_PREFIXES.some(prefix => prompt.startsWith(prefix)) ? '' : prompt;
}

/** The tool's summary, else the first prompt. */
export async function sessionTitle(file: string): Promise<string | null> {
  const records = await readRecordsAt(file, 'start', HEAD_BYTES);
  const summaries = records.filter(({ type }) => type === 'summary').map(({ summary }) => asTitle(summary));
  // A summary wins even if a prompt stands before it. `find(Boolean)` passes over empty texts, and
  // gives undefined if nothing is left, so that `??` moves on to the next source.
  return summaries.find(Boolean) ?? records.map(promptFrom).find(Boolean) ?? null;
}

/**
 * In an `assistant` record the content is in `message`, in a `response_item` it is in `payload`. A
 * reply without text parts gives an empty string.
 */
function replyText({ type, message, payload }: JsonRecord): string {
  const item = recordOf(type === 'assistant' ? message : payload);
  const isReply =
    type === 'assistant' || (type === 'response_item' && item['type'] === 'message' && item['role'] === 'assistant');
  return isReply ? textParts(item['content'], ['text', 'output_text']).join('\n').trim() : '';
}

export async function lastReply(file: string): Promise<string | null> {
  // Searching from the end for a text that is not empty skips later records that are no replies or
  // have no text.
  const reply = (await readRecordsAt(file, 'end', SUMMARY_TAIL_BYTES)).map(replyText).findLast(Boolean);
  if (!reply) return null;
  return shorten(reply, SUMMARY_MAX_CHARS);
}
