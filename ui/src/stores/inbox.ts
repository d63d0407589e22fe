// What needs the user or has ended while they were elsewhere. Whoever learns of an event writes a row under a fixed id.
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import type { HandoffRecord } from '#contract/handoff-text.js';
import type { Source } from '../api/source.js';
import { persistedIn } from './local-storage.js';
import type { ResumeTarget } from './workbench.js';

const INBOX_MAX = 200;

export interface MergedPullRequest {
  number: number;
  url: string | null;
  base: string;
}

export interface InboxEvent {
  /** The same for the same event, so that telling it again changes its row. */
  id: string;
  source: 'handoff' | 'automation' | 'wiki' | 'task' | 'agent' | 'activity' | 'qa' | 'chat';
  title: string;
  body?: string | undefined;
  /** Milliseconds since 1970. */
  at: number;
  /** Somebody has to do something. */
  attention: boolean;
  task?: { taskId: number; key: string | null; title: string; source: Source } | undefined;
  wiki?: { docId: number; title: string; source?: Source | undefined } | undefined;
  /** The server's own notification, which is read too when the row is opened. */
  wikiNotice?: { id: number; source: Source } | undefined;
  /** `merged` is the pull request whose merge the row tells of. */
  handoff?: (HandoffRecord & { merged?: MergedPullRequest | null | undefined }) | undefined;
  resume?: ResumeTarget | undefined;
  chatId?: string | undefined;
}

export interface InboxItem extends InboxEvent {
  read: boolean;
  archived: boolean;
}

interface Inbox {
  /** Newest first. */
  items: readonly InboxItem[];
  /** Fields that the event does not carry stay as they are. `renotify` makes a known row unread again. */
  upsert: (event: InboxEvent, options?: { renotify?: boolean }) => void;
  markRead: (id: string, read?: boolean) => void;
  /** Archived rows stay as they are. */
  markAllRead: () => void;
  archive: (id: string) => void;
  clearArchived: () => void;
}

const isItem = (value: unknown): value is InboxItem => {
  const { id, title, at } = Object(value) as Partial<InboxItem>;
  return typeof id === 'string' && typeof title === 'string' && typeof at === 'number';
};

export const useInbox = create<Inbox>()(
  persist<Inbox, [], [], Pick<Inbox, 'items'>>(
    set => {
      const change = (fits: (item: InboxItem) => boolean, patch: Partial<InboxItem>) =>
        set(({ items }) => ({ items: items.map(item => (fits(item) ? { ...item, ...patch } : item)) }));
      return {
        items: [],
        upsert: (event, { renotify = false } = {}) =>
          set(({ items }) => {
            const known = items.find(({ id }) => id === event.id);
            const flags = known && !renotify ? {} : { read: false, archived: false };
            const item = { ...known, ...event, ...flags } as InboxItem;
            const all = known ? items.map(other => (other === known ? item : other)) : [...items, item];
            return { items: all.sort((a, b) => b.at - a.at).slice(0, INBOX_MAX) };
          }),
        markRead: (id, read = true) => change(item => item.id === id, { read }),
        markAllRead: () => change(item => !item.archived, { read: true }),
        archive: id => change(item => item.id === id, { archived: true, read: true }),
        clearArchived: () => set(({ items }) => ({ items: items.filter(item => !item.archived) })),
      };
    },
    {
      name: 'qv.inbox.v2',
      partialize: ({ items }) => ({ items }),
      merge(stored, current) {
        const { items } = Object(stored) as { items?: unknown };
        return { ...current, items: Array.isArray(items) ? items.filter(isItem) : [] };
      },
      storage: persistedIn(),
    },
  ),
);

export const inboxUnreadCount = ({ items }: Pick<Inbox, 'items'>): number =>
  items.filter(({ read, archived }) => !read && !archived).length;

export type InboxFilter = 'all' | 'attention' | 'done';

export function inboxFilterMatches({ attention }: Pick<InboxItem, 'attention'>, filter: InboxFilter): boolean {
  if (filter === 'attention') return attention;
  return filter === 'done' ? !attention : true;
}
