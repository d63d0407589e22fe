import { useRef } from 'react';
import type { BacklogTask } from '../../api/backlog.js';
import { anyOf, type Change } from '../../api/known-changes.js';
import { useRenewal, type Renewal } from '../../api/renewal.js';
import type { Source } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { fetchTaskDetail } from '../../api/tasks.js';

/** Beyond it, asking for the list again takes fewer requests than asking for each task. */
const MAX_SINGLE_TASKS = 3;

/** Whether only its comments have changed. Else nobody but the server knows if it still fits its group and the filters. */
const isPlacedAs = (row: BacklogTask, task: TaskDetail) =>
  Object.entries({ ...row, last_updated_at: task.last_updated_at }).every(
    ([field, value]) => !(field in task) || String(value || '') === String(task[field as keyof TaskDetail] || ''),
  );

interface List extends Pick<Renewal, 'asked'> {
  /** Whether the list is on its way. */
  isAsking: () => boolean;
  projectId: number | null;
  source: Source;
  /** A loaded row; nothing for a task that is new to the list. */
  find: (taskId: number) => BacklogTask | undefined;
  /** Whether the row is no longer as the server sent it. */
  isEdited: (taskId: number) => boolean;
  patch: (taskId: number, fields: Partial<BacklogTask>) => void;
  reload: () => void;
}

/** Keeps a project's list up to date: by the task alone where only its comments have changed. */
export function useListRenewal({ asked, isAsking, projectId, source, find, isEdited, patch, reload }: List): void {
  const isSettling = useRef(false);

  /** Whether the list is right again without a reload. */
  async function settle(taskId: number): Promise<boolean> {
    if (isEdited(taskId)) return false;
    const task = await fetchTaskDetail(taskId, source).catch(() => null);
    const row = find(taskId);
    if (!task) return false;
    if (!row) return task.project.id !== projectId;
    if (!isPlacedAs(row, task)) return false;
    patch(taskId, { comment_count: task.comments.length, last_updated_at: task.last_updated_at });
    return true;
  }

  async function renew(changes: readonly Change[]): Promise<void> {
    const named = changes.flatMap(({ id }) => id ?? []);
    const isFew = named.length === changes.length && named.length > 0 && named.length <= MAX_SINGLE_TASKS;
    isSettling.current = true;
    const isSettled = isFew && !(await Promise.all(named.map(settle))).includes(false);
    isSettling.current = false;
    if (!isSettled) reload();
  }
  useRenewal({
    asked,
    isAsking: () => isSettling.current || isAsking(),
    isAbout: anyOf('task', source),
    renew: changes => void renew(changes),
  });
}
