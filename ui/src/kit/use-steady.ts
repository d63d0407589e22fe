import { useEffect, useRef, useState } from 'react';

/** When the pointer has not moved for this long, the user is not aiming at anything. */
const AIM_MS = 1000;

/**
 * The value as it was when the pointer began to move, so that what the user aims at stays in its place. An undefined value is not
 * held back: it means that other rows are being loaded.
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
