// The inbox: what needs the user, or has ended while they were elsewhere. An event keeps its id, by which its row is found.
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import type { HandoffRecord } from '#contract/handoff-text.js';
import { listOf, numberOf, recordOf, textOf } from '#contract/values.js';
import type { Source } from '../api/source.js';
import { announce } from '../kit/announcer.js';
import { INBOX_KEY } from './own-values.js';
import { persistedIn } from './stored-values.js';
import type { ResumeTarget } from './workbench.js';

const INBOX_MAX = 200;
/** An agent that plans a release makes hundreds of calls. Beyond this number, they no longer replace what needs the user. */
const AGENT_CALLS_MAX = 100;
const CLEARED_MAX = 1000;
const FRESH_MS = 86_400_000;

export interface MergedPullRequest {
  number: number;
  url: string | null;
  base: string;
}

export interface InboxTask {
  taskId: number;
  key: string | null;
  title: string;
  source: Source;
}

export interface InboxEvent {
  /** The same event always has the same id, so that another report of it changes its row. */
  id: string;
  source: 'handoff' | 'automation' | 'wiki' | 'task' | 'agent' | 'activity' | 'qa' | 'chat';
  title: string;
  body?: string | undefined;
  /** Milliseconds since 1970. */
  at: number;
  /** The user has to do something. */
  attention: boolean;
  task?: InboxTask | undefined;
  wiki?: { docId: number; title: string; source?: Source | undefined } | undefined;
  /** The server's own notification, which is marked as read when the row is opened. */
  wikiNotice?: { id: number; source: Source } | undefined;
  /** `merged` is the pull request whose merge the row reports. */
  handoff?: (HandoffRecord & { merged?: MergedPullRequest | null | undefined }) | undefined;
  resume?: ResumeTarget | undefined;
  /** The terminal of an automation's agent. Without agent tracking, nothing else shows what the agent has done. */
  tabId?: string | null | undefined;
  chatId?: string | undefined;
}

export interface InboxItem extends InboxEvent {
  read: boolean;
  archived: boolean;
}

interface Inbox {
  /** Newest first. */
  items: readonly InboxItem[];
  /** The last events that were cleared from the archive or left out. Polls report them again, which must not restore their rows. */
  cleared: readonly string[];
  /** For each source, the time of the newest row that was removed because the inbox was full. Polls report older events again, too. */
  droppedUntil: Partial<Record<InboxEvent['source'], number>>;
  /** When the present user took over from another one. Earlier events on this computer do not concern them. */
  ownSince: number;
  /**
   * Adds or changes the row of an event. Fields that are missing in the event do not change. `renotify` marks an existing row as
   * unread again. If nothing has changed, nothing is stored and no subscriber is called.
   */
  upsert: (event: InboxEvent, options?: { renotify?: boolean }) => void;
  /** For an event that another row reports. It gets no row of its own, and an existing one is marked as read. */
  leaveOut: (event: Pick<InboxEvent, 'id' | 'at'>) => void;
  markRead: (id: string, read?: boolean) => void;
  /** Marks the given rows as read, unless they have changed since, or all rows. Archived rows do not change. */
  markAllRead: (rows?: readonly InboxItem[]) => void;
  archive: (id: string) => void;
  clearArchived: () => void;
}

const isItem = (value: unknown): value is InboxItem => {
  const { id, title, at } = Object(value) as Partial<InboxItem>;
  return typeof id === 'string' && typeof title === 'string' && typeof at === 'number';
};

/** All other sources report events on this computer. */
const SERVER_SOURCES: readonly InboxEvent['source'][] = ['handoff', 'wiki', 'task'];

/** These agents also announce aloud when they wait or have failed. The chat does that itself. */
const SPOKEN_SOURCES: readonly InboxEvent['source'][] = ['agent', 'automation', 'qa'];

const eventKey = ({ id, at }: Pick<InboxEvent, 'id' | 'at'>) => `${id}@${at}`;

/** Events that are older than a day are not reported any more. */
export const isFresh = (time: number): boolean => Date.now() - time < FRESH_MS;

/** Runs and agents are reported only for a day. Then their keys are removed, or a busy automation would soon replace all others. */
const isStillTold = (key: string) => !/^(automation|agent)-/.test(key) || isFresh(Number(key.split('@').at(-1)));

const withCleared = (cleared: readonly string[], events: readonly Pick<InboxEvent, 'id' | 'at'>[]) =>
  [...cleared.filter(isStillTold), ...events.map(eventKey)].slice(-CLEARED_MAX);

/** The time of the event with which the row was last cleared, or 0. What the row had reported before that is cleared as well. */
const clearedAt = (cleared: readonly string[], id: string): number =>
  Number(cleared.findLast(key => key.startsWith(`${id}@`))?.slice(id.length + 1)) || 0;

export const useInbox = create<Inbox>()(
  persist<Inbox, [], [], Pick<Inbox, 'items' | 'cleared' | 'droppedUntil' | 'ownSince'>>(
    (set, get) => {
      const change = (fits: (item: InboxItem) => boolean, patch: Partial<InboxItem>) =>
        set(({ items }) => ({ items: items.map(item => (fits(item) ? { ...item, ...patch } : item)) }));
      return {
        items: [],
        cleared: [],
        droppedUntil: {},
        ownSince: 0,
        upsert(event, { renotify = false } = {}) {
          const { items, cleared, droppedUntil, ownSince } = get();
          if (event.at < ownSince && !SERVER_SOURCES.includes(event.source)) return;
          const known = items.find(({ id }) => id === event.id);
          const lastDropped = (source: InboxEvent['source']) => droppedUntil[source] ?? 0;
          const hasLeft = event.at <= Math.max(lastDropped(event.source), clearedAt(cleared, event.id));
          if (!known && !renotify && hasLeft) return;
          const isNews = !known || renotify;
          const flags = isNews ? { read: false, archived: false } : {};
          const item = { ...known, ...event, ...flags } as InboxItem;
          if (JSON.stringify(item) === JSON.stringify(known)) return;
          const all = known ? items.map(other => (other === known ? item : other)) : [...items, item];
          all.sort((a, b) => b.at - a.at);
          const agentCalls = all.filter(({ source }) => source === 'activity');
          const oldest = agentCalls.length > AGENT_CALLS_MAX ? agentCalls.at(-1) : all.at(-1);
          const dropped = all.length > INBOX_MAX ? oldest : undefined;
          if (dropped === item) return;
          set({ items: all.filter(other => other !== dropped) });
          if (dropped && dropped.at > lastDropped(dropped.source)) {
            set({ droppedUntil: { ...droppedUntil, [dropped.source]: dropped.at } });
          }
          if (dropped?.archived) set({ cleared: withCleared(cleared, [dropped]) });
          if (isNews && item.attention && SPOKEN_SOURCES.includes(item.source)) announce(item.title);
        },
        leaveOut(event) {
          const { cleared } = get();
          if (cleared.includes(eventKey(event))) return;
          set({ cleared: withCleared(cleared, [event]) });
          get().markRead(event.id);
        },
        markRead: (id, read = true) => change(item => item.id === id, { read }),
        markAllRead: (rows = get().items) => change(item => !item.archived && rows.includes(item), { read: true }),
        archive: id => change(item => item.id === id, { archived: true, read: true }),
        clearArchived: () =>
          set(({ items, cleared }) => ({
            items: items.filter(item => !item.archived),
            cleared: withCleared(
              cleared,
              items.filter(item => item.archived),
            ),
          })),
      };
    },
    {
      name: INBOX_KEY,
      partialize: ({ items, cleared, droppedUntil, ownSince }) => ({ items, cleared, droppedUntil, ownSince }),
      merge(stored, current) {
        const { items, cleared, droppedUntil, ownSince } = recordOf(stored);
        return {
          ...current,
          items: listOf(items).filter(isItem),
          cleared: listOf(cleared).map(textOf),
          droppedUntil: recordOf(droppedUntil),
          ownSince: numberOf(ownSince) ?? 0,
        };
      },
      storage: persistedIn(),
    },
  ),
);

/** When an event without a time of its own was first reported, even if its row has been cleared. */
export function firstToldAt(id: string): number | undefined {
  const { items, cleared } = useInbox.getState();
  return items.find(item => item.id === id)?.at ?? (clearedAt(cleared, id) || undefined);
}

export const inboxUnreadCount = ({ items }: Pick<Inbox, 'items'>): number =>
  items.filter(({ read, archived }) => !read && !archived).length;

export type InboxFilter = 'all' | 'attention' | 'done';

export function inboxFilterMatches({ attention }: Pick<InboxItem, 'attention'>, filter: InboxFilter): boolean {
  if (filter === 'attention') return attention;
  return filter === 'done' ? !attention : true;
}
