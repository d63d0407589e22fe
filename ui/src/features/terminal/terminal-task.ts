import { useAnswerInSight } from '../../api/answer.js';
import type { Source } from '../../api/source.js';
import { fetchTaskDetail } from '../../api/tasks.js';
import { sourceOfProject, useWorkbench } from '../../stores/workbench.js';

interface TaskPlace {
  taskId?: number | undefined;
  projectKey?: string | undefined;
  /** Missing in tabs of earlier versions, which go by their project's server. */
  source?: Source | undefined;
}

/**
 * The task that a terminal works for. A project's server is known once the projects have loaded; a task that cannot be read
 * is missing until they load again.
 */
export function useTerminalTask({ taskId, projectKey, source: known }: TaskPlace) {
  const projects = useWorkbench(state => state.projects);
  const projectSource = useWorkbench(sourceOfProject(projectKey));
  const source = known ?? projectSource;
  const ask = taskId && source ? () => fetchTaskDetail(taskId, source) : null;
  const { value: task } = useAnswerInSight(ask, [taskId, source], { reloadOn: projects });
  return { task, source };
}
