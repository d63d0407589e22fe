// The conversation as text for a new session: that of a fork, of another agent or of a side chat.
import { MAX_HISTORY_CHARS } from '#contract/chat.js';
import { shorten } from '#contract/text.js';
import type { ChatMessage, MessagePart } from './records.js';
import { toolCallsSentence } from './tool-summaries.js';

const MAX_TRANSCRIPT_TEXT_CHARS = 2000;
const OMITTED_MARKER = '[earlier messages omitted]';
const BETWEEN_LINES = '\n\n';

export const textsOf = (parts: readonly MessagePart[]): string[] =>
  parts.flatMap(part => (part.kind === 'text' ? part.text : []));

function messageTranscriptLine({ role, parts }: ChatMessage): string {
  const calls = toolCallsSentence(parts.filter(part => part.kind === 'tool'));
  const text = shorten(textsOf(parts).join('\n').trim(), MAX_TRANSCRIPT_TEXT_CHARS);
  const body = [calls && `[${calls}]`, text].filter(Boolean).join('\n');
  return body && `${role === 'user' ? 'User' : 'Assistant'}: ${body}`;
}

/** As many of the newest messages as fit completely. */
export function transcriptSeed(messages: readonly ChatMessage[]): string {
  const taken: string[] = [];
  let room = MAX_HISTORY_CHARS - OMITTED_MARKER.length - BETWEEN_LINES.length;
  for (const message of messages.toReversed()) {
    const line = message.pending ? '' : messageTranscriptLine(message);
    if (!line) continue;
    room -= line.length + BETWEEN_LINES.length;
    taken.unshift(room < 0 ? OMITTED_MARKER : line);
    if (room < 0) break;
  }
  return taken.join(BETWEEN_LINES);
}
