// The one way to do something again and again: never two rounds at once, and none for a view that nobody sees.
import { createContext, useContext, useEffect, useEffectEvent, useRef, useSyncExternalStore } from 'react';

/** Whether the tab around a component is shown. What stands outside the tabs is always in sight. */
export const InSight = createContext(true);

function onVisibilityChange(changed: () => void): () => void {
  document.addEventListener('visibilitychange', changed);
  return () => document.removeEventListener('visibilitychange', changed);
}

/** False while the component's tab is behind another or the window is minimised. */
export function useInSight(): boolean {
  const windowShown = useSyncExternalStore(onVisibilityChange, () => !document.hidden);
  return useContext(InSight) && windowShown;
}

/**
 * Runs `round` after `first` milliseconds, and then `every` milliseconds after each round has ended, until the returned
 * function is called. A round deals with its own failures.
 */
export function startPoll(round: () => unknown, { every, first = every }: { every: number; first?: number }): () => void {
  let stopped = false;
  async function run() {
    try {
      await round();
    } finally {
      if (!stopped) timer = setTimeout(run, every);
    }
  }
  let timer = setTimeout(run, first);
  return () => {
    stopped = true;
    clearTimeout(timer);
  };
}

export interface PollOptions {
  /** Milliseconds between rounds; without it nothing is polled. */
  every?: number | null | undefined;
  /** The poll goes on while the view is out of sight. */
  unseen?: boolean | undefined;
}

/** Polls while the component is in sight, first after one interval. A round that fell due meanwhile runs on its return. */
export function usePoll(round: () => unknown, { every, unseen = false }: PollOptions): void {
  const awake = useInSight() || unseen;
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
