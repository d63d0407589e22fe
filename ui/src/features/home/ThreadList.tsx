/*
 * Lists the chats of the store by project, with a search field and a button for a new thread. The
 * chats are sorted, running ones first, then the order is held steady while the pointer moves over
 * the list, and only then are they filtered and grouped. The list renders with every change of the
 * chats, while its rows are memoised on plain values and mostly stay as they are. Choosing a
 * thread or starting one changes the store first and then calls `onLeave`.
 */
import { memo, useState } from 'react';
import { Folder, Plus, Trash2 } from 'lucide-react';
import { grouped } from '#contract/grouped.js';
import { searchFor } from '#contract/text.js';
import { AlertDialog } from '../../kit/alert-dialog.js';
import { cx } from '../../kit/cx.js';
import { IconButton } from '../../kit/icon-button.js';
import { List, ListHeading } from '../../kit/list.js';
import { ScrollArea } from '../../kit/scroll-area.js';
import { SearchField } from '../../kit/search-field.js';
import { Spinner } from '../../kit/spinner.js';
import { useSteady } from '../../kit/use-steady.js';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';
import { compactAge } from '../../shared/format/format-time.js';
import { useNow } from '../../shared/format/use-now.js';
import { useHomeChat } from '../../stores/chat/home-chat.js';
import type { HomeChat } from '../../stores/chat/records.js';
import { isOwnerKnown } from '../../stores/own-values.js';
import { NO_PROJECT_LABEL } from './chat-choices.js';

/**
 * Ages are worked out again at this interval, even if no chat changes.
 */
const AGE_REFRESH_MS = 60_000;

/** Running chats keep their order among themselves. Otherwise they would change places with every piece of text. */
function newestFirst(a: HomeChat, b: HomeChat): number {
  // If only b runs, 1 - 0 is positive and b goes first. If both run, 1 - 1 is 0, and the stable
  // sort leaves them as they are in the store.
  if (a.running || b.running) return Number(b.running) - Number(a.running);
  // Compares the times as text with b first, so the later one leads. This needs all times to be
  // written in the same sortable format.
  return b.updatedAt.localeCompare(a.updatedAt);
}

/**
 * Expects chats that are already in display order; neither the filter nor the grouping sorts them.
 */
function threadsByProject(chats: readonly HomeChat[], search: string) {
  const isFound = searchFor(search);
  // Side chats are in the same store but are left out, as they live in their own panel. The search
  // looks at the project name as well as the title.
  const found = chats.filter(({ side, title, projectName }) => !side && isFound(title, projectName));
  // Chats without a project share one group under a label.
  return [...grouped(found, ({ projectName }) => projectName ?? NO_PROJECT_LABEL)];
}

/** Only plain values, so that a piece of a reply does not render its row again. */
interface ThreadRowProps extends Pick<HomeChat, 'id' | 'title' | 'cli' | 'running'> {
  /**
   * The finished text instead of a time: the row renders again when the text changes, not whenever
   * the clock ticks.
   */
  age: string;
  active: boolean;
  /**
   * Must keep its identity between renders, or the memo of the row has no effect.
   */
  onLeave: () => void;
}

/**
 * The title button covers the whole row through its `after` layer, so a click beside the text
 * opens the thread too. The delete button is positioned and comes later in the row, which keeps it
 * above that layer.
 */
const ThreadRow = memo(function ThreadRow({ id, title, cli, running, age, active, onLeave }: ThreadRowProps) {
  const select = useHomeChat(state => state.select);
  const remove = useHomeChat(state => state.remove);
  // Deleting goes through the dialog: the icon only sets this, and `remove` runs on confirmation.
  const [asking, setAsking] = useState(false);
  function open() {
    select(id);
    onLeave();
  }
  return (
    <li
      className={cx(
        'group/thread relative flex h-7 items-center gap-1.5 rounded-md px-2',
        active ? 'bg-selected' : 'hover:bg-hover',
      )}
    >
      <button
        type="button"
        data-list-row
        dir="auto"
        aria-current={active || undefined}
        onClick={open}
        className="min-w-0 flex-1 truncate text-left outline-none after:absolute after:inset-0 after:rounded-md focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-ring"
      >
        {title}
      </button>
      {running ? (
        <Spinner label="Answering" className="pointer-events-none text-muted-foreground" />
      ) : (
        <span className="text-xs text-muted-foreground tabular-nums group-hover/thread:hidden group-focus-within/thread:hidden">
          {age}
        </span>
      )}
      <span className="relative hidden group-hover/thread:flex group-focus-within/thread:flex">
        <IconButton size="xs" label="Delete thread" icon={<Trash2 className="size-3" />} onClick={() => setAsking(true)} />
      </span>
      <AgentIcon id={cli} className="size-3.5!" />
      {/* The button replaces the age, under the pointer of a user who may only want to open the thread. */}
      <AlertDialog
        danger
        open={asking}
        onOpenChange={setAsking}
        title={`Delete "${title}"?`}
        action="Delete"
        onAction={() => remove(id)}
      >
        This cannot be undone.
      </AlertDialog>
    </li>
  );
});

/**
 * Says why the list is empty. An unknown owner comes first, because until then an empty list does
 * not mean that there are no chats. Blanks in the search field do not count as a search.
 */
function emptyText(typed: string): string {
  if (!isOwnerKnown()) return 'Waiting for the server to say who signed in.';
  return typed.trim() ? 'No threads match.' : 'Your chats show up here.';
}

/** `onLeave` is called after the user has chosen a thread or a new one. */
export function ThreadList({ onLeave }: { onLeave: () => void }) {
  const chats = useHomeChat(state => state.chats);
  const activeId = useHomeChat(state => state.activeId);
  const newChat = useHomeChat(state => state.newChat);
  const [typed, setTyped] = useState('');
  const now = useNow(AGE_REFRESH_MS);
  // When a reply ends, its thread would move under the next click, so the order waits. A new thread comes first at once.
  const order = useSteady(chats.toSorted(newestFirst).map(({ id }) => id));
  // Puts the current chat objects into the held order, so their content is fresh even while their
  // places are not. An id missing from that order has index -1 and lands on top: with b, a held
  // and c new, the result is c, b, a.
  const placed = chats.toSorted((a, b) => order.value.indexOf(a.id) - order.value.indexOf(b.id));
  // Filtering comes after the order is held, so typing in the search field does not disturb it.
  const groups = threadsByProject(placed, typed);

  function startNew() {
    newChat();
    onLeave();
  }

  // Pointer moves are caught on the whole panel, including the search field, and passed to the
  // steady order.
  return (
    <aside aria-label="Threads" onPointerMove={order.onPointerMove} className="flex h-full flex-col">
      <div className="flex h-[45px] flex-none items-center gap-1 px-2">
        <SearchField label="Search" value={typed} onChange={setTyped} />
        <IconButton label="New thread" icon={<Plus />} onClick={startNew} />
      </div>
      <ScrollArea className="flex-1">
        <List className="grid grid-cols-1 gap-2 px-2 pb-2">
          {groups.map(([project, threads]) => (
            <div key={project}>
              <ListHeading icon={<Folder />} className="px-2!">
                {project}
              </ListHeading>
              <ul aria-label={project}>
                {threads.map(chat => (
                  <ThreadRow
                    key={chat.id}
                    id={chat.id}
                    title={chat.title}
                    cli={chat.cli}
                    running={chat.running}
                    age={compactAge(Date.parse(chat.updatedAt), now)}
                    active={chat.id === activeId}
                    onLeave={onLeave}
                  />
                ))}
              </ul>
            </div>
          ))}
          {groups.length === 0 && <p className="px-2 py-6 text-center text-sm text-muted-foreground">{emptyText(typed)}</p>}
        </List>
      </ScrollArea>
    </aside>
  );
}
