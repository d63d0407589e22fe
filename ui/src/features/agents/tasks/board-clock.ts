// The time for the Tasks mode. It is in a store, so that each tick renders only what it changes, not hundreds of rows.
import { useLayoutEffect } from 'react';
import { create } from 'zustand';
import { usePoll } from '../../../api/poll.js';

const useClock = create(() => ({ now: Date.now() }));
const tick = () => useClock.setState({ now: Date.now() });

/** Runs the clock while the screen is in sight, every second if something is `live`. It also ticks when a board arrives. */
export function useBoardClock(live: boolean, updatedAt: number | undefined): void {
  useLayoutEffect(tick, [updatedAt]);
  usePoll(tick, { every: live ? 1000 : 30_000 });
}

/** A text or number that follows the clock. The component renders again only when that value changes. */
export const useTimed = <T extends string | number | null>(read: (now: number) => T): T => useClock(({ now }) => read(now));
