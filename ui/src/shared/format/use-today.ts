import { useSyncExternalStore } from 'react';
import { today } from './dates.js';

const CHECK_MS = 60_000;

const watching = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

/** One timer for all callers. It checks every minute and does not wait for midnight, as timers stop while the computer sleeps. */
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

/** The start of the user's day, in milliseconds. A component that uses it renders again when the next day begins. */
export const useToday = (): number => useSyncExternalStore(onNewDay, () => today().getTime());
