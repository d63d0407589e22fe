import { useEffect, useState } from 'react';

/** The time, in milliseconds, as new as `everyMs`: ages on screen grow while nobody does anything. */
export function useNow(everyMs: number): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), everyMs);
    return () => clearInterval(timer);
  }, [everyMs]);
  return now;
}
