// Changes and comments on the user's tasks, found by comparing each load with a snapshot of the one before.
import { counted } from '#contract/counted.js';
import { isRecord, numberOf, recordOf } from '#contract/values.js';
import type { MyTaskItem } from '../../../api/my-tasks.js';
import type { Source } from '../../../api/source.js';
import { parseServerTime } from '../../../shared/format/dates.js';
import { isFresh } from '../../../stores/inbox.js';
import type { ServerTasks } from '../../../stores/my-tasks.js';
import { readStoredJson, writeStoredJson } from '../../../stores/stored-values.js';
import { taskLabel } from '../task-label.js';
import { inboxTaskRef, upsert } from './rows.js';

const INBOX_TASKS_KEY = 'qv.inbox.tasks';
const OWN_CHANGES_KEY = 'qv.inbox.ownChanges';
const MAX_OWN_CHANGES = 500;
/** The user knows what they have done themselves. A change that follows it this closely counts as theirs too. */
const OWN_EDIT_QUIET_MS = 120_000;

interface SeenTask {
  updated: string | null;
  comments: number;
  /** Its uniq id. */
  project?: string;
}
/** By `snapshotKey`. */
type InboxTaskSnapshot = Record<string, SeenTask>;
/** When the user last changed each task here, by `snapshotKey`. */
type OwnChanges = ReadonlyMap<string, number>;

const snapshotKey = (source: Source, taskId: number): string => `${source}-${taskId}`;

function isSeenTask(entry: [string, unknown]): entry is [string, SeenTask] {
  const { updated, comments } = recordOf(entry[1]);
  return (updated === null || typeof updated === 'string') && Number.isFinite(comments);
}

function readOwnChanges(): OwnChanges {
  const stored = Object.entries(recordOf(readStoredJson(OWN_CHANGES_KEY)));
  return new Map(stored.map(([key, at]) => [key, numberOf(at) ?? 0]));
}

/** It is stored, because what the user changes right before they quit is only read at the next start. */
export function noteOwnChange(source: Source, taskId: number): void {
  const changes = new Map(readOwnChanges());
  const key = snapshotKey(source, taskId);
  changes.delete(key); // the newest stand at the end
  changes.set(key, Date.now());
  writeStoredJson(OWN_CHANGES_KEY, Object.fromEntries([...changes].slice(-MAX_OWN_CHANGES)));
}

const isOwnChange = (ownChanges: OwnChanges, key: string, time: number): boolean =>
  time - (ownChanges.get(key) ?? 0) < OWN_EDIT_QUIET_MS;

/** Null before the first load. */
function readTaskSnapshot(): InboxTaskSnapshot | null {
  const stored = readStoredJson(INBOX_TASKS_KEY);
  return isRecord(stored) ? Object.fromEntries(Object.entries(stored).filter(isSeenTask)) : null;
}

export const hasTaskSnapshot = (): boolean => readTaskSnapshot() !== null;

/** Projects answer in any order, so the keys are sorted: the same tasks then give the same text, and nothing is written. */
function saveInboxTaskSnapshot(snapshot: InboxTaskSnapshot): void {
  const sorted = Object.entries(snapshot).sort(([a], [b]) => (a < b ? -1 : 1));
  writeStoredJson(INBOX_TASKS_KEY, Object.fromEntries(sorted));
}

/** Comments of the user, or of their agents, are no news. Those of others are, also on a task that is changed here all the time. */
export function countOwnComment(source: Source, taskId: number): void {
  const snapshot = readTaskSnapshot();
  const key = snapshotKey(source, taskId);
  const seen = snapshot?.[key];
  if (seen) saveInboxTaskSnapshot({ ...snapshot, [key]: { ...seen, comments: seen.comments + 1 } });
}

function feedTask(item: MyTaskItem, snapshot: InboxTaskSnapshot | null, ownChanges: OwnChanges): void {
  const { id, last_updated_at: updated, comment_count: comments, status_name: status } = item.task;
  const key = snapshotKey(item.source, id);
  const seen = snapshot?.[key];
  const time = parseServerTime(updated);
  const task = inboxTaskRef(item);

  const added = seen ? comments - seen.comments : 0;
  if (added > 0) {
    const title = `${counted(added, 'new comment')} on ${taskLabel(task)}`;
    const at = time ?? Date.now();
    upsert(
      { id: `task-${key}-comments`, source: 'task', title, body: item.projectName, at, attention: true, task },
      { renotify: true },
    );
    return;
  }

  if (time === null || isOwnChange(ownChanges, key, time)) return;
  const changed = snapshot ? seen !== undefined && seen.updated !== updated : isFresh(time);
  if (!changed) return;
  const title = `${taskLabel(task)} was updated`;
  const body = [item.projectName, status].filter(Boolean).join(' - ');
  upsert(
    { id: `task-${key}-update`, source: 'task', title, body, at: time, attention: false, task },
    { renotify: snapshot !== null },
  );
}

/** For the tasks of one server. At the first look, nothing is known to compare with. */
export function feedTaskUpdates(from: Source, { projects }: ServerTasks, isFirstLook: boolean): void {
  const snapshot = readTaskSnapshot();
  const ownChanges = readOwnChanges();
  const failed = projects.flatMap(({ project, failed }) => (failed ? project.uniqId : []));
  const items = projects.flatMap(({ items, failed }) => (failed ? [] : items));
  // Tasks that were not loaded keep their entries, so that the next load still finds what changed meanwhile.
  const notLoaded = Object.entries(snapshot ?? {}).filter(
    ([key, { project = '' }]) => !key.startsWith(`${from}-`) || failed.includes(project),
  );
  const next = Object.fromEntries(notLoaded);
  for (const item of items) {
    const { task, source, projectUniqId: project } = item;
    const key = snapshotKey(source, task.id);
    // On a slow server the user may have commented after the task was read.
    const isChangedSince = isOwnChange(ownChanges, key, Date.now());
    const seenComments = (isChangedSince && snapshot?.[key]?.comments) || 0;
    next[key] = { updated: task.last_updated_at, comments: Math.max(task.comment_count, seenComments), project };
    feedTask(item, isFirstLook ? null : snapshot, ownChanges);
  }
  saveInboxTaskSnapshot(next);
}
