import { useEffect, useState } from 'react';
import { CircleAlert, CircleCheck, Wrench } from 'lucide-react';
import type { ActivityEntry } from '#contract/bridge.js';
import type { Source } from '../../api/source.js';
import { SectionCard } from '../../kit/section-card.js';

const SHOWN = 20;

/** Oldest first, and further ones as they happen. */
function useAgentActions(taskId: number, source: Source): readonly ActivityEntry[] {
  const [entries, setEntries] = useState<readonly ActivityEntry[]>([]);
  useEffect(() => {
    let late = false;
    window.qv.agentActivity(taskId, source).then(
      found => late || setEntries(found),
      () => {}, // new ones still come
    );
    const stop = window.qv.onAgentActivity(entry => {
      if (entry.taskId === taskId && (entry.source ?? source) === source) setEntries(old => [...old, entry]);
    });
    return () => {
      late = true;
      stop();
    };
  }, [taskId, source]);
  return entries;
}

/** What agents did to a task through the app's own tools since it was started. */
export function AgentActions({ taskId, source }: { taskId: number; source: Source }) {
  const entries = useAgentActions(taskId, source);
  return (
    <SectionCard title="Agent actions" icon={<Wrench />}>
      {entries.length === 0 ? (
        <p className="text-muted-foreground">
          Agents started from this task report here when they read it, comment or change its status.
        </p>
      ) : (
        <ul className="flex flex-col gap-2">
          {entries
            .slice(-SHOWN)
            .toReversed()
            .map(({ at, via, ok, summary }, i) => (
              <li key={`${at} ${entries.length - i}`} className="flex gap-2">
                <span className="flex h-5 flex-none items-center">
                  {ok ? <CircleCheck className="text-muted-foreground" /> : <CircleAlert className="text-destructive" />}
                </span>
                <div className="min-w-0 [overflow-wrap:anywhere]">
                  <p>{summary}</p>
                  <p className="text-sm text-muted-foreground">
                    {new Date(at).toLocaleTimeString()} via {via.toUpperCase()}
                  </p>
                </div>
              </li>
            ))}
        </ul>
      )}
    </SectionCard>
  );
}
