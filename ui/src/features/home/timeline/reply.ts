// A reply consists of the agent's work and the answer after it.
import type { ChatMessage, MessagePart, ToolPart } from '../../../stores/chat/records.js';
import { isHiddenTool } from '../../../stores/chat/tool-summaries.js';
import { textsOf } from '../../../stores/chat/transcript.js';

export type TimelineItem = Exclude<MessagePart, ToolPart> | { kind: 'tools'; calls: ToolPart[] };

export function splitReply(parts: readonly MessagePart[]) {
  const end = parts.findLastIndex(part => part.kind !== 'text') + 1;
  return { work: parts.slice(0, end), answer: textsOf(parts.slice(end)).join('\n\n') };
}

/** Empty unless the message is a finished reply that ends with text. */
export const lastAnswerOf = (message: ChatMessage | undefined): string =>
  message?.role === 'assistant' && !message.pending ? splitReply(message.parts).answer.trim() : '';

/** Tool calls that follow each other are combined in one item. */
export function timelineItems(parts: readonly MessagePart[]): TimelineItem[] {
  const items: TimelineItem[] = [];
  for (const part of parts) {
    const last = items.at(-1);
    if (part.kind !== 'tool') items.push(part);
    else if (isHiddenTool(part.name)) continue;
    else if (last?.kind === 'tools') last.calls.push(part);
    else items.push({ kind: 'tools', calls: [part] });
  }
  return items;
}
