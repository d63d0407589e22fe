// How the page asks. Answers can arrive out of order, and each of these drops the late ones.
//
// `useAnswer` is for what a component shows. It asks by itself: at first, when the subject changes, and as often as it polls.
// `useAnswerInSight` does the same for what has to be fresh whenever the user comes back to a tab.
// `useNewest` is for a component that asks at a time of its own, such as for the next page of a list.
// `sharedLoad` (shared-load.ts) is for what many components need and one request can answer, such as the installed tools.
// `usePoll` (poll.ts) is for what repeats and shows no answer.
//
// `useAnswer` remembers the question that it asked last. An answer to any other question is late and has no effect. The value
// that it keeps belongs to a subject: as soon as `about` changes, the old value is gone, even before the new one is there.
import { use, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { InSight, usePoll, type PollOptions } from './poll.js';
import { sentenceOf } from './sentence.js';

/**
 * Call `const isNewest = begin()` before the request, and after each `await` do `if (!isNewest()) return`. It turns false with
 * the next `begin`, and when the component goes. `join` begins no new round: use it for a further page of the same list.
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
  /** True for the first load and for `reload`, never for a poll. */
  loading: boolean;
  reload: () => void;
  /** Changes the kept value, such as after a write. A question that was under way is asked again, as its answer is stale. */
  patch: (change: (value: T) => T) => void;
}

export interface AnswerOptions extends PollOptions {
  /** A change of this value reloads. */
  reloadOn?: unknown;
}

/**
 * `about` lists all that the question depends on. A reload keeps the old value in sight until the new one is there, and a poll
 * that brings the same JSON renders nothing. Without `ask`, nothing is asked.
 */
export function useAnswer<T>(
  ask: (() => Promise<T>) | null | undefined | false,
  about: readonly unknown[],
  { reloadOn, ...poll }: AnswerOptions = {},
): Answer<T> {
  // oxlint-disable-next-line react/exhaustive-deps, react/use-memo
  const subject = useMemo(() => ({}), about);
  const [reloads, setReloads] = useState(0);
  const round = useMemo(() => ({ subject, reloads, reloadOn }), [subject, reloads, reloadOn]);
  const [last, setLast] = useState<{ round: { subject: object }; value?: T | undefined; error?: string }>();
  const underWay = useRef<object>(null);

  async function load(polled: boolean): Promise<void> {
    if (!ask) return;
    const question = (underWay.current = {});
    const outcome = await ask().then(
      value => ({ value }),
      (e: unknown) => ({ error: sentenceOf(e) }),
    );
    if (underWay.current !== question) return;
    underWay.current = null;
    setLast(old => {
      const kept = old?.round.subject === subject ? old : undefined;
      if ('error' in outcome) return { round, value: kept?.value, error: outcome.error };
      return polled && kept && !kept.error && isSameJson(kept.value, outcome.value) ? kept : { round, ...outcome };
    });
  }
  useEffect(() => {
    void load(false);
    return () => {
      underWay.current = null;
    };
    // `ask` is a new function at each render, but asks the same as long as `about` is the same.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [round]);
  // A poll that falls due while a question is under way is left out.
  usePoll(() => (underWay.current ? undefined : load(true)), poll);

  const reload = useCallback(() => setReloads(n => n + 1), []);
  const patch = useCallback(
    (change: (value: T) => T) => {
      setLast(old => (old?.round.subject === subject && old.value !== undefined ? { ...old, value: change(old.value) } : old));
      if (!underWay.current) return;
      underWay.current = null;
      reload();
    },
    [subject, reload],
  );
  const own = last?.round.subject === subject ? last : undefined;
  return { value: own?.value, error: own?.error, loading: Boolean(ask) && own?.round !== round, reload, patch };
}

/** A tab stays mounted all day, so this asks whenever the tab comes into sight, and never while it is out of sight. */
export function useAnswerInSight<T>(ask: Parameters<typeof useAnswer<T>>[0], about: readonly unknown[]): Answer<T> {
  const inSight = use(InSight);
  return useAnswer(inSight && ask, about, { reloadOn: inSight });
}

const withCollections = (_: string, value: unknown) => (value instanceof Map || value instanceof Set ? [...value] : value);
export const isSameJson = (a: unknown, b: unknown) => JSON.stringify(a, withCollections) === JSON.stringify(b, withCollections);
