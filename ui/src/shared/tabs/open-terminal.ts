import type { TaskDetail } from '../../api/task-detail.js';
import { toast } from '../../kit/toaster.js';
import type { TabParams } from '../../stores/tabs.js';
import { useWorkbench } from '../../stores/workbench.js';
import type { Asked } from './user-asks.js';

type OwnParam = 'taskId' | 'taskUniqId' | 'projectKey' | 'source' | 'startHidden' | 'unasked' | 'cwd';

interface TaskTerminal extends Omit<TabParams<'terminal'>, OwnParam> {
  title: string;
  toolId: string;
  /** Without it, the terminal would start in the user's home folder. */
  cwd: string;
  /** False when the terminal starts by itself. */
  asked: Asked | false;
}

/** Opens a terminal that comes to the front only if the user is waiting for it, and returns its tab's id. */
export function openAskedTerminal(title: string, asked: Asked | false, params: TabParams<'terminal'>): string {
  const { openTab, activateTab } = useWorkbench.getState();
  const isAway = asked && asked.isAway();
  const id = openTab({
    kind: 'terminal',
    title,
    params: { ...params, ...(!asked && { startHidden: 1, unasked: 1 }), ...(isAway && { startHidden: 1 }) },
  });
  if (isAway) toast.info(`${title} opened in the background.`, { action: { label: 'Show', onClick: () => activateTab(id) } });
  return id;
}

/** Opens a terminal that works for the task, and links back to it. Other terminals are opened with `openTab`. */
export function openTaskTerminal(
  task: Pick<TaskDetail, 'id' | 'uniq_id' | 'project' | 'source'>,
  { title, asked, ...params }: TaskTerminal,
): void {
  const ofTask = { taskId: task.id, taskUniqId: task.uniq_id, projectKey: task.project.uniq_id, source: task.source };
  openAskedTerminal(title, asked, { ...params, ...ofTask });
}
