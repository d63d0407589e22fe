import { useCallback } from 'react';
import { useAnswerInSight } from '../../api/answer.js';
import { isOfTask } from '../../api/known-changes.js';
import type { Source } from '../../api/source.js';
import type { PatchTask, TaskComment } from '../../api/task-detail.js';
import { fetchStatuses, fetchTaskDetail, type TaskStatus } from '../../api/tasks.js';

const NO_STATUSES: readonly TaskStatus[] = [];

/**
 * The one copy of a task that all panels of its tab show, read again whenever any part of the app has changed it.
 * After a failure the last copy stays.
 */
export function useTask(taskId: number, source: Source) {
  const detail = useAnswerInSight(() => fetchTaskDetail(taskId, source), [taskId, source], {
    isAbout: (change, shown) => [{ id: taskId }, ...(shown?.subtasks ?? [])].some(({ id }) => isOfTask(change, { id, source })),
    keptAs: 'task',
    whileBusy: true,
  });
  const { value: task, patch: change } = detail;
  const projectId = task?.project.id;
  const askStatuses = projectId !== undefined && (() => fetchStatuses(projectId, source));
  const statuses = useAnswerInSight(askStatuses, [projectId, source], { keptAs: 'statuses' });

  const reload = () => {
    detail.reload();
    statuses.reload();
  };
  const patch = useCallback<PatchTask>(fields => change(old => ({ ...old, ...fields })), [change]);
  const addComment = useCallback(
    // A reload may have brought the comment already.
    (comment: TaskComment) =>
      change(old => ({ ...old, comments: [...old.comments.filter(({ id }) => id !== comment.id), comment] })),
    [change],
  );
  return {
    task,
    statuses: statuses.value ?? NO_STATUSES,
    error: detail.error ?? statuses.error,
    loading: detail.loading || statuses.loading,
    reload,
    patch,
    addComment,
  };
}
