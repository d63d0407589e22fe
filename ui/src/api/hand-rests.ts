import { useMemo, useState } from 'react';
import { create } from 'zustand';

/** Whoever ticks one row after the other looks at the next one while the last is being saved. */
const REST_MS = 2500;
/** A pointer that has moved so lately is on its way to a row. */
const AIM_MS = 700;
/** For so long after a tick, the next row may still be read or aimed at. */
const READ_MS = 8000;
const LOOK_MS = 100;

const useHand = create(() => ({ rests: true }));
let tickedAt = -Infinity;
let movedAt = -Infinity;
let isOnTickBox = false;
let nextLook: ReturnType<typeof setTimeout> | undefined;

/** Some tests of what asks the servers have no page. */
const hasPage = () => typeof window !== 'undefined';
const hasKeyboard = (selector: string) => hasPage() && document.activeElement?.matches(selector) === true;

function look(): void {
  // Whoever writes in a row or reads its choices is still at it, however long that takes.
  if (!handRests() && hasKeyboard(':is(li, tr) input:not([data-date]), [role="option"]')) tickedAt = performance.now();
  const sinceTick = performance.now() - tickedAt;
  const isAiming = isOnTickBox || performance.now() - movedAt < AIM_MS;
  // Enter leads to the next cell of a column, where the next text belongs.
  const mayTickNext = isAiming || hasKeyboard('td :focus-visible');
  const rests = sinceTick >= (mayTickNext ? READ_MS : REST_MS);
  if (rests !== handRests()) useHand.setState({ rests });
  clearTimeout(nextLook);
  if (!rests) nextLook = setTimeout(look, LOOK_MS);
}

function noteMove({ target }: PointerEvent): void {
  movedAt = performance.now();
  isOnTickBox = target instanceof Element && target.closest('[role="checkbox"]') !== null;
  if (handRests()) look();
}
if (hasPage()) window.addEventListener('pointermove', noteMove, true);

/** Call it whenever the user has changed a row of a list. */
export function noteHand(): void {
  tickedAt = performance.now();
  look();
}

/** Call it when the user begins what the list has to show at once, such as a change of many rows. The next tick counts again. */
export function endHand(): void {
  tickedAt = -Infinity;
  useHand.setState({ rests: true }); // also while the keyboard is still among the choices that the change was picked from
}

/** Saves what was ticked or dropped in a list. On a slow server its row would move long after the click. */
export async function saveByHand<T>(save: () => Promise<T>): Promise<T> {
  noteHand();
  try {
    return await save();
  } finally {
    noteHand();
  }
}

/** While it is false, no row may move: it would come to lie under the next click. */
export const handRests = (): boolean => useHand.getState().rests;
export const useHandRests = (): boolean => useHand(({ rests }) => rests);

/** For rows that a slow server sends while the pointer is on its way to one of those in sight. */
export async function untilHandRests(): Promise<void> {
  if (handRests()) return;
  await new Promise<void>(resolve => {
    const stop = useHand.subscribe(() => {
      stop();
      resolve();
    });
  });
}

/** The value as it was when the hand rested last. A list may open while the hand is busy elsewhere, so the first is taken at once. */
export function useRested<T>(value: T): T {
  const rests = useHandRests();
  const [rested, setRested] = useState(value);
  const isFirst = rested === undefined || value === undefined;
  if ((rests || isFirst) && rested !== value) setRested(value);
  return rested;
}

/**
 * Tells how a row was when the hand rested last. A list that sorts its rows by what can be ticked in them goes by that, so that
 * they keep their places, and shows at once what is ticked.
 */
export function usePlaces<Row extends { id: number }>(rows: readonly Row[] | undefined): (row: Row) => Row {
  const rested = useRested(rows);
  return useMemo(() => {
    const former = new Map(rested?.map(row => [row.id, row]));
    return row => former.get(row.id) ?? row;
  }, [rested]);
}
