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
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { changeKeptAnswer, keepAnswer, keptAnswer } from './kept-answers.js';
import { thisMoment, type Change, type Moment } from './known-changes.js';
import { useInSight, usePoll, type PollOptions } from './poll.js';
import { FRESH_MS, useRenewal, type Renewal } from './renewal.js';
import { sentenceOf } from './sentence.js';
import { whenUserIsDone } from './user-busy.js';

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
  /** One sentence. After a failed reload the old value stays beside it. */
  error: string | undefined;
  /** True for the first load and for `reload`, but not for polls and renewals. */
  loading: boolean;
  /** Whether any answer is under way. */
  isAsking: () => boolean;
  reload: () => void;
  /** Changes the kept value, such as after a write. A request that is under way is sent again, as its answer would be out of date. */
  patch: (change: (value: T) => T) => void;
}

/** Gets the value in sight, as an answer may have to keep a part of it. */
type Ask<T> = ((shown: T | undefined) => Promise<T>) | null | undefined | false;

export interface AnswerOptions extends PollOptions {
  /** A change of this value reloads. */
  reloadOn?: unknown;
  /** For a view that is opened again and again: with the same name and `about`, it starts with the last answer of the one before. */
  keptAs?: string;
}

const nameOf = (keptAs: string | undefined, about: readonly unknown[]) => keptAs && JSON.stringify([keptAs, ...about]);

interface Round {
  subject: object;
  reloadOn?: unknown;
}
interface Last<T> {
  round: Round;
  value?: T | undefined;
  error?: string;
}

interface Question {
  /** The value was changed here since, so the answer would be out of date. */
  isStale: boolean;
}
interface QuestionOptions extends Pick<AnswerOptions, 'reloadOn'> {
  /** Under this name, the answer is kept when the view is closed. */
  keptName?: string | undefined;
  /** A new answer replaces the rows in sight only when the user is done with them. */
  keepsRows?: boolean;
}

/** What `useAnswer` and `useAnswerInSight` have in common. */
function useQuestion<T>(ask: Ask<T>, about: readonly unknown[], { reloadOn, keptName, keepsRows = false }: QuestionOptions) {
  // oxlint-disable-next-line react/exhaustive-deps, react/use-memo
  const subject = useMemo(() => ({}), about);
  const [reloads, setReloads] = useState(0);
  const round = useMemo(() => ({ subject, reloads, reloadOn }), [subject, reloads, reloadOn]);
  const [last, setLast] = useState<Last<T>>();
  const underWay = useRef<Question>(null);
  const asked = useRef<Moment>(null);

  /** What is known about the current subject. */
  const ownOf = useCallback(
    (known: Last<T> | undefined): Last<T> | undefined => {
      if (known?.round.subject === subject) return known;
      const value = keptName === undefined ? undefined : (keptAnswer(keptName) as T | undefined);
      return value === undefined ? undefined : { round: { subject }, value };
    },
    [subject, keptName],
  );
  const current = ownOf(last);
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
    // After another choice, such as a filter, the rows in sight are no longer wanted, and go at once.
    if (keepsRows && value !== undefined && current?.round.reloadOn === reloadOn) {
      const arrivedAt = Date.now();
      await whenUserIsDone();
      if (Date.now() - arrivedAt >= FRESH_MS) question.isStale = true;
    }
    if (underWay.current !== question) return;
    if (question.isStale) return reload();
    underWay.current = null;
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
        if (keptName !== undefined) changeKeptAnswer(keptName, change);
        return;
      }
      setLast(old => {
        const known = ownOf(old);
        return known?.value === undefined ? old : { ...known, value: change(known.value) };
      });
      if (underWay.current) underWay.current.isStale = true;
    },
    [ownOf, keptName],
  );
  useEffect(() => {
    if (keptName !== undefined && value !== undefined) keepAnswer(keptName, value);
  }, [keptName, value]);
  const isAsking = useCallback(() => underWay.current !== null, []);
  const answer: Answer<T> = {
    value,
    error: current?.error,
    loading: Boolean(ask) && current?.round !== round,
    isAsking,
    reload,
    patch,
  };
  return { answer, asked, load };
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
  const { answer, load } = useQuestion(ask, about, { reloadOn, keptName: nameOf(keptAs, about) });
  usePoll(() => (answer.isAsking() ? undefined : load()), poll);
  return answer;
}

export interface SightOptions<T> extends Omit<AnswerOptions, 'unseen'>, Pick<Renewal, 'beside' | 'freshFor' | 'whileBusy'> {
  /** Which changes affect what is shown. */
  isAbout?: (change: Change, shown: T | undefined) => boolean;
}

/** For what a tab shows. The first request waits until the tab is in sight, and `useRenewal` decides when to ask again. */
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
  const { answer, asked, load } = useQuestion(isSeen && ask, [subject, isSeen], {
    reloadOn,
    keptName: nameOf(keptAs, about),
    keepsRows: !renewal.whileBusy,
  });
  usePoll(() => (answer.isAsking() ? undefined : load()), { every });
  useRenewal({
    ...renewal,
    asked,
    isAsking: answer.isAsking,
    isAbout: isAbout && (change => isAbout(change, answer.value)),
    renew: () => void load(),
  });
  return answer;
}

const withCollections = (_: string, value: unknown) => (value instanceof Map || value instanceof Set ? [...value] : value);
export const isSameJson = (a: unknown, b: unknown) => JSON.stringify(a, withCollections) === JSON.stringify(b, withCollections);
