// What feeds the inbox: how often it looks, what is worth a row, and what it remembers between two looks.
import type { SessionStatus } from '#contract/agents.js';
import type { Source } from '../../api/source.js';
import { taskKeyOf } from '../../api/tasks.js';
import { readStoredJson, writeStoredJson } from '../../stores/local-storage.js';

export const WIKI_NOTIFICATIONS_PATH = '/wiki/docs/api/notifications';
export const WIKI_NOTIFICATIONS_LIMIT = 30;
export const WIKI_ATTENTION_TYPES: readonly string[] = [
  'mention',
  'review',
  'review_request',
  'changes_requested',
  'action_item',
];
/** Left out when a handoff row tells the same. */
export const WIKI_MENTION_TYPE = 'mention';
export const WIKI_FOR_TARGET_PATH = '/wiki/docs/api/wiki-for-target';

export const SESSION_POLL_MS = 30_000;
export const QA_POLL_MS = 60_000;
export const MY_TASKS_POLL_MS = 300_000;
export const WIKI_POLL_MS = 60_000;
/** Older than that is no news. */
export const INBOX_FRESH_MS = 86_400_000;
/** The user knows what they have just done. */
export const OWN_EDIT_QUIET_MS = 120_000;

export const INBOX_SESSION_STATUSES: readonly SessionStatus[] = ['needs_attention', 'error', 'done'];
export const ATTENTION_SESSION_STATUSES: readonly SessionStatus[] = ['needs_attention', 'error'];
/** These still run elsewhere, so they go on as new sessions. */
export const FORK_SESSION_STATUSES: readonly SessionStatus[] = ['working', 'needs_attention'];
export const SESSION_INBOX_TITLES: Partial<Record<SessionStatus, string>> = {
  needs_attention: 'Agent needs you',
  error: 'Agent stopped with an error',
  done: 'Agent finished',
};

/** Failed calls of any kind count too. */
export const INBOX_ACTIVITY_KINDS: readonly string[] = ['create', 'update', 'comment'];
/** These come by the dozen and share one row. */
export const BROWSER_TOOL_PREFIX = 'browser_';
export const BROWSER_GROUP_GAP_MS = 600_000;
export const SEEN_ACTIVITY_MAX = 2000;

export const HOME_CHAT_TITLE = 'Home chat';
export const HOME_TAB_KIND = 'home';
export const TASK_UPDATED_EVENT = 'qv:task-updated';

export const INBOX_TASKS_KEY = 'qv.inbox.tasks';
export const INBOX_WIKI_KEY = 'qv.inbox.wiki';
export const WIKI_SNAPSHOT_MAX = 500;
/** Tasks whose wiki pages are looked at in one go, and how many of them are always the newest. */
export const WIKI_BATCH_MAX = 20;
export const WIKI_BATCH_FIRST = 10;

export const wikiTitleFromSummary = (summary: string): string => /"([^"]+)"/.exec(summary)?.[1] ?? 'Wiki page';

/** What the feed reads of a task that is assigned to the user. */
export interface MyTask {
  task: { id: number; uniq_id: string; case_no: number; title: string };
  projectShortName: string | null | undefined;
  source: Source;
}

export const inboxTaskRef = ({ task, projectShortName, source }: MyTask) => ({
  taskId: task.id,
  key: taskKeyOf({ case_no: task.case_no, project: { short_name: projectShortName ?? null } }),
  title: task.title,
  source,
});

/** By uniq id or by key. */
export const findMyTask = <Item extends MyTask>(ref: string, items: readonly Item[]): Item | undefined =>
  items.find(item => item.task.uniq_id === ref || inboxTaskRef(item).key.toLowerCase() === ref.toLowerCase());

/** `edits` holds the time of each task's last change in this page, by "<source>-<task id>". */
export const recentlyEditedHere = (edits: ReadonlyMap<string, number>, source: Source | undefined, taskId: number): boolean =>
  Date.now() - (edits.get(`${source ?? 'qd'}-${taskId}`) ?? 0) < OWN_EDIT_QUIET_MS;

/** By "<source>-<task id>". */
export type InboxTaskSnapshot = Record<string, { updated: string | null; comments: number; project: string }>;
export const saveInboxTaskSnapshot = (snapshot: InboxTaskSnapshot): void => writeStoredJson(INBOX_TASKS_KEY, snapshot);

/** When each page was changed last; null before the first look. */
export function readInboxWikiSnapshot(): Record<string, string> | null {
  const stored = readStoredJson(INBOX_WIKI_KEY);
  if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) return null;
  return Object.fromEntries(Object.entries(stored).filter(([, modified]) => typeof modified === 'string'));
}

let cursor = 0;

/** The newest tasks every time, the others in turn. */
export function rotateWikiBatch<Item>(items: readonly Item[]): Item[] {
  if (items.length <= WIKI_BATCH_MAX) return [...items];
  const rest = items.slice(WIKI_BATCH_FIRST);
  const size = WIKI_BATCH_MAX - WIKI_BATCH_FIRST;
  const start = cursor % rest.length;
  cursor = (start + size) % rest.length;
  return [...items.slice(0, WIKI_BATCH_FIRST), ...[...rest.slice(start), ...rest].slice(0, size)];
}
