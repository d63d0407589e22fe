import type { TaskDetail } from '../../api/task-detail.js';
import type { TabParams } from '../../stores/tabs.js';
import { useWorkbench } from '../../stores/workbench.js';

type TaskParam = 'taskId' | 'taskUniqId' | 'projectKey' | 'source';

interface TaskTerminal extends Omit<TabParams<'terminal'>, TaskParam | 'startHidden' | 'cwd'> {
  title: string;
  toolId: string;
  /** Without one it would start in the user's home folder. */
  cwd: string;
  /** The user did not ask for it: in front, the terminal would take what they are typing elsewhere. */
  inBackground?: boolean;
}

/** Opens a terminal that works for the task, and so can lead back to it. Any other terminal is opened with `openTab`. */
export function openTaskTerminal(
  task: Pick<TaskDetail, 'id' | 'uniq_id' | 'project' | 'source'>,
  { title, inBackground = false, ...params }: TaskTerminal,
): string {
  return useWorkbench.getState().openTab({
    kind: 'terminal',
    title,
    params: {
      ...params,
      taskId: task.id,
      taskUniqId: task.uniq_id,
      projectKey: task.project.uniq_id,
      source: task.source,
      ...(inBackground && { startHidden: 1 }),
    },
  });
}
