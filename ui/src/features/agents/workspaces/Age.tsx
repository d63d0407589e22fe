// One clock for all ages on the board, so that only the ages are drawn again as time passes, not the cards.
import { createContext, use, useState, type ReactNode } from 'react';
import { usePoll } from '../../../api/poll.js';

const TICK_MS = 15_000;
const Now = createContext(0);

export function AgeClock({ children }: { children: ReactNode }) {
  const [now, setNow] = useState(Date.now);
  usePoll(() => setNow(Date.now()), { every: TICK_MS });
  return <Now value={now}>{children}</Now>;
}

/** Small text at the right end of a row. */
export const Age = ({ text }: { text: (now: number) => string }) => (
  <span className="ml-auto flex-none pl-1 text-sm text-muted-foreground tabular-nums">{text(use(Now))}</span>
);
