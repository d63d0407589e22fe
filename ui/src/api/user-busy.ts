// While the user ticks, moves or edits rows, no row may move, or the next click would hit another one.
import { useMemo, useState } from 'react';
import { create } from 'zustand';

/** After ticking a row, people look at the next one for about this long before they click it. */
const LOOK_MS = 2500;
/** If the pointer has moved this recently, it is on its way to a row. */
const AIM_MS = 700;
/** With the pointer or the focus at the next row, the user may take this long to read it. */
const READ_MS = 8000;
const CHECK_MS = 100;

const useIsUserBusy = create(() => false);
/** Whether the user is changing rows, or about to change the next one. */
export const isUserBusy = (): boolean => useIsUserBusy.getState();

let changedAt = -Infinity;
let movedAt = -Infinity;
let isOnTickBox = false;
let openEditors = 0;
let nextCheck: ReturnType<typeof setTimeout> | undefined;

/** Some tests of requests have no page. */
const hasPage = () => typeof window !== 'undefined';
const hasFocus = (selector: string) => hasPage() && document.activeElement?.matches(selector) === true;

function check(): void {
  // Typing in a row and reading its choices keep the user busy, however long they take.
  const isInRow = isUserBusy() && hasFocus(':is(li, tr) input:not([data-date]), [role="option"]');
  if (isInRow || openEditors > 0) changedAt = performance.now();
  const isAiming = isOnTickBox || performance.now() - movedAt < AIM_MS;
  // Enter moves the focus to the next cell of the column, which the user may edit next.
  const mayChangeNext = isAiming || hasFocus('td :focus-visible');
  const isBusy = performance.now() - changedAt < (mayChangeNext ? READ_MS : LOOK_MS);
  useIsUserBusy.setState(isBusy);
  clearTimeout(nextCheck);
  if (isBusy) nextCheck = setTimeout(check, CHECK_MS);
}

function noteMove({ target }: PointerEvent): void {
  movedAt = performance.now();
  isOnTickBox = target instanceof Element && target.closest('[role="checkbox"]') !== null;
  if (!isUserBusy()) check();
}
if (hasPage()) window.addEventListener('pointermove', noteMove, true);

/** Call it whenever the user has changed a row of a list. */
export function markUserBusy(): void {
  changedAt = performance.now();
  check();
}

/** For a table whose cells open for editing: its rows keep their places until the returned function is called. */
export function markOpenEditor(): () => void {
  openEditors++;
  markUserBusy();
  return () => {
    openEditors--;
    markUserBusy();
  };
}

/** Call it when the list must show a change at once, such as that of many rows. An open editor soon makes the user busy again. */
export function markUserDone(): void {
  changedAt = -Infinity;
  useIsUserBusy.setState(false); // not by `check`: the focus may still be in the menu from which the change was chosen
}

/** Saves a change that the user has made in a list. The rows keep their places until the user is done, even on a slow server. */
export async function saveKeepingRows<T>(save: () => Promise<T>): Promise<T> {
  markUserBusy();
  try {
    return await save();
  } finally {
    markUserBusy();
  }
}

/** Wait for this before showing rows that have arrived late, when the user may already be aiming at one of those in sight. */
export async function whenUserIsDone(): Promise<void> {
  if (!isUserBusy()) return;
  await new Promise<void>(resolve => {
    // The user is busy, so the next change can only be to "done".
    const stop = useIsUserBusy.subscribe(() => {
      stop();
      resolve();
    });
  });
}

/** The value as it was when the user was last not busy. The first value is used at once, as the user may be busy in another list. */
export function useSettled<T>(value: T): T {
  const isBusy = useIsUserBusy();
  const [settled, setSettled] = useState(value);
  const isFirst = settled === undefined || value === undefined;
  if ((!isBusy || isFirst) && settled !== value) setSettled(value);
  return settled;
}

/**
 * For a list that is sorted by something that can be ticked in its rows. Returns a function that returns a row as it was when the
 * user was last not busy. Sort by that, and each row keeps its place, but shows the new tick at once.
 */
export function usePlaces<Row extends { id: number }>(rows: readonly Row[] | undefined): (row: Row) => Row {
  const settled = useSettled(rows);
  return useMemo(() => {
    const former = new Map(settled?.map(row => [row.id, row]));
    return row => former.get(row.id) ?? row;
  }, [settled]);
}
