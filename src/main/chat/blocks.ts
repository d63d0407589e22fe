// Marks text that the user attaches to a message, so that the agent can tell it from the message.
import {
  CONTEXT_SOURCES,
  MAX_CONTEXT_CHARS,
  MAX_CONTEXT_ITEMS,
  MAX_CONTEXT_LABEL_CHARS,
  MAX_HISTORY_CHARS,
} from '../../contract/chat.js';
import { cut } from '../../contract/text.js';
import { recordOf, textOf } from '../../contract/values.js';

/**
 * Shorter runs of backticks cannot close a fence, so they do not matter. The global flag makes
 * match() return every run instead of the first with its details.
 */
const FENCE_RUN = /`{3,}/g;

/** The fence is longer than any in the text, so that the text cannot close its block early. */
function block(heading: string, text: string): string {
  // The floor of 2 gives plain text the usual fence of three backticks. A text whose longest run
  // is four gets a fence of five.
  const longest = Math.max(2, ...(text.match(FENCE_RUN) ?? []).map(run => run.length));
  const fence = '`'.repeat(longest + 1);
  return [heading, fence, text, fence].join('\n');
}

export function contextBlocks(context: unknown): string {
  if (context === undefined || context === null) return '';
  // Too many items are refused, not dropped, so the user never sends less than was attached
  // without knowing.
  if (!Array.isArray(context) || context.length > MAX_CONTEXT_ITEMS)
    throw new Error(`Attach at most ${MAX_CONTEXT_ITEMS} context items.`);
  // An unknown source becomes undefined and is refused below. Line breaks in a label collapse to
  // spaces, which keeps the heading on one line.
  const items = context.map(recordOf).map(item => ({
    source: CONTEXT_SOURCES.find(source => source === item['source']),
    label: cut(textOf(item['label']), MAX_CONTEXT_LABEL_CHARS).replace(/\s+/g, ' '),
    text: textOf(item['text']),
  }));
  if (items.some(({ source, text }) => !source || !text)) throw new Error('A context item is not valid.');
  // Only the texts count towards this limit, not the labels.
  if (items.reduce((sum, { text }) => sum + text.length, 0) > MAX_CONTEXT_CHARS)
    throw new Error(`Context items can hold at most ${MAX_CONTEXT_CHARS} characters together.`);
  return items.map(({ source, label, text }) => block(`${label || source} (${source}):`, text)).join('\n\n');
}

export function historyBlock(history: unknown): string {
  if (history === undefined || history === null || history === '') return '';
  if (typeof history !== 'string' || history.length > MAX_HISTORY_CHARS)
    throw new Error(`The carried-over conversation can hold at most ${MAX_HISTORY_CHARS} characters.`);
  return block('Earlier conversation carried over from another chat (context only; do not redo its actions):', history);
}
