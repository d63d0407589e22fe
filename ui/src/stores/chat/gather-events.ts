import type { ChatEvent } from '#contract/chat.js';

/** These events can come many times a second. All others may need the user, or end something. */
export const FREQUENT_EVENTS: readonly ChatEvent['type'][] = ['text', 'thinking', 'tool', 'usage', 'notice'];

/** Too short for a reader to notice, and long enough for a long reply to be drawn before its next piece arrives. */
const TOGETHER_MS = 60;

function add(events: ChatEvent[], event: ChatEvent): void {
  const last = events.at(-1);
  const continues = event.type === 'text' && !event.whole && last?.type === 'text';
  if (continues) events[events.length - 1] = { ...last, delta: last.delta + event.delta };
  else events.push(event);
}

/**
 * Passes events on in their order. The first frequent one goes at once, and those that follow quickly go together, so that the
 * page is drawn less often.
 */
export function gatherEvents(apply: (event: ChatEvent) => void) {
  /** For each chat that has just got a frequent event: the events since then, and the timer that passes them on. */
  const waiting = new Map<string, { events: ChatEvent[]; hasText: boolean; timer: ReturnType<typeof setTimeout> }>();

  /** Returns whether there were any events. */
  function handOn(chatId: string): boolean {
    const { events = [], timer } = waiting.get(chatId) ?? {};
    clearTimeout(timer);
    waiting.delete(chatId);
    events.forEach(apply);
    return events.length > 0;
  }

  function waitForMore(chatId: string, hasText: boolean): void {
    const timer = setTimeout(() => {
      if (handOn(chatId)) waitForMore(chatId, hasText);
    }, TOGETHER_MS);
    waiting.set(chatId, { events: [], hasText, timer });
  }

  function gatherEvent(event: ChatEvent): void {
    const { chatId, type } = event;
    const isFrequent = FREQUENT_EVENTS.includes(type);
    const gathered = waiting.get(chatId);
    const isFirstText = type === 'text' && !gathered?.hasText; // the user has waited for this
    if (gathered && isFrequent && !isFirstText) return add(gathered.events, event);
    handOn(chatId);
    apply(event);
    if (isFrequent) waitForMore(chatId, type === 'text');
  }
  return { gatherEvent, flush: () => [...waiting.keys()].forEach(handOn) };
}
