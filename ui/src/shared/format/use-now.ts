import { useState } from 'react';
import { usePoll } from '../../api/poll.js';

/** The current time in milliseconds, updated every `everyMs` while it is in sight, so that the ages on screen keep growing. */
export function useNow(everyMs: number): number {
  const [now, setNow] = useState(Date.now);
  usePoll(() => setNow(Date.now()), { every: everyMs });
  return now;
}
