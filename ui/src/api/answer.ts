// Requests of components. Answers can arrive out of order, and each of these functions drops the late ones.
//
// `useAnswer` is for what a component shows. It asks by itself: at first, when the subject changes, and at each poll.
// `useAnswerInSight` is for what a tab shows and others may change: it also asks again when the user comes back to the tab.
// `useNewest` is for a component that decides itself when to ask, such as for the next page of a list.
// `sharedLoad` (shared-load.ts) is for what many components need and one request can answer, such as the installed tools.
// `usePoll` (poll.ts) is for repeated work whose answer is not shown.
//
// `useAnswer` remembers its last question. An answer to any other question is late and has no effect. The value that it keeps
// belongs to a subject: as soon as `about` changes, the old value is gone, even before the new one has arrived.
//
// A query library could replace `useQuestion` and kept-answers.ts. The rules for when to ask again (renewal.ts) and when to show an
// answer (user-busy.ts) would still be ours.
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { ageOf } from './age.js';
import { changeKeptAnswer, keepAnswer, keptAnswer } from './kept-answers.js';
import { thisMoment, type Change, type Moment } from './known-changes.js';
import { useInSight, usePoll, type PollOptions } from './poll.js';
import { FRESH_MS, useRenewal, type Renewal } from './renewal.js';
import { sentenceOf } from './sentence.js';
import { isUserBusy, whenUserIsDone } from './user-busy.js';

/**
 * Call `const isNewest = begin()` before the request, and after each `await` do `if (!isNewest()) return`. It is false after the
 * next `begin`, and when the component is gone. `join` leaves the last `begin` valid: use it for a further page of the same list.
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
  /** One sentence. After a failed reload the old value stays beside it. A change of `reloadOn` removes it. */
  error: string | undefined;
  /** True for the first load and for `reload`, but not for polls and renewals. */
  loading: boolean;
  reload: () => void;
  /** For an action that needs the newest value: if an answer is under way, `loading` is true until it has arrived. */
  awaitAnswer: () => void;
  /** Changes the kept value, such as after a write. A request that is under way is sent again, as its answer would be out of date. */
  patch: (change: (value: T) => T) => void;
}

/** Receives the value in sight, for example to load as many rows again. */
type Ask<T> = ((shown: T | undefined) => Promise<T>) | null | undefined | false;

export interface AnswerOptions extends PollOptions {
  /** A change of this value reloads. */
  reloadOn?: unknown;
  /** For a view that is opened again and again: with the same name and `about`, it starts with the last answer of the one before. */
  keptAs?: string;
}

const cacheKeyOf = (keptAs: string | undefined, about: readonly unknown[]) => keptAs && JSON.stringify([keptAs, ...about]);

interface Last<T> {
  /** A new round begins with each subject, each `reload` and each change of `reloadOn`. */
  round: { subject: object; reloadOn?: unknown };
  value?: T | undefined;
  error?: string;
}

interface Question {
  /** Its answer is out of date: the value was changed here since, or the answer has waited too long for the user. */
  isStale: boolean;
}
interface QuestionOptions extends Pick<AnswerOptions, 'reloadOn'> {
  /** The answer is kept under this key when the view is closed. */
  cacheKey?: string | undefined;
  /** A new answer replaces the rows in sight only once this returns false. */
  isBusy?: () => boolean;
}

/** What `useAnswer` and `useAnswerInSight` have in common. */
function useQuestion<T>(ask: Ask<T>, about: readonly unknown[], { reloadOn, cacheKey, isBusy = () => false }: QuestionOptions) {
  // oxlint-disable-next-line react/exhaustive-deps, react/use-memo
  const subject = useMemo(() => ({}), about);
  const [reloads, setReloads] = useState(0);
  const round = useMemo(() => ({ subject, reloads, reloadOn }), [subject, reloads, reloadOn]);
  const [last, setLast] = useState<Last<T>>();
  const underWay = useRef<Question>(null);
  const asked = useRef<Moment>(null);

  /** The last answer if it is about the current subject, else the one that was kept. */
  const currentOf = useCallback(
    (last: Last<T> | undefined): Last<T> | undefined => {
      if (last?.round.subject === subject) return last;
      const value = cacheKey === undefined ? undefined : (keptAnswer(cacheKey) as T | undefined);
      return value === undefined ? undefined : { round: { subject }, value };
    },
    [subject, cacheKey],
  );
  const current = currentOf(last);
  const value = current?.value;

  const reload = useCallback(() => setReloads(n => n + 1), []);

  /** Asks even while a request is under way, whose answer then has no effect. */
  async function load(): Promise<void> {
    if (!ask) return;
    const question: Question = (underWay.current = { isStale: false });
    asked.current = thisMoment();
    const outcome = await ask(value).then(
      value => ({ value }),
      (e: unknown) => ({ error: sentenceOf(e) }),
    );
    // The rows in sight stay until the user is done, unless a change of `reloadOn`, such as a new filter, asks for others.
    if (value !== undefined && current?.round.reloadOn === reloadOn) {
      const arrivedAt = Date.now();
      await whenUserIsDone(isBusy);
      if (ageOf(arrivedAt) >= FRESH_MS) question.isStale = true;
    }
    if (underWay.current !== question) return;
    if (question.isStale) return reload();
    underWay.current = null;
    setLast(old => {
      const known = currentOf(old);
      if ('error' in outcome) return { round, value: known?.value, error: outcome.error };
      if (!known || !isSameJson(known.value, outcome.value)) return { round, ...outcome };
      return known.round === round && !known.error ? known : { round, value: known.value };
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

  const isGone = useRef(false);
  useEffect(() => {
    isGone.current = false;
    return () => {
      isGone.current = true;
    };
  }, []);

  const patch = useCallback(
    (change: (value: T) => T) => {
      if (isGone.current) {
        if (cacheKey !== undefined) changeKeptAnswer(cacheKey, change);
        return;
      }
      setLast(old => {
        const known = currentOf(old);
        return known?.value === undefined ? old : { ...known, value: change(known.value) };
      });
      if (underWay.current) underWay.current.isStale = true;
    },
    [currentOf, cacheKey],
  );
  useEffect(() => {
    if (cacheKey !== undefined && value !== undefined) keepAnswer(cacheKey, value);
  }, [cacheKey, value]);
  const isAsking = () => underWay.current !== null;
  const awaitAnswer = useCallback(() => {
    // The copy is another object than the current round, so `loading` is true until the next answer.
    if (underWay.current) setLast(old => old && { ...old, round: { ...old.round } });
  }, []);
  const answer: Answer<T> = {
    value,
    error: current?.round.reloadOn === reloadOn ? current?.error : undefined,
    loading: Boolean(ask) && current?.round !== round,
    reload,
    awaitAnswer,
    patch,
  };
  return { answer, asked, isAsking, load };
}

/**
 * `about` lists everything that the request depends on. A reload keeps the old value in sight until the new one has arrived, and
 * an answer with the same JSON keeps the same object. Without `ask`, there is no request.
 */
export function useAnswer<T>(
  ask: Ask<T>,
  about: readonly unknown[],
  { reloadOn, keptAs, ...poll }: AnswerOptions = {},
): Answer<T> {
  const { answer, isAsking, load } = useQuestion(ask, about, { reloadOn, cacheKey: cacheKeyOf(keptAs, about) });
  usePoll(() => (isAsking() ? undefined : load()), poll);
  return answer;
}

export interface SightOptions<T> extends AnswerOptions, Pick<Renewal, 'freshFor' | 'isBusy'> {
  /** Which changes affect what is shown. */
  isAbout?: (change: Change, shown: T | undefined) => boolean;
}

/** For what a tab shows. The first request waits until the tab is in sight, and `useRenewal` decides when to ask again. */
export function useAnswerInSight<T>(
  ask: Ask<T>,
  about: readonly unknown[],
  { reloadOn, every, isAbout, keptAs, isBusy = isUserBusy, ...renewal }: SightOptions<T> = {},
): Answer<T> {
  const inSight = useInSight();
  // oxlint-disable-next-line react/exhaustive-deps, react/use-memo
  const subject = useMemo(() => ({}), about);
  const [seen, setSeen] = useState<object>();
  if (inSight && seen !== subject) setSeen(subject);
  const isSeen = seen === subject;
  const { answer, asked, isAsking, load } = useQuestion(isSeen && ask, [subject, isSeen], {
    reloadOn,
    cacheKey: cacheKeyOf(keptAs, about),
    isBusy,
  });
  usePoll(() => (isAsking() ? undefined : load()), { every });
  useRenewal({
    ...renewal,
    isBusy,
    asked,
    isAsking,
    isAbout: isAbout && (change => isAbout(change, answer.value)),
    renew: () => void load(),
  });
  return answer;
}

const withCollections = (_: string, value: unknown) => (value instanceof Map || value instanceof Set ? [...value] : value);
export const isSameJson = (a: unknown, b: unknown) => JSON.stringify(a, withCollections) === JSON.stringify(b, withCollections);
