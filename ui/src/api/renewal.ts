import { useEffect, useEffectEvent, useRef, type RefObject } from 'react';
import { isUserBusy, whenUserIsDone } from './user-busy.js';
import { changesSince, onChange, thisMoment, type Change, type Moment } from './known-changes.js';
import { useInSight } from './poll.js';

/** What a server said more recently is not asked for again, unless a change of it is known. */
export const FRESH_MS = 10_000;
/** Agents write several things in a row: the first shows at once, and the others together. */
const BURST_MS = 500;
const CLOCK_MS = 10_000;

export interface Renewal {
  /** When the view asked last, for whatever reason; null before it has asked at all. */
  asked: RefObject<Moment | null>;
  /** The tab that the view stands beside, if it is in none: another one there counts as coming back. */
  beside?: string | undefined;
  /** For how many milliseconds an answer counts as fresh. */
  freshFor?: number | undefined;
  /** Also renews while the user is busy with rows: this view has none that could move. */
  whileBusy?: boolean | undefined;
  /** Which changes concern the view. */
  isAbout?: ((change: Change) => boolean) | undefined;
  /** Whether the view waits for an answer, which asking again would drop. */
  isAsking?: (() => boolean) | undefined;
  /**
   * Asks again, and leaves in sight what is there. It gets what is known to have changed, which may be nothing, and what to wait
   * for before the answer is shown.
   */
  renew: (changes: readonly Change[], untilShown?: () => Promise<void>) => void;
}

const never = () => false;

/**
 * The one rule by which a view learns what others do: it asks again when its tab or the window comes back to the front, when
 * the computer has slept, and after a burst of known changes. A view that nobody sees asks for nothing, and catches up once when it comes back.
 */
export function useRenewal(renewal: Renewal): void {
  const { asked, beside, freshFor = FRESH_MS, whileBusy = false, isAbout = never, isAsking = never, renew } = renewal;
  const inSight = useInSight();
  /** How many changes were known when `renew` was called last: it need not ask about all that the view shows. */
  const handled = useRef(0);
  const isNews = useEffectEvent((change: Change) => isAbout(change));
  const mustWait = useEffectEvent(() => isAsking() || (!whileBusy && isUserBusy()));
  const look = useEffectEvent((wasInSight = false) => {
    if (!asked.current) return;
    const { at, changes: known } = asked.current;
    const changes = changesSince(Math.max(known, handled.current)).filter(isAbout);
    handled.current = thisMoment().changes;
    const isOld = Date.now() - at >= freshFor && !isAsking();
    // Before a slow server has answered, the user may be about to click one of the rows in sight.
    const untilShown = wasInSight && !whileBusy ? whenUserIsDone : undefined;
    if (changes.length > 0 || isOld) renew(changes, untilShown);
  });
  useEffect(() => {
    if (!inSight) return;
    let burst: ReturnType<typeof setTimeout> | undefined;
    let lastBurst = 0;
    const endBurst = () => {
      // While agents write all the time, a slow server's answers would otherwise never be shown.
      burst = mustWait() ? setTimeout(endBurst, BURST_MS) : undefined;
      if (burst) return;
      lastBurst = Date.now();
      look(true);
    };
    const stopHearing = onChange(change => {
      if (isNews(change)) burst ??= setTimeout(endBurst, Math.max(0, lastBurst + BURST_MS - Date.now()));
    });
    const comeBack = () => look();
    window.addEventListener('focus', comeBack);
    comeBack();
    let last = Date.now();
    const clock = setInterval(() => {
      const now = Date.now();
      if (now - last > 3 * CLOCK_MS) look(); // timers stand still while the computer sleeps
      last = now;
    }, CLOCK_MS);
    return () => {
      clearInterval(clock);
      clearTimeout(burst);
      stopHearing();
      window.removeEventListener('focus', comeBack);
    };
  }, [inSight, beside]);
}
