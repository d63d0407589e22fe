import { useEffect, useState } from 'react';
import type { ActivityEntry } from '#contract/bridge.js';
import type { Source } from '../../api/source.js';

/** The calls of the app's tools, oldest first, and further ones as they happen: all, or those on one task. */
export function useActivity(taskId?: number, source?: Source): readonly ActivityEntry[] {
  const [entries, setEntries] = useState<readonly ActivityEntry[]>([]);
  useEffect(() => {
    let late = false;
    window.qv.agentActivity(taskId, source).then(
      found => late || setEntries(found),
      () => {}, // new ones still come
    );
    const stop = window.qv.onAgentActivity(entry => {
      const belongs = taskId === undefined || (entry.taskId === taskId && (entry.source ?? source) === source);
      if (belongs) setEntries(old => [...old, entry]);
    });
    return () => {
      late = true;
      stop();
    };
  }, [taskId, source]);
  return entries;
}
