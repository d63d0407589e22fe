import type { Dispatch, SetStateAction } from 'react';
import { flushSync } from 'react-dom';

/** What to leave in a field after its text was sent and saved: only what the user has typed since. */
export const typedSince = (sent: string, now: string): string => (now.startsWith(sent) ? now.slice(sent.length) : now);

/**
 * Takes a saved text out of its field and leaves what was typed since. It renders at once: a key pressed before a later render
 * would bring the whole text back.
 */
export const takeOutSent = (sent: string, setText: Dispatch<SetStateAction<string>>): void =>
  flushSync(() => setText(now => typedSince(sent, now)));
