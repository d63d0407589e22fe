import type { ReactNode } from 'react';
import { sentenceOf } from '../../api/sentence.js';
import { Button } from '../../kit/button.js';
import { Callout } from '../../kit/callout.js';
import { toast } from '../../kit/toaster.js';

/** Says what a screen lacks while agent tracking is off, and offers to turn it on. */
export function TrackingOff({ onTurnedOn, children }: { onTurnedOn: () => void; children: ReactNode }) {
  const turnOn = () => window.qv.setAgentTracking(true).then(onTurnedOn, (e: unknown) => toast.error(sentenceOf(e)));
  const action = (
    <Button size="sm" onClick={() => void turnOn()}>
      Turn on
    </Button>
  );
  return (
    <Callout strip tone="warning" action={action}>
      Agent tracking is off, so {children}
    </Callout>
  );
}
