import { useSyncExternalStore } from 'react';
import { today } from './dates.js';

const CHECK_MS = 60_000;

const watching = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

/** One timer for all. It does not wait for midnight, as a timer stands still while the computer sleeps. */
function onNewDay(changed: () => void): () => void {
  watching.add(changed);
  timer ??= setInterval(() => {
    for (const check of watching) check();
  }, CHECK_MS);
  return () => {
    watching.delete(changed);
    if (watching.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
}

/** The first moment of the user's day, in milliseconds. What shows anything by it changes with the day, also overnight. */
export const useToday = (): number => useSyncExternalStore(onNewDay, () => today().getTime());
