// How the page asks. Answers can arrive out of order, and each of these drops the late ones.
//
// `useAnswer` is for what a component shows. It asks by itself: at first, when the subject changes, and as often as it polls.
// `useAnswerInSight` is for what a tab shows, which others may change: it also asks when the user comes back to it.
// `useNewest` is for a component that asks at a time of its own, such as for the next page of a list.
// `sharedLoad` (shared-load.ts) is for what many components need and one request can answer, such as the installed tools.
// `usePoll` (poll.ts) is for what repeats and shows no answer.
//
// `useAnswer` remembers the question that it asked last. An answer to any other question is late and has no effect. The value
// that it keeps belongs to a subject: as soon as `about` changes, the old value is gone, even before the new one is there.
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { changeKeptAnswer, keepAnswer, keptAnswer } from './kept-answers.js';
import { thisMoment, type Change, type Moment } from './known-changes.js';
import { useInSight, usePoll, type PollOptions } from './poll.js';
import { useRenewal, type Renewal } from './renewal.js';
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
      const begun = round.current;
      return () => begun === round.current;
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

type Ask<T> = (() => Promise<T>) | null | undefined | false;

export interface AnswerOptions extends PollOptions {
  /** A change of this value reloads. */
  reloadOn?: unknown;
  /** For a view that comes and goes: with the same name and `about`, the next one starts with this one's last answer. */
  keptAs?: string;
}

const nameOf = (keptAs: string | undefined, about: readonly unknown[]) => keptAs && JSON.stringify([keptAs, ...about]);

interface Last<T> {
  round: { subject: object };
  value?: T | undefined;
  error?: string;
}

/** What both kinds of answer have in common. Under the name `keptUnder`, the answer outlives the view. */
function useQuestion<T>(ask: Ask<T>, about: readonly unknown[], reloadOn?: unknown, keptUnder?: string) {
  // oxlint-disable-next-line react/exhaustive-deps, react/use-memo
  const subject = useMemo(() => ({}), about);
  const [reloads, setReloads] = useState(0);
  const round = useMemo(() => ({ subject, reloads, reloadOn }), [subject, reloads, reloadOn]);
  const [last, setLast] = useState<Last<T>>();
  const underWay = useRef<object>(null);
  const asked = useRef<Moment>(null);

  /** What is known about the subject of now. */
  const ownOf = useCallback(
    (known: Last<T> | undefined): Last<T> | undefined => {
      if (known?.round.subject === subject) return known;
      const value = keptUnder === undefined ? undefined : (keptAnswer(keptUnder) as T | undefined);
      return value === undefined ? undefined : { round: { subject }, value };
    },
    [subject, keptUnder],
  );

  /** What the answer waits for before it is shown. One that is asked in its place waits, too. */
  const wait = useRef<(() => Promise<void>) | undefined>(undefined);
  async function load(untilShown = wait.current): Promise<void> {
    if (!ask) return;
    const question = (underWay.current = {});
    wait.current = untilShown;
    asked.current = thisMoment();
    const outcome = await ask().then(
      value => ({ value }),
      (e: unknown) => ({ error: sentenceOf(e) }),
    );
    await untilShown?.();
    if (underWay.current !== question) return;
    underWay.current = null;
    wait.current = undefined;
    setLast(old => {
      const kept = ownOf(old);
      if ('error' in outcome) return { round, value: kept?.value, error: outcome.error };
      if (!kept || !isSameJson(kept.value, outcome.value)) return { round, ...outcome };
      return kept.round === round && !kept.error ? kept : { round, value: kept.value };
    });
  }
  useEffect(() => {
    void load();
    return () => {
      underWay.current = null;
    };
    // `ask` is a new function at each render, but asks the same as long as `about` is the same.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [round]);

  // Nothing of a new subject is in sight yet.
  useEffect(() => () => void (wait.current = undefined), [subject]);

  const isGone = useRef(false);
  useEffect(() => {
    isGone.current = false;
    return () => {
      isGone.current = true;
    };
  }, []);

  const reload = useCallback(() => setReloads(n => n + 1), []);
  const patch = useCallback(
    (change: (value: T) => T) => {
      if (isGone.current) {
        if (keptUnder !== undefined) changeKeptAnswer(keptUnder, change);
        return;
      }
      setLast(old => {
        const known = ownOf(old);
        return known?.value === undefined ? old : { ...known, value: change(known.value) };
      });
      if (!underWay.current) return;
      underWay.current = null;
      reload();
    },
    [ownOf, reload, keptUnder],
  );
  const current = ownOf(last);
  const value = current?.value;
  useEffect(() => {
    if (keptUnder !== undefined && value !== undefined) keepAnswer(keptUnder, value);
  }, [keptUnder, value]);
  const answer: Answer<T> = {
    value,
    error: current?.error,
    loading: Boolean(ask) && current?.round !== round,
    reload,
    patch,
  };
  return {
    answer,
    asked,
    isAsking: () => underWay.current !== null,
    /** Asks again without a sign of it, unless a question is under way. */
    askAgain: () => (underWay.current ? undefined : load()),
    /** Asks again even if a question is under way, whose answer is stale. */
    askAnew: load,
  };
}

/**
 * `about` lists all that the question depends on. A reload keeps the old value in sight until the new one is there, and an
 * answer with the same JSON keeps the same object. Without `ask`, nothing is asked.
 */
export function useAnswer<T>(
  ask: Ask<T>,
  about: readonly unknown[],
  { reloadOn, keptAs, ...poll }: AnswerOptions = {},
): Answer<T> {
  const { answer, askAgain } = useQuestion(ask, about, reloadOn, nameOf(keptAs, about));
  usePoll(askAgain, poll);
  return answer;
}

export interface SightOptions<T> extends Omit<AnswerOptions, 'unseen'>, Pick<Renewal, 'beside' | 'freshFor' | 'whileBusy'> {
  /** Which changes concern what is shown. */
  isAbout?: (change: Change, shown: T | undefined) => boolean;
}

/** For what a tab shows. Nothing is asked before the tab is in sight, and from then on `useRenewal` says when to ask again. */
export function useAnswerInSight<T>(
  ask: Ask<T>,
  about: readonly unknown[],
  { reloadOn, every, isAbout, keptAs, ...renewal }: SightOptions<T> = {},
): Answer<T> {
  const inSight = useInSight();
  // oxlint-disable-next-line react/exhaustive-deps, react/use-memo
  const subject = useMemo(() => ({}), about);
  const [seen, setSeen] = useState<object>();
  if (inSight && seen !== subject) setSeen(subject);
  const isSeen = seen === subject;
  const { answer, asked, isAsking, askAgain, askAnew } = useQuestion(
    isSeen && ask,
    [subject, isSeen],
    reloadOn,
    nameOf(keptAs, about),
  );
  usePoll(askAgain, { every });
  useRenewal({
    ...renewal,
    asked,
    isAsking,
    isAbout: isAbout && (change => isAbout(change, answer.value)),
    renew: (_, untilShown) => void askAnew(untilShown),
  });
  return answer;
}

const withCollections = (_: string, value: unknown) => (value instanceof Map || value instanceof Set ? [...value] : value);
export const isSameJson = (a: unknown, b: unknown) => JSON.stringify(a, withCollections) === JSON.stringify(b, withCollections);
