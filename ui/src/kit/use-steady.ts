import { useEffect, useRef, useState } from 'react';

/** When the pointer has not moved for this long, the user is not aiming at anything. */
const AIM_MS = 1000;
/** Some pointers never rest. */
const MAX_HELD_MS = 10_000;

/**
 * The value as it was when the pointer began to move, so that what the user aims at stays in its place. An undefined value is not
 * held back: it means that other rows are being loaded.
 */
export function useSteady<T>(latest: T) {
  const [held, setHeld] = useState<{ value: T; since: number } | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  if (held && latest === undefined) setHeld(null);
  function onPointerMove(): void {
    const since = held?.since ?? Date.now();
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setHeld(null), Math.min(AIM_MS, since + MAX_HELD_MS - Date.now()));
    if (!held && latest !== undefined) setHeld({ value: latest, since });
  }
  return { value: held ? held.value : latest, onPointerMove };
}
