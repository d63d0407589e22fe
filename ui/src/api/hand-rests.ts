import { useMemo, useState } from 'react';
import { create } from 'zustand';

/** Whoever ticks one row after the other looks at the next one while the last is being saved. */
const REST_MS = 2500;
const useHand = create(() => ({ rests: true }));
let busy: ReturnType<typeof setTimeout> | undefined;

/** Call it whenever the user has changed a row of a list. */
export function noteHand(): void {
  clearTimeout(busy);
  busy = setTimeout(() => useHand.setState({ rests: true }), REST_MS);
  useHand.setState({ rests: false });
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

/**
 * Tells how a row was when the hand rested last. A list that sorts its rows by what can be ticked in them goes by that, so that
 * they keep their places, and shows at once what is ticked.
 */
export function usePlaces<Row extends { id: number }>(rows: readonly Row[] | undefined): (row: Row) => Row {
  const rests = useHandRests();
  const [rested, setRested] = useState(rows);
  if (rests && rested !== rows) setRested(rows);
  return useMemo(() => {
    const former = new Map(rested?.map(row => [row.id, row]));
    return row => former.get(row.id) ?? row;
  }, [rested]);
}
