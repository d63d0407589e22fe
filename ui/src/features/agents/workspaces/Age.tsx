// One clock for all the ages on the board, so that the passing of time redraws them and no card.
import { createContext, use, useState, type ReactNode } from 'react';
import { usePoll } from '../../../api/poll.js';

const TICK_MS = 15_000;
const Now = createContext(0);

export function AgeClock({ children }: { children: ReactNode }) {
  const [now, setNow] = useState(Date.now);
  usePoll(() => setNow(Date.now()), { every: TICK_MS });
  return <Now value={now}>{children}</Now>;
}

/** Small print at the right end of its row. */
export const Age = ({ text }: { text: (now: number) => string }) => (
  <span className="ml-auto flex-none pl-1 text-sm text-muted-foreground tabular-nums">{text(use(Now))}</span>
);
