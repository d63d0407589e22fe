// Reports changes of the user's tasks, and comments on them, by comparing each load with a snapshot of the previous one.
import { counted } from '#contract/counted.js';
import { isRecord, numberOf, recordOf } from '#contract/values.js';
import type { MyTaskItem } from '../../../api/my-tasks.js';
import type { Source } from '../../../api/source.js';
import { parseServerTime } from '../../../shared/format/dates.js';
import { isFresh } from '../../../stores/inbox.js';
import type { ServerTasks } from '../../../stores/my-tasks.js';
import { readStoredJson, writeStoredJson } from '../../../stores/stored-values.js';
import { taskName } from '../task-name.js';
import { inboxTaskRef, upsert } from './rows.js';

const INBOX_TASKS_KEY = 'qv.inbox.tasks';
const OWN_CHANGES_KEY = 'qv.inbox.ownChanges';
const MAX_OWN_CHANGES = 500;
/** The user's own changes are not reported. Another change within this time counts as the user's, too. */
const OWN_EDIT_QUIET_MS = 120_000;

interface SeenTask {
  updated: string | null;
  comments: number;
  /** The uniq id of its project. */
  project?: string;
}
/** By `snapshotKey`. */
type InboxTaskSnapshot = Record<string, SeenTask>;
/** The time of the user's last change of each task on this computer, by `snapshotKey`. */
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

/** This is stored, since a change right before a quit is found only at the next start. */
export function noteOwnChange(source: Source, taskId: number): void {
  const changes = new Map(readOwnChanges());
  const key = snapshotKey(source, taskId);
  changes.delete(key); // the newest are at the end
  changes.set(key, Date.now());
  writeStoredJson(OWN_CHANGES_KEY, Object.fromEntries([...changes].slice(-MAX_OWN_CHANGES)));
}

function isOwnChange(ownChanges: OwnChanges, key: string, time: number): boolean {
  const changedAt = ownChanges.get(key) ?? 0;
  const isKnown = changedAt <= Date.now(); // the clock may have been set back
  return isKnown && time - changedAt < OWN_EDIT_QUIET_MS;
}

/** Null before the first load. */
function readTaskSnapshot(): InboxTaskSnapshot | null {
  const stored = readStoredJson(INBOX_TASKS_KEY);
  return isRecord(stored) ? Object.fromEntries(Object.entries(stored).filter(isSeenTask)) : null;
}

export const hasTaskSnapshot = (): boolean => readTaskSnapshot() !== null;

/** Projects answer in any order, so the keys are sorted. Then the same tasks give the same text, and nothing has to be written. */
function saveInboxTaskSnapshot(snapshot: InboxTaskSnapshot): void {
  const sorted = Object.entries(snapshot).sort(([a], [b]) => (a < b ? -1 : 1));
  writeStoredJson(INBOX_TASKS_KEY, Object.fromEntries(sorted));
}

/** Comments by the user or the user's agents are not reported. Those by others are, even if the user is changing the task. */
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
    const title = `${counted(added, 'new comment')} on ${taskName(task)}`;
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
  const title = `${taskName(task)} was updated`;
  const body = [item.projectName, status].filter(Boolean).join(' - ');
  upsert(
    { id: `task-${key}-update`, source: 'task', title, body, at: time, attention: false, task },
    { renotify: snapshot !== null },
  );
}

/** Compares the tasks of one server. At the first load, there is nothing to compare with. */
export function feedTaskUpdates(from: Source, { projects }: ServerTasks, isFirstLook: boolean): void {
  const snapshot = readTaskSnapshot();
  const ownChanges = readOwnChanges();
  const failed = projects.flatMap(({ project, failed }) => (failed ? project.uniqId : []));
  const items = projects.flatMap(({ items, failed }) => (failed ? [] : items));
  // Tasks that were not loaded keep their entries, so that the next load finds what has changed.
  const notLoaded = Object.entries(snapshot ?? {}).filter(
    ([key, { project = '' }]) => !key.startsWith(`${from}-`) || failed.includes(project),
  );
  const next = Object.fromEntries(notLoaded);
  for (const item of items) {
    const { task, source, projectUniqId: project } = item;
    const key = snapshotKey(source, task.id);
    // On a slow server, the user may have added a comment after the task was read.
    const isChangedSince = isOwnChange(ownChanges, key, Date.now());
    const seenComments = (isChangedSince && snapshot?.[key]?.comments) || 0;
    next[key] = { updated: task.last_updated_at, comments: Math.max(task.comment_count, seenComments), project };
    feedTask(item, isFirstLook ? null : snapshot, ownChanges);
  }
  saveInboxTaskSnapshot(next);
}
