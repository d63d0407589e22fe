import { useEffect, useRef, useState } from 'react';
import { isAiming, lastMove } from './aim.js';

/** Some pointers never rest. */
const MAX_HELD_MS = 10_000;
const CHECK_MS = 100;

/**
 * The value as it was when the pointer began to move over the list, so that what the user aims at stays in its place. An undefined
 * value is not held back: it means that other rows are being loaded.
 */
export function useSteady<T>(latest: T) {
  const [held, setHeld] = useState<{ value: T } | null>(null);
  const move = useRef<object>(null);
  useEffect(() => {
    if (!held) return;
    const since = Date.now();
    const timer = setInterval(() => {
      const isAimingHere = isAiming() && move.current === lastMove();
      if (!isAimingHere || Date.now() - since >= MAX_HELD_MS) setHeld(null);
    }, CHECK_MS);
    return () => clearInterval(timer);
  }, [held]);
  if (held && latest === undefined) setHeld(null);
  function onPointerMove(): void {
    move.current = lastMove();
    if (!held && latest !== undefined) setHeld({ value: latest });
  }
  return { value: held ? held.value : latest, onPointerMove };
}
