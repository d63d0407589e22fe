import { useEffect, useEffectEvent, useState } from 'react';
import type { BacklogTask } from '../../api/backlog.js';
import type { Source } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { fetchTaskDetail } from '../../api/tasks.js';
import { useTaskUpdated } from '../../shared/tasks/use-task-updated.js';

/** Agents write several things in a row. */
const BURST_MS = 500;
/** Beyond it, asking for the list again takes fewer requests than asking for each task. */
const MAX_SINGLE_TASKS = 3;

/** Whether only its comments have changed. Else nobody but the server knows if it still fits its group and the filters. */
const isPlacedAs = (row: BacklogTask, task: TaskDetail) =>
  Object.entries({ ...row, last_updated_at: task.last_updated_at }).every(
    ([field, value]) => !(field in task) || String(value || '') === String(task[field as keyof TaskDetail] || ''),
  );

interface List {
  source: Source;
  /** A loaded row as the server sent it; nothing for a task that is new to the list or was edited in it. */
  find: (taskId: number) => BacklogTask | undefined;
  patch: (taskId: number, fields: Partial<BacklogTask>) => void;
  reload: () => void;
}

/** Keeps a list up to date with what the user and agents write: by the task alone where only its comments have changed. */
export function useChangedTasks({ source, find, patch, reload }: List): void {
  /** Undefined stands for any task. */
  const [changed, setChanged] = useState<ReadonlySet<number | undefined>>(new Set());
  useTaskUpdated(taskId => setChanged(ids => new Set([...ids, taskId])), { source });

  async function renew(taskId: number): Promise<boolean> {
    const row = find(taskId);
    const task = row && (await fetchTaskDetail(taskId, source).catch(() => null));
    if (!task || !isPlacedAs(row, task)) return false;
    patch(taskId, { comment_count: task.comments.length, last_updated_at: task.last_updated_at });
    return true;
  }
  const settle = useEffectEvent(async () => {
    setChanged(new Set());
    const known = [...changed].filter(id => id !== undefined && find(id) !== undefined) as number[];
    const isFew = known.length === changed.size && known.length <= MAX_SINGLE_TASKS;
    if (!isFew || (await Promise.all(known.map(renew))).includes(false)) reload();
  });
  const isChanged = changed.size > 0;
  useEffect(() => {
    if (!isChanged) return;
    const timer = setTimeout(() => void settle(), BURST_MS);
    return () => clearTimeout(timer);
  }, [isChanged]);
}
