// One clock for all ages on the board, so that only the ages are drawn again as time passes, not the cards.
import { createContext, use, type ReactNode } from 'react';
import { useNow } from '../../../shared/format/use-now.js';

const TICK_MS = 15_000;
const Now = createContext(0);

export const AgeClock = ({ children }: { children: ReactNode }) => <Now value={useNow(TICK_MS)}>{children}</Now>;

/** Small text at the right end of a row. */
export const Age = ({ text }: { text: (now: number) => string }) => (
  <span className="ml-auto flex-none pl-1 text-sm text-muted-foreground tabular-nums">{text(use(Now))}</span>
);
