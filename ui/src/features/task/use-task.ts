import { useCallback, useEffect, useState } from 'react';
import { sentenceOf } from '../../api/sentence.js';
import type { Source } from '../../api/source.js';
import { fetchStatuses, fetchTaskDetail, type TaskStatus } from '../../api/tasks.js';
import { useTaskUpdated } from '../../shared/tasks/use-task-updated.js';
import type { PatchTask, TaskRecord } from './task-record.js';

/**
 * The one copy of a task that all panels of its tab show, read again whenever any part of the app has changed it.
 * After a failure the last copy stays.
 */
export function useTask(taskId: number, source: Source) {
  const [task, setTask] = useState<TaskRecord>();
  const [statuses, setStatuses] = useState<readonly TaskStatus[]>([]);
  const [error, setError] = useState<string>();
  const [round, setRound] = useState(0);

  useEffect(() => {
    let late = false;
    const load = async () => {
      const detail = await fetchTaskDetail<TaskRecord>(taskId, source);
      if (late) return;
      setTask(detail);
      setError(undefined);
      const found = await fetchStatuses(detail.project.id, source);
      if (!late) setStatuses(found);
    };
    load().catch((e: unknown) => late || setError(sentenceOf(e)));
    return () => {
      late = true;
    };
  }, [taskId, source, round]);

  const reload = () => {
    if (!task) setError(undefined); // back to the placeholder
    setRound(n => n + 1);
  };
  useTaskUpdated(reload, taskId, source);
  const patch = useCallback<PatchTask>(change => setTask(old => old && { ...old, ...change }), []);
  const addComment = useCallback(
    (comment: TaskRecord['comments'][number]) =>
      // A reload may have brought it already.
      setTask(old => old && { ...old, comments: [...old.comments.filter(({ id }) => id !== comment.id), comment] }),
    [],
  );
  return { task, statuses, error, reload, patch, addComment };
}
