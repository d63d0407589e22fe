import type { ChatEvent } from '#contract/chat.js';

/** A reader sees no difference, and a long reply has the time to be drawn before its next piece interrupts that. */
const TOGETHER_MS = 60;

/** Hands events on in their order. Pieces of a text that follow each other fast become one, but for the first. */
export function joinTexts(apply: (event: ChatEvent) => void) {
  /** For each chat that has just got a piece: what has come since, and when it is handed on. */
  const waiting = new Map<string, { delta: string; timer: ReturnType<typeof setTimeout> }>();

  /** Answers whether there was anything. */
  function handOn(chatId: string): boolean {
    const { delta = '', timer } = waiting.get(chatId) ?? {};
    clearTimeout(timer);
    waiting.delete(chatId);
    if (delta) apply({ chatId, type: 'text', delta });
    return delta !== '';
  }

  function waitAfterPiece(chatId: string): void {
    const timer = setTimeout(() => {
      if (handOn(chatId)) waitAfterPiece(chatId);
    }, TOGETHER_MS);
    waiting.set(chatId, { delta: '', timer });
  }

  function take(event: ChatEvent): void {
    const { chatId } = event;
    const joined = event.type === 'text' && !event.whole && waiting.get(chatId);
    if (joined) {
      joined.delta += event.delta;
      return;
    }
    handOn(chatId);
    apply(event);
    if (event.type === 'text') waitAfterPiece(chatId);
  }
  return { take, flush: () => [...waiting.keys()].forEach(handOn) };
}
