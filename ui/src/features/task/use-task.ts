import { useCallback } from 'react';
import { useAnswerInSight } from '../../api/answer.js';
import { isOfTask } from '../../api/known-changes.js';
import type { Source } from '../../api/source.js';
import type { PatchTask, TaskComment } from '../../api/task-detail.js';
import { fetchStatuses, type TaskStatus } from '../../api/tasks.js';
import { loadTask } from '../../shared/tabs/open-task.js';

const NO_STATUSES: readonly TaskStatus[] = [];

/**
 * The single copy of a task that all panels of its tab show. It is loaded again whenever a part of the app has changed the task.
 * After a failure, the last copy stays.
 */
export function useTask(taskId: number, source: Source) {
  const detail = useAnswerInSight(() => loadTask(taskId, source), [taskId, source], {
    isAbout: (change, shown) => [{ id: taskId }, ...(shown?.subtasks ?? [])].some(({ id }) => isOfTask(change, { id, source })),
    keptAs: 'task',
    isBusy: () => false,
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
    // The comment may be there already, after a reload.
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
