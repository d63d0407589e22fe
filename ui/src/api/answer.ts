// Answers can overtake each other. These two hooks see to it that only the newest one is shown.
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { sentenceOf } from './sentence.js';

/**
 * For requests that the component starts itself: `const isNewest = begin()` before the call, and after each `await`
 * `if (!isNewest()) return`. A later begin, or the end of the component, makes it false. `join` follows the round that
 * runs: for a further page of the same list.
 */
export function useNewest() {
  const round = useRef(0);
  useEffect(() => () => void round.current++, []);
  return useMemo(() => {
    const join = () => {
      const own = round.current;
      return () => own === round.current;
    };
    const begin = () => {
      round.current++;
      return join();
    };
    return { begin, join };
  }, []);
}

export interface Answer<T> {
  value: T | undefined;
  /** One sentence; after a failed reload the old value stays beside it. */
  error: string | undefined;
  loading: boolean;
  reload: () => void;
}

/**
 * Asks when the component mounts and again whenever `about` changes; an answer about something else is never shown.
 * Reloading keeps the value in sight until the new one is there. Nothing is asked while `ask` is missing.
 */
export function useAnswer<T>(ask: (() => Promise<T>) | null | undefined | false, about: readonly unknown[]): Answer<T> {
  // oxlint-disable-next-line react/exhaustive-deps, react/use-memo
  const subject = useMemo(() => ({}), about);
  const [round, setRound] = useState(0);
  const [last, setLast] = useState<{ subject: object; round: number; value?: T | undefined; error?: string }>();
  useEffect(() => {
    if (!ask) return;
    let late = false;
    ask().then(
      value => late || setLast({ subject, round, value }),
      (e: unknown) =>
        late ||
        setLast(old => ({ subject, round, value: old?.subject === subject ? old.value : undefined, error: sentenceOf(e) })),
    );
    return () => {
      late = true;
    };
    // `ask` is a new function at each render, but asks the same as long as `about` is the same.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [subject, round]);
  const own = last?.subject === subject ? last : undefined;
  return {
    value: own?.value,
    error: own?.error,
    loading: Boolean(ask) && own?.round !== round,
    reload: useCallback(() => setRound(n => n + 1), []),
  };
}
