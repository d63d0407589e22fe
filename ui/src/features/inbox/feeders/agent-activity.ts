// Reports what agents do with the app's tools: changes, failed calls, and their use of the preview.
import type { ActivityEntry } from '#contract/bridge.js';
import type { InboxEvent, InboxTask } from '../../../stores/inbox.js';
import { taskName } from '../task-name.js';
import { rowTime, upsert } from './rows.js';

/** Failed calls of all other kinds are reported, too. */
const INBOX_ACTIVITY_KINDS: readonly ActivityEntry['kind'][] = ['create', 'update', 'comment'];
/** There are dozens of these calls, so they share one row. */
const BROWSER_TOOL_PREFIX = 'browser_';
const BROWSER_GROUP_GAP_MS = 600_000;
const SEEN_ACTIVITY_MAX = 2000;

interface PreviewGroup {
  id: string;
  count: number;
  first: number;
  last: number;
}

/** The present row for each origin and task. */
const previewGroups = new Map<string, PreviewGroup>();
/** A call may come twice: in an event, and in the log that is read at the start. */
const counted = new Set<string>();

const taskIdOf = ({ item, taskId }: ActivityEntry) => item?.id ?? taskId;

function taskOf(entry: ActivityEntry): InboxTask | undefined {
  const { item, source } = entry;
  const taskId = taskIdOf(entry);
  if (!taskId || !source || source === 'both') return undefined;
  return { taskId, key: item?.key || null, title: item?.title || `Task ${taskId}`, source };
}

const commonFields = (entry: ActivityEntry): Pick<InboxEvent, 'source' | 'body' | 'attention' | 'task'> => ({
  source: 'activity',
  body: entry.item && taskName(entry.item),
  attention: !entry.ok,
  task: taskOf(entry),
});

/** False if the call has been counted before. */
function countOnce(key: string): boolean {
  if (counted.has(key)) return false;
  counted.add(key);
  if (counted.size > SEEN_ACTIVITY_MAX) counted.delete(counted.values().next().value!);
  return true;
}

function groupPreviewActivity(entry: ActivityEntry): void {
  const groupKey = [entry.origin, entry.source, taskIdOf(entry)].join('-');
  if (!countOnce([groupKey, entry.at, entry.tool, entry.summary].join('-'))) return;

  const time = Date.parse(entry.at) || Date.now();
  let group = previewGroups.get(groupKey);
  if (!group || time < group.first - BROWSER_GROUP_GAP_MS || time > group.last + BROWSER_GROUP_GAP_MS) {
    group = { id: `browser-${groupKey}-${time}`, count: 0, first: time, last: time };
    previewGroups.set(groupKey, group);
  }
  group.count++;
  group.first = Math.min(group.first, time);
  group.last = Math.max(group.last, time);
  const title = group.count === 1 ? entry.summary || 'Agent used the preview' : `Agent used the preview ${group.count} times`;
  upsert({ id: group.id, title, at: group.last, ...commonFields(entry) });
}

export function feedAgentActivity(entry: ActivityEntry): void {
  const { at, tool, kind, origin, source, ok, summary } = entry;
  if (origin === 'app') return; // the user has done this
  if (ok && tool.startsWith(BROWSER_TOOL_PREFIX)) return groupPreviewActivity(entry);
  if (ok && !INBOX_ACTIVITY_KINDS.includes(kind)) return;
  const id = ['activity', at, tool, source, taskIdOf(entry), summary].join('-');
  upsert({ id, title: summary || tool, at: rowTime(id, at), ...commonFields(entry) });
}
