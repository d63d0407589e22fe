import type { Source } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { useWorkbench } from '../../stores/workbench.js';

interface TaskToOpen extends Pick<TaskDetail, 'id'> {
  /** The task's own title, without its key. If it is missing, the tab gets it when the task has loaded. */
  title?: string | null | undefined;
}

/** Opens the task in a tab. A tab that already shows it comes to the front. */
export const openTaskTab = ({ id, title }: TaskToOpen, source: Source): string =>
  useWorkbench.getState().openTab({ kind: 'task', title: title || `Task ${id}`, params: { taskId: id, source } });
