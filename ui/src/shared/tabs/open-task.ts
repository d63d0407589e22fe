import { sourceOf, type Source } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { fetchTaskDetail } from '../../api/tasks.js';
import { useWorkbench } from '../../stores/workbench.js';

interface TaskToOpen extends Pick<TaskDetail, 'id'> {
  /** The task's own title, without its key. If it is missing, the tab gets it when the task has loaded. */
  title?: string | null | undefined;
}

/** Opens the task in a tab. A tab that already shows it comes to the front. */
export const openTaskTab = ({ id, title }: TaskToOpen, source: Source): string =>
  useWorkbench.getState().openTab({ kind: 'task', title: title || `Task ${id}`, params: { taskId: id, source } });

/** Loads a task that is then shown. Its tab gets its present title, or both tabs, if an older version has left a second one. */
export async function loadTask(taskId: number, source: Source): Promise<TaskDetail> {
  const task = await fetchTaskDetail(taskId, source);
  const { tabs, renameTab } = useWorkbench.getState();
  for (const { id, kind, title, params } of tabs) {
    const isOwn = kind === 'task' && params?.taskId === taskId && sourceOf(params) === source;
    if (isOwn && task.title && task.title !== title) renameTab(id, task.title);
  }
  return task;
}
