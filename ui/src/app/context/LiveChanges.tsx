import { useState } from 'react';
import { Activity, CircleAlert, MessageSquare, Pencil, Plus } from 'lucide-react';
import type { ActivityEntry } from '#contract/bridge.js';
import { List, ListRow } from '../../kit/list.js';
import { Segmented } from '../../kit/segmented.js';
import { useSteady } from '../../kit/use-steady.js';
import { ViewHeader } from '../../kit/view.js';
import { openTaskTab } from '../../shared/tabs/open-task.js';
import { useActivity } from './use-activity.js';

const SHOWN = 60;
const ORIGINS = [
  { value: 'chat', label: 'Chat' },
  { value: 'all', label: 'All agents' },
] as const;

function markOf({ ok, kind }: ActivityEntry) {
  if (!ok) return <CircleAlert role="img" aria-label="Failed" className="text-destructive" />;
  if (kind === 'create') return <Plus />;
  return kind === 'comment' ? <MessageSquare /> : <Pencil />;
}

function Change({ entry }: { entry: ActivityEntry }) {
  const { item, summary, at, origin, source } = entry;
  const taskId = item?.id ?? entry.taskId;
  const canOpen = taskId !== undefined && source !== undefined && source !== 'both';
  const wrapped = 'block whitespace-normal [overflow-wrap:anywhere]';
  return (
    <ListRow
      mark={markOf(entry)}
      title={
        item ? (
          <>
            <span className="font-mono text-sm text-muted-foreground">{item.key}</span> <bdi>{item.title}</bdi>
          </>
        ) : (
          <span className={wrapped}>{summary}</span>
        )
      }
      detail={
        <>
          {item && <span className={wrapped}>{summary}</span>}
          <span className={wrapped}>
            {new Date(at).toLocaleTimeString()}
            {origin === 'agent' && ' by an agent'}
          </span>
        </>
      }
      onOpen={canOpen ? () => openTaskTab({ id: taskId, title: item?.title }, source) : undefined}
    />
  );
}

/** What the Home chat, or any agent, has changed through the app's tools. */
export function LiveChanges() {
  const [origin, setOrigin] = useState<(typeof ORIGINS)[number]['value']>('chat');
  const { value: entries, onPointerMove } = useSteady(useActivity()); // agents often make several changes in a row
  const changes = entries.filter(entry => entry.kind !== 'read' && (origin === 'all' || entry.origin === 'chat'));
  return (
    <section aria-label="Live changes" onPointerMove={onPointerMove}>
      <ViewHeader>
        <h2 className="flex flex-1 items-center gap-2 font-medium whitespace-nowrap">
          <Activity className="text-muted-foreground" />
          Live changes
        </h2>
        <Segmented aria-label="Whose changes" options={ORIGINS} value={origin} onChange={setOrigin} />
      </ViewHeader>
      {changes.length === 0 && (
        <p className="p-3 text-muted-foreground">Tasks the chat creates or changes appear here as they happen.</p>
      )}
      <List>
        {changes
          .slice(-SHOWN)
          .toReversed()
          .map((entry, i) => (
            <Change key={changes.length - i} entry={entry} />
          ))}
      </List>
    </section>
  );
}
