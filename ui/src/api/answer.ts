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
import { whenUserIsDone } from './user-busy.js';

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
  /** True for the first load and for `reload`. Polls and most renewals show no sign of it. */
  loading: boolean;
  reload: () => void;
  /** Changes the kept value, such as after a write. A question that was under way is asked again, as its answer is stale. */
  patch: (change: (value: T) => T) => void;
}

/** Gets the value that is in sight, of which an answer may have to keep something. */
type Ask<T> = ((shown: T | undefined) => Promise<T>) | null | undefined | false;

export interface AnswerOptions extends PollOptions {
  /** A change of this value reloads. */
  reloadOn?: unknown;
  /** For a view that comes and goes: with the same name and `about`, the next one starts with this one's last answer. */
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

interface QuestionOptions extends Pick<AnswerOptions, 'reloadOn'>, Pick<SightOptions<unknown>, 'picksRows'> {
  /** Under this name, the answer outlives the view. */
  keptUnder?: string | undefined;
}

/** What both kinds of answer have in common. */
function useQuestion<T>(ask: Ask<T>, about: readonly unknown[], { reloadOn, keptUnder, picksRows = false }: QuestionOptions) {
  // oxlint-disable-next-line react/exhaustive-deps, react/use-memo
  const subject = useMemo(() => ({}), about);
  /** Another object for each reload. */
  const [reloading, setReloading] = useState({ keepsRows: false });
  const round = useMemo(() => ({ subject, reloading, reloadOn }), [subject, reloading, reloadOn]);
  const [last, setLast] = useState<Last<T>>();
  const underWay = useRef<{ isStale: boolean }>(null);
  const asked = useRef<Moment>(null);

  /** What is known about the current subject. */
  const ownOf = useCallback(
    (known: Last<T> | undefined): Last<T> | undefined => {
      if (known?.round.subject === subject) return known;
      const value = keptUnder === undefined ? undefined : (keptAnswer(keptUnder) as T | undefined);
      return value === undefined ? undefined : { round: { subject }, value };
    },
    [subject, keptUnder],
  );
  const current = ownOf(last);
  const value = current?.value;

  const reload = useCallback(() => setReloading({ keepsRows: picksRows }), [picksRows]);

  /**
   * Asks even if a question is under way, whose answer then has no effect. With `keepsRows`, the new answer takes the place of the
   * rows in sight only when the user is done with them.
   */
  async function load(keepsRows = false): Promise<void> {
    if (!ask) return;
    const question = (underWay.current = { isStale: false });
    asked.current = thisMoment();
    // After another choice, such as a filter, the rows in sight are no longer what the user wants.
    const replacesRows = keepsRows && value !== undefined && current?.round.reloadOn === reloadOn;
    const outcome = await ask(value).then(
      value => ({ value }),
      (e: unknown) => ({ error: sentenceOf(e) }),
    );
    if (replacesRows) await whenUserIsDone();
    if (underWay.current !== question) return;
    if (question.isStale) return setReloading({ keepsRows });
    underWay.current = null;
    setLast(old => {
      const kept = ownOf(old);
      if ('error' in outcome) return { round, value: kept?.value, error: outcome.error };
      if (!kept || !isSameJson(kept.value, outcome.value)) return { round, ...outcome };
      return kept.round === round && !kept.error ? kept : { round, value: kept.value };
    });
  }
  useEffect(() => {
    void load(reloading.keepsRows);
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
        if (keptUnder !== undefined) changeKeptAnswer(keptUnder, change);
        return;
      }
      setLast(old => {
        const known = ownOf(old);
        return known?.value === undefined ? old : { ...known, value: change(known.value) };
      });
      if (underWay.current) underWay.current.isStale = true;
    },
    [ownOf, keptUnder],
  );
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
  return { answer, asked, isAsking: () => underWay.current !== null, load };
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
  const { answer, isAsking, load } = useQuestion(ask, about, { reloadOn, keptUnder: nameOf(keptAs, about) });
  usePoll(() => (isAsking() ? undefined : load()), poll);
  return answer;
}

export interface SightOptions<T> extends Omit<AnswerOptions, 'unseen'>, Pick<Renewal, 'beside' | 'freshFor' | 'whileBusy'> {
  /** Which changes concern what is shown. */
  isAbout?: (change: Change, shown: T | undefined) => boolean;
  /** For rows that are ticked to be changed together: `reload` keeps their places, too, and `loading` also tells of a renewal. */
  picksRows?: boolean | undefined;
}

/** For what a tab shows. Nothing is asked before the tab is in sight, and from then on `useRenewal` says when to ask again. */
export function useAnswerInSight<T>(
  ask: Ask<T>,
  about: readonly unknown[],
  { reloadOn, every, isAbout, keptAs, picksRows, ...renewal }: SightOptions<T> = {},
): Answer<T> {
  const inSight = useInSight();
  // oxlint-disable-next-line react/exhaustive-deps, react/use-memo
  const subject = useMemo(() => ({}), about);
  const [seen, setSeen] = useState<object>();
  if (inSight && seen !== subject) setSeen(subject);
  const isSeen = seen === subject;
  const { answer, asked, isAsking, load } = useQuestion(isSeen && ask, [subject, isSeen], {
    reloadOn,
    keptUnder: nameOf(keptAs, about),
    picksRows,
  });
  usePoll(() => (isAsking() ? undefined : load()), { every });
  useRenewal({
    ...renewal,
    asked,
    isAsking,
    isAbout: isAbout && (change => isAbout(change, answer.value)),
    renew: picksRows ? answer.reload : () => void load(!renewal.whileBusy),
  });
  return answer;
}

const withCollections = (_: string, value: unknown) => (value instanceof Map || value instanceof Set ? [...value] : value);
export const isSameJson = (a: unknown, b: unknown) => JSON.stringify(a, withCollections) === JSON.stringify(b, withCollections);
