// Repeats a function at intervals, but never twice at the same time, and not for a view that is out of sight.
import { createContext, useContext, useEffect, useEffectEvent, useRef, useSyncExternalStore } from 'react';
import { nextPause } from '#contract/next-pause.js';

/** Whether the tab that contains a component is shown. Components outside the tabs are always in sight. */
export const InSight = createContext(true);

function onVisibilityChange(changed: () => void): () => void {
  document.addEventListener('visibilitychange', changed);
  return () => document.removeEventListener('visibilitychange', changed);
}

/** False while another tab is shown, or the window is minimised. */
export function useInSight(): boolean {
  const windowShown = useSyncExternalStore(onVisibilityChange, () => !document.hidden);
  return useContext(InSight) && windowShown;
}

/**
 * Calls `round` after `first` milliseconds, and again `every` milliseconds after each call has finished, or later if it was slow.
 * The returned function stops this. `round` has to handle its own errors.
 */
export function startPoll(round: () => unknown, { every, first = every }: { every: number; first?: number }): () => void {
  let stopped = false;
  async function run() {
    const begun = performance.now();
    try {
      await round();
    } finally {
      if (!stopped) timer = setTimeout(run, nextPause(every, performance.now() - begun));
    }
  }
  let timer = setTimeout(run, first);
  return () => {
    stopped = true;
    clearTimeout(timer);
  };
}

export interface PollOptions {
  /** The milliseconds between two calls. Without it, there is no polling. */
  every?: number | null | undefined;
}

/** Polls while the component is in sight, beginning after one interval. A call that was missed out of sight is made on return. */
export function usePoll(round: () => unknown, { every }: PollOptions): void {
  const awake = useInSight();
  const lastAt = useRef<number>(null);
  const run = useEffectEvent(() => {
    lastAt.current = Date.now();
    return round();
  });
  useEffect(() => {
    if (!every) return;
    lastAt.current ??= Date.now();
    if (awake) return startPoll(() => run(), { every, first: Math.min(every, lastAt.current + every - Date.now()) });
  }, [every, awake]);
}
