import { useEffect, useRef } from 'react';
import type { ActivityEntry } from '#contract/bridge.js';

/** Reloads every so often, and at once when an agent's tool has changed what is shown. */
export function useKeptFresh(reload: () => void, everyMs: number, concerns: (tool: string) => boolean): void {
  const latest = useRef({ reload, concerns });
  useEffect(() => {
    latest.current = { reload, concerns };
  });
  useEffect(() => {
    const timer = setInterval(() => latest.current.reload(), everyMs);
    const stopListening = window.qv.onAgentActivity(({ ok, tool }: ActivityEntry) => {
      if (ok && latest.current.concerns(tool)) latest.current.reload();
    });
    return () => {
      clearInterval(timer);
      stopListening();
    };
  }, [everyMs]);
}
