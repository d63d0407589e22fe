import { useEffect, useState } from 'react';

/** The current time in milliseconds, updated every `everyMs`, so that the ages on screen keep growing. */
export function useNow(everyMs: number): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), everyMs);
    return () => clearInterval(timer);
  }, [everyMs]);
  return now;
}
