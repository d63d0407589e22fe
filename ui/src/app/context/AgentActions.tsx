import { CircleAlert, CircleCheck, Wrench } from 'lucide-react';
import type { Source } from '../../api/source.js';
import { SectionCard } from '../../kit/section-card.js';
import { useActivity } from './use-activity.js';

const SHOWN = 20;

/** What agents did to a task through the app's own tools since it was started. */
export function AgentActions({ taskId, source }: { taskId: number; source: Source }) {
  const entries = useActivity({ id: taskId, source });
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
