// While the user ticks, moves or edits rows, no row may move, or the next click would hit another one.
import { useMemo, useState } from 'react';
import { create } from 'zustand';
import { isAiming } from '../kit/aim.js';

/** After ticking a row, people look at the next one for about this long before they click it. */
const LOOK_MS = 2500;
/** With the pointer or the focus at the next row, the user may take this long to read it. */
const READ_MS = 8000;
const CHECK_MS = 100;
const TICK_BOX = '[role="checkbox"], li:has([role="checkbox"]) button';

const useUser = create(() => ({ isBusy: false, openEditors: 0 }));
/** Whether the user is changing rows, or about to change the next one. */
export const isUserBusy = (): boolean => useUser.getState().isBusy;
/**
 * The same for a table whose cells open for editing, which passes this on as `isBusy`. An open cell keeps the rows of its table in
 * place, but those of no other list: it may be left open for hours.
 */
export const isTableBusy = (): boolean => isUserBusy() || useUser.getState().openEditors > 0;

let changedAt = -Infinity;
/** The pointer is on a tick box, or on another button of its row, such as "Delete". */
let isOnTickBox = false;
let nextCheck: ReturnType<typeof setTimeout> | undefined;

/** Some tests of requests have no page. */
const hasPage = () => typeof window !== 'undefined';
const hasFocus = (selector: string) => hasPage() && document.activeElement?.matches(selector) === true;

function check(): void {
  const { isBusy: wasBusy, openEditors } = useUser.getState();
  // Typing in a row and reading its choices keep the user busy, however long they take. An open cell holds back only its table.
  const isInRow = wasBusy && openEditors === 0 && hasFocus('li input:not([data-date]), [role="option"]');
  if (isInRow) changedAt = performance.now();
  // Enter moves the focus to the next cell of the column, which the user may edit next.
  const mayChangeNext = isOnTickBox || isAiming() || hasFocus('td :focus-visible');
  const isBusy = performance.now() - changedAt < (mayChangeNext ? READ_MS : LOOK_MS);
  useUser.setState({ isBusy });
  clearTimeout(nextCheck);
  if (isBusy) nextCheck = setTimeout(check, CHECK_MS);
}

function noteMove({ target }: PointerEvent): void {
  isOnTickBox = target instanceof Element && target.closest(TICK_BOX) !== null;
  if (!isUserBusy()) check();
}
if (hasPage()) window.addEventListener('pointermove', noteMove, true);

/** Call it whenever the user has changed a row of a list. */
export function markUserBusy(): void {
  changedAt = performance.now();
  check();
}

/** Call it when a cell of a table opens for editing, and the returned function when it closes. */
export function markOpenEditor(): () => void {
  const count = (by: number) => useUser.setState(({ openEditors }) => ({ openEditors: openEditors + by }));
  count(1);
  return () => {
    markUserBusy(); // the click that has closed the cell may be meant for another row
    count(-1);
  };
}

/** Call it when the lists must show a change at once, such as that of many rows. A table with an open cell still waits. */
export function markUserDone(): void {
  changedAt = -Infinity;
  useUser.setState({ isBusy: false }); // not by `check`: the focus may still be in the menu from which the change was chosen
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
export async function whenUserIsDone(isBusy = isUserBusy): Promise<void> {
  if (!isBusy()) return;
  await new Promise<void>(resolve => {
    const stop = useUser.subscribe(() => {
      if (isBusy()) return;
      stop();
      resolve();
    });
  });
}

/** Wait for this before showing what would move something that the user may be about to click. Some pointers never rest. */
export async function whenPointerRests(): Promise<void> {
  const arrivedAt = performance.now();
  while (isAiming() && performance.now() - arrivedAt < LOOK_MS) await new Promise(resolve => setTimeout(resolve, CHECK_MS));
}

/** The value as it was when the user was last not busy. The first value is used at once, as the user may be busy in another list. */
export function useSettled<T>(value: T, isBusy = isUserBusy): T {
  const isHeld = useUser(() => isBusy());
  const [settled, setSettled] = useState(value);
  const isFirst = settled === undefined || value === undefined;
  if ((!isHeld || isFirst) && settled !== value) setSettled(value);
  return settled;
}

/**
 * For a list that is sorted by something that can be ticked in its rows. Returns a function that returns a row as it was when the
 * user was last not busy. Sort by that, and each row keeps its place, but shows the new tick at once.
 */
export function usePlaces<Row extends { id: number }>(
  rows: readonly Row[] | undefined,
  isBusy?: () => boolean,
): (row: Row) => Row {
  const settled = useSettled(rows, isBusy);
  return useMemo(() => {
    const former = new Map(settled?.map(row => [row.id, row]));
    return row => former.get(row.id) ?? row;
  }, [settled]);
}
