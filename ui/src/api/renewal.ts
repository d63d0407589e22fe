import { createContext, useContext, useEffect, useEffectEvent, type RefObject } from 'react';
import { watchClock } from '#contract/watch-clock.js';
import { ageOf } from './age.js';
import { changesSince, onChange, type Change, type Moment } from './known-changes.js';
import { useInSight } from './poll.js';
import { isUserBusy } from './user-busy.js';

/** An answer that is younger than this is not asked for again, unless a change of it is known. */
export const FRESH_MS = 10_000;
/** Agents write several things in a row: the first is shown at once, and the others together. */
const BURST_MS = 500;

/** For all that is shown beside the tabs: the id of the active one. A switch to another tab counts as coming back. */
export const BesideTab = createContext('');

export interface Renewal {
  /** When the view last asked, for whatever reason; null before its first request. */
  asked: RefObject<Moment | null>;
  /** For how many milliseconds an answer counts as fresh. */
  freshFor?: number | undefined;
  /** While this is true, the view keeps its rows in place. It is `isUserBusy` unless the view is a table, or has no rows. */
  isBusy?: (() => boolean) | undefined;
  /** Which changes affect the view. */
  isAbout?: ((change: Change) => boolean) | undefined;
  /** Whether the view waits for an answer, which would be dropped if it asked again. */
  isAsking?: (() => boolean) | undefined;
  /** Asks again, and keeps showing the old value meanwhile. */
  renew: () => void;
}

const never = () => false;

/**
 * The one rule by which a view learns of changes. When its tab or the window comes back to the front, when the computer has slept,
 * and after a burst of known changes, it asks again if its answer is out of date. Out of sight it never asks.
 */
export function useRenewal(renewal: Renewal): void {
  const { asked, freshFor = FRESH_MS, isBusy = isUserBusy, isAbout = never, isAsking = never, renew } = renewal;
  const inSight = useInSight();
  const beside = useContext(BesideTab);
  const isNews = useEffectEvent((change: Change) => isAbout(change));
  const mustWait = useEffectEvent(() => isAsking() || isBusy());
  const look = useEffectEvent(() => {
    if (!asked.current) return;
    const { at, changes } = asked.current;
    // An answer that is under way will be new enough, unless something has changed since it was asked for.
    const isOld = ageOf(at) >= freshFor && !isAsking();
    if (isOld || changesSince(changes).some(isAbout)) renew();
  });
  useEffect(() => {
    if (!inSight) return;
    let burst: ReturnType<typeof setTimeout> | undefined;
    let lastBurst = 0;
    const endBurst = () => {
      // If each burst dropped the answer under way, a slow server's would never be shown while agents write all the time.
      burst = mustWait() ? setTimeout(endBurst, BURST_MS) : undefined;
      if (burst) return;
      lastBurst = performance.now();
      look();
    };
    const stopHearing = onChange(change => {
      if (isNews(change)) burst ??= setTimeout(endBurst, Math.max(0, lastBurst + BURST_MS - performance.now()));
    });
    const comeBack = () => look();
    window.addEventListener('focus', comeBack);
    comeBack();
    const stopClock = watchClock(comeBack);
    return () => {
      stopClock();
      clearTimeout(burst);
      stopHearing();
      window.removeEventListener('focus', comeBack);
    };
  }, [inSight, beside]);
}
