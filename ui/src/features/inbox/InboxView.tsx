import { useState } from 'react';
import { Archive, CheckCheck, Inbox, Trash2 } from 'lucide-react';
import { usePoll } from '../../api/poll.js';
import { Badge } from '../../kit/badge.js';
import { Button } from '../../kit/button.js';
import { EmptyState } from '../../kit/empty-state.js';
import { List } from '../../kit/list.js';
import { ScrollArea } from '../../kit/scroll-area.js';
import { Segmented } from '../../kit/segmented.js';
import { useSteady } from '../../kit/use-steady.js';
import { View, ViewHeader } from '../../kit/view.js';
import { formatUpdatedAgo } from '../../shared/format/format-time.js';
import { useInboxSyncStatus } from '../../stores/inbox-sync.js';
import { inboxFilterMatches, inboxUnreadCount, useInbox, type InboxFilter } from '../../stores/inbox.js';
import { isOwnerKnown } from '../../stores/own-values.js';
import { InboxRow } from './InboxRow.js';

const FILTERS: { value: InboxFilter; label: string }[] = [
  { value: 'all', label: 'All' },
  { value: 'attention', label: 'Needs attention' },
  { value: 'done', label: 'Done' },
];
const AGE_TICK_MS = 60_000;
/** Older rows show their date. */
const AGE_MAX_DAYS = 7;

function SyncTrouble({ now }: { now: number }) {
  const { failing, lastTaskSync } = useInboxSyncStatus();
  return (
    <p role="status" className="text-sm text-muted-foreground">
      {failing && 'Some updates could not be checked.'}
      {failing && lastTaskSync !== null && ` Tasks last checked ${formatUpdatedAgo(lastTaskSync, now, AGE_MAX_DAYS)}.`}
    </p>
  );
}

function EmptyInbox({ archive }: { archive: boolean }) {
  if (!isOwnerKnown())
    return <EmptyState className="flex-1" icon={<Inbox />} title="Waiting for the server to say who signed in." />;
  if (archive) return <EmptyState className="flex-1" icon={<Archive />} title="Nothing archived." />;
  return (
    <EmptyState
      className="flex-1"
      icon={<Inbox />}
      title="Nothing here."
      hint="Finished chats, agents waiting on you, QA runs and updates on your tasks appear here."
    />
  );
}

export function InboxView() {
  const { items: latest, markAllRead, clearArchived } = useInbox();
  // Agents create many new rows, and each would move another row under the next click.
  const seen = useSteady(latest);
  const items = seen.value.flatMap(({ id }) => latest.find(item => item.id === id) ?? []);
  const [filter, setFilter] = useState<InboxFilter>('all');
  const [inArchive, setInArchive] = useState(false);
  const [now, setNow] = useState(Date.now);
  usePoll(() => setNow(Date.now()), { every: AGE_TICK_MS });

  const shown = items.filter(({ archived }) => archived === inArchive);
  const matching = (wanted: InboxFilter) => shown.filter(item => inboxFilterMatches(item, wanted));
  const rows = matching(filter);
  const unread = inboxUnreadCount({ items: shown });

  return (
    <View>
      <ViewHeader
        title="Inbox"
        actions={
          <>
            <Button kind="quiet" folds icon={inArchive ? <Inbox /> : <Archive />} onClick={() => setInArchive(!inArchive)}>
              {inArchive ? 'Show inbox' : 'Show archived'}
            </Button>
            {inArchive ? (
              <Button kind="quiet" folds icon={<Trash2 />} disabled={shown.length === 0} onClick={clearArchived}>
                Clear archived
              </Button>
            ) : (
              <Button kind="quiet" folds icon={<CheckCheck />} disabled={unread === 0} onClick={() => markAllRead(seen.value)}>
                Mark all read
              </Button>
            )}
          </>
        }
      >
        {unread > 0 && <Badge tone="info">{unread} unread</Badge>}
        <SyncTrouble now={now} />
        <Segmented
          aria-label="Filter"
          options={FILTERS.map(option => ({ ...option, count: matching(option.value).length }))}
          value={filter}
          onChange={setFilter}
        />
      </ViewHeader>
      {rows.length === 0 ? (
        <EmptyInbox archive={inArchive} />
      ) : (
        <ScrollArea className="flex-1">
          <List role="list" aria-label={inArchive ? 'Archived' : 'Inbox'} onPointerMove={seen.onPointerMove}>
            {rows.map(item => (
              <InboxRow key={item.id} item={item} age={formatUpdatedAgo(item.at, now, AGE_MAX_DAYS)} />
            ))}
          </List>
        </ScrollArea>
      )}
    </View>
  );
}
