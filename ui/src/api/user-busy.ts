// While somebody ticks, drops or edits rows, no row may move: another one would come to lie under the next click.
import { useMemo, useState } from 'react';
import { create } from 'zustand';

/** After ticking a row, people look at the next one for about so long before they click it. */
const LOOK_MS = 2500;
/** A pointer that has moved so lately is on its way to a row. */
const AIM_MS = 700;
/** With the pointer or the keyboard at the next row, the user may take so long to read it. */
const READ_MS = 8000;
const CHECK_MS = 100;

const useUser = create(() => ({ isBusy: false }));
let changedAt = -Infinity;
let movedAt = -Infinity;
let isOnTickBox = false;
let openEditors = 0;
let nextCheck: ReturnType<typeof setTimeout> | undefined;

/** Some tests of what asks the servers have no page. */
const hasPage = () => typeof window !== 'undefined';
const hasKeyboard = (selector: string) => hasPage() && document.activeElement?.matches(selector) === true;

function check(): void {
  // Writing in a row and reading its choices count as busy, however long they take.
  const isInRow = isUserBusy() && hasKeyboard(':is(li, tr) input:not([data-date]), [role="option"]');
  if (isInRow || openEditors > 0) changedAt = performance.now();
  const isAiming = isOnTickBox || performance.now() - movedAt < AIM_MS;
  // Enter leads to the next cell of a column, where the next text belongs.
  const mayChangeNext = isAiming || hasKeyboard('td :focus-visible');
  const isBusy = performance.now() - changedAt < (mayChangeNext ? READ_MS : LOOK_MS);
  if (isBusy !== isUserBusy()) useUser.setState({ isBusy });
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

/** Call it when the user begins what the list has to show at once, such as a change of many rows. */
export function markUserDone(): void {
  changedAt = -Infinity;
  useUser.setState({ isBusy: false }); // also while the keyboard is still among the choices that the change was picked from
}

/** Saves what the user has changed in a list. The rows keep their places until the user is done, also on a slow server. */
export async function saveKeepingRows<T>(save: () => Promise<T>): Promise<T> {
  markUserBusy();
  try {
    return await save();
  } finally {
    markUserBusy();
  }
}

/** Whether the user is changing rows, or about to change the next one. */
export const isUserBusy = (): boolean => useUser.getState().isBusy;
export const useIsUserBusy = (): boolean => useUser(({ isBusy }) => isBusy);

/** For rows that a slow server sends while the user is already on the way to one of those in sight. */
export async function whenUserIsDone(): Promise<void> {
  if (!isUserBusy()) return;
  await new Promise<void>(resolve => {
    const stop = useUser.subscribe(() => {
      stop();
      resolve();
    });
  });
}

/** The value as it was when the user was last not busy. The first one is taken at once, as the user may be busy in another list. */
export function useSettled<T>(value: T): T {
  const isBusy = useIsUserBusy();
  const [settled, setSettled] = useState(value);
  const isFirst = settled === undefined || value === undefined;
  if ((!isBusy || isFirst) && settled !== value) setSettled(value);
  return settled;
}

/**
 * Returns a function that gives a row as it was when the user was last not busy. A list that sorts its rows by what can be ticked
 * in them sorts by those, so that each row keeps its place and still shows at once what is ticked.
 */
export function usePlaces<Row extends { id: number }>(rows: readonly Row[] | undefined): (row: Row) => Row {
  const settled = useSettled(rows);
  return useMemo(() => {
    const former = new Map(settled?.map(row => [row.id, row]));
    return row => former.get(row.id) ?? row;
  }, [settled]);
}
