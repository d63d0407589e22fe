import { useAnswerInSight } from '../../api/answer.js';
import type { Source } from '../../api/source.js';
import { loadTask } from '../../shared/tabs/open-task.js';
import { sourceOfProject, useWorkbench } from '../../stores/workbench.js';

interface TaskPlace {
  taskId?: number | undefined;
  projectKey?: string | undefined;
  /** Missing in tabs of earlier versions, which use the server of their project. */
  source?: Source | undefined;
}

/**
 * The task that a terminal works for. It is undefined until the projects have loaded, as they tell which server it is on. A task
 * that cannot be read is asked for again when the projects load again.
 */
export function useTerminalTask({ taskId, projectKey, source: known }: TaskPlace) {
  const projects = useWorkbench(state => state.projects);
  const projectSource = useWorkbench(sourceOfProject(projectKey));
  const source = known ?? projectSource;
  const ask = taskId && source ? () => loadTask(taskId, source) : null;
  const { value: task } = useAnswerInSight(ask, [taskId, source], { reloadOn: projects });
  return { task, source };
}
