// Applies an event of a turn to its chat.
import { STOPPED, type ChatUsage, type TurnEvent } from '#contract/chat.js';
import type { ChatMessage, HomeChat, MessagePart, ToolPart } from './records.js';

const expirePendingPrompts = (parts: readonly MessagePart[]): MessagePart[] =>
  parts.map(part => (part.kind === 'prompt' && part.state === 'pending' ? { ...part, state: 'expired' } : part));

/** The message after its turn has ended. */
export const settled = (message: ChatMessage): ChatMessage => ({
  ...message,
  parts: expirePendingPrompts(message.parts),
  pending: false,
  thinking: false,
});

function withToolEvent(parts: readonly MessagePart[], event: TurnEvent & { type: 'tool' }): MessagePart[] {
  const known = parts.find((part): part is ToolPart => part.kind === 'tool' && part.id === event.id);
  const call: ToolPart = {
    kind: 'tool',
    id: event.id,
    name: event.name || known?.name || 'tool',
    input: event.input ?? known?.input,
    status: event.status,
    output: event.output ?? known?.output,
  };
  return known ? parts.map(part => (part === known ? call : part)) : [...parts, call];
}

function reduceChatMessage(message: ChatMessage, event: TurnEvent, now: string): ChatMessage {
  const { parts } = message;
  switch (event.type) {
    case 'text': {
      const last = parts.at(-1);
      const continued = last?.kind === 'text' && !event.whole;
      const part: MessagePart = { kind: 'text', text: continued ? last.text + event.delta : event.delta };
      return { ...message, parts: continued ? [...parts.slice(0, -1), part] : [...parts, part], thinking: false };
    }
    case 'thinking':
      return { ...message, thinking: true };
    case 'notice':
      return { ...message, parts: [...parts, { kind: 'notice', text: event.text }] };
    case 'tool':
      return { ...message, parts: withToolEvent(parts, event), thinking: false };
    case 'prompt': {
      const { type: _, promptId, ...prompt } = event;
      return { ...message, parts: [...parts, { kind: 'prompt', id: promptId, prompt, state: 'pending' }], thinking: false };
    }
    case 'prompt-closed': {
      // An agent may use an id again once its card has closed, so this means the card that is open.
      const close = (part: MessagePart): MessagePart =>
        part.kind === 'prompt' && part.id === event.promptId && part.state === 'pending'
          ? { ...part, state: event.outcome, answer: event.answer }
          : part;
      return { ...message, parts: parts.map(close) };
    }
    case 'done':
      return { ...settled(message), error: event.error, costUsd: event.costUsd ?? null, doneAt: now };
    default:
      return message;
  }
}

const mergedUsage = (reported: ChatUsage, before: ChatUsage | undefined): ChatUsage => ({
  inputTokens: reported.inputTokens ?? before?.inputTokens ?? null,
  outputTokens: reported.outputTokens ?? before?.outputTokens ?? null,
  cacheRead: reported.cacheRead ?? before?.cacheRead ?? null,
  contextWindow: reported.contextWindow ?? before?.contextWindow ?? null,
});

/** The chat without its running turn, if that turn's message has not reached the agent yet. It waits in the queue again. */
export function withoutUnsentTurn(chat: HomeChat): HomeChat {
  const { beforeTurn, account, queue } = chat;
  if (!beforeTurn) return chat;
  return { ...beforeTurn, beforeTurn: undefined, account, queue: [beforeTurn.queue[0]!, ...queue], queuePaused: true };
}

export function applyChatEvent(chat: HomeChat, event: TurnEvent, now: string): HomeChat {
  if (event.type === 'usage') return { ...chat, usage: mergedUsage(event, chat.usage) };
  // The user may have meant to stop the reply before.
  if (chat.beforeTurn && event.type === 'done' && event.error === STOPPED) return withoutUnsentTurn(chat);
  const next = { ...chat, updatedAt: now };
  if (event.type === 'session' || event.type === 'done') next.beforeTurn = undefined;
  if ((event.type === 'session' || event.type === 'done') && event.sessionId) {
    next.sessionId = event.sessionId;
    next.seed = undefined;
    next.forkFrom = undefined;
  }
  if (event.type === 'done') {
    next.running = false;
    if (!event.ok) {
      // If a session could not be forked, the next turn starts a new one from the seed.
      next.forkFrom = undefined;
      next.queuePaused ||= chat.queue.length > 0;
    }
  }
  const at = chat.messages.findLastIndex(message => message.role === 'assistant');
  const reply = chat.messages[at];
  if (reply && (reply.pending || event.type === 'done'))
    next.messages = chat.messages.with(at, reduceChatMessage(reply, event, now));
  return next;
}
