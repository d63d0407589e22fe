// Reports changes of the wiki pages that are linked to the user's tasks on the desktop server.
import { SOURCE_DESKTOP } from '#contract/data.js';
import { isRecord } from '#contract/values.js';
import type { MyTaskItem } from '../../../api/my-tasks.js';
import { isV4 } from '../../../api/source.js';
import type { LinkedPage } from '../../../api/wiki-records.js';
import { fetchTaskWikiPages } from '../../../api/wiki-tasks.js';
import { parseServerTime } from '../../../shared/format/dates.js';
import { isFresh, type InboxEvent } from '../../../stores/inbox.js';
import { readStoredJson, writeStoredJson } from '../../../stores/stored-values.js';
import { taskName } from '../task-name.js';
import { inboxTaskRef, upsert } from './rows.js';

const INBOX_WIKI_KEY = 'qv.inbox.wiki';
const WIKI_SNAPSHOT_MAX = 500;
/** For how many tasks the wiki pages are checked at the same time, and how many of these are always the newest. */
const WIKI_BATCH_MAX = 20;
const WIKI_BATCH_FIRST = 10;

/** When each page was last modified, by its id. */
type InboxWikiSnapshot = Record<string, string>;

/**
 * An unreadable or missing time counts as 0 and so goes last.
 */
const newestFirst = (a: string | null, b: string | null) => (parseServerTime(b) ?? 0) - (parseServerTime(a) ?? 0);

/** Null before the first check. */
function readInboxWikiSnapshot(): InboxWikiSnapshot | null {
  const stored = readStoredJson(INBOX_WIKI_KEY);
  if (!isRecord(stored)) return null;
  return Object.fromEntries(Object.entries(stored).filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
}

/**
 * Keeps the 500 pages that were modified last. A page cut off here counts as unknown at the next
 * check, so its next change is only recorded.
 */
function saveInboxWikiSnapshot(snapshot: InboxWikiSnapshot): void {
  const pages = Object.entries(snapshot).sort(([, a], [, b]) => newestFirst(a, b));
  writeStoredJson(INBOX_WIKI_KEY, Object.fromEntries(pages.slice(0, WIKI_SNAPSHOT_MAX)));
}

/**
 * Where the next turn starts among the tasks after the newest ten.
 */
let cursor = 0;

/** Returns the newest tasks every time, and the others in turn. */
export function rotateWikiBatch<Item>(items: readonly Item[]): Item[] {
  if (items.length <= WIKI_BATCH_MAX) return [...items];
  const rest = items.slice(WIKI_BATCH_FIRST);
  const size = WIKI_BATCH_MAX - WIKI_BATCH_FIRST;
  // The list may have become shorter since the cursor was set.
  const start = cursor % rest.length;
  cursor = (start + size) % rest.length;
  // The others are appended once more so that a turn can run past their end. Of 25 items, 15 are
  // others, and a start of 10 takes the last five and then the first five. There are at least 11
  // others here, so no turn takes one twice.
  return [...items.slice(0, WIKI_BATCH_FIRST), ...[...rest.slice(start), ...rest].slice(0, size)];
}

function pageRow({ id, title, target_ids }: LinkedPage, at: number, items: readonly MyTaskItem[]): InboxEvent {
  const linked = items.filter(({ task }) => target_ids.includes(task.id)).map(inboxTaskRef);
  const [task] = linked;
  return {
    id: `wiki-${id}`,
    source: 'wiki',
    title: `Wiki page updated: ${title}`,
    body: linked.length > 1 ? linked.map(({ key }) => key).join(', ') : task && taskName(task),
    at,
    attention: false,
    task,
    wiki: { docId: id, title, source: SOURCE_DESKTOP },
  };
}

export async function feedWikiPageUpdates(items: readonly MyTaskItem[], signal: AbortSignal): Promise<void> {
  const onDesktop = items.filter(item => !isV4(item));
  // `filter` has made a new array, so sorting in place leaves the caller's items alone.
  const picked = rotateWikiBatch(onDesktop.sort((a, b) => newestFirst(a.task.last_updated_at, b.task.last_updated_at)));
  if (picked.length === 0) return;
  const taskIds = picked.map(({ task }) => task.id);
  const pages = await fetchTaskWikiPages(taskIds, SOURCE_DESKTOP);
  signal.throwIfAborted();

  const snapshot = readInboxWikiSnapshot();
  // Only the pages of the picked tasks were fetched, so all other pages must keep their entries.
  const next = { ...snapshot };
  for (const page of pages) {
    const time = parseServerTime(page.modified);
    if (time === null) continue;
    next[page.id] = page.modified;
    // A page that is missing in an existing snapshot is only recorded, since its task may just
    // have had its first turn. Without a snapshot, its age decides.
    const changed = snapshot ? page.id in snapshot && snapshot[page.id] !== page.modified : isFresh(time);
    if (changed) upsert(pageRow(page, time, picked), { renotify: snapshot !== null });
  }
  saveInboxWikiSnapshot(next);
}
