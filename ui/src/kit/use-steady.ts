import { useEffect, useRef, useState } from 'react';

/** A hand that aims has come to rest so long after its last move. */
const AIM_MS = 1000;

/**
 * The value as it was when the pointer began to move: what somebody aims at must not change its place. What becomes undefined is let
 * go, as the rows are when somebody searches for others.
 */
export function useSteady<T>(latest: T) {
  const [held, setHeld] = useState<{ value: T } | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  if (held && latest === undefined) setHeld(null);
  function onPointerMove(): void {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setHeld(null), AIM_MS);
    if (!held && latest !== undefined) setHeld({ value: latest });
  }
  return { value: held ? held.value : latest, onPointerMove };
}
