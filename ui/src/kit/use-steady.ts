import { useEffect, useRef, useState } from 'react';
import { isAiming, lastAction, lastMove } from './aim.js';

/** Some pointers never rest. */
const MAX_HELD_MS = 10_000;
/** For a click on a button beside the list, which has to mean the rows that the user has seen. */
const LEAVING_MS = 1000;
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
    let lastHere = { at: since, action: lastAction() };
    const timer = setInterval(() => {
      const now = Date.now();
      if (move.current === lastMove()) lastHere = { at: now, action: lastAction() };
      const hasLeft = now - lastHere.at >= LEAVING_MS || lastAction() !== lastHere.action;
      if (!isAiming() || hasLeft || now - since >= MAX_HELD_MS) setHeld(null);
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
