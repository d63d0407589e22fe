import { useAnswer } from '../../api/answer.js';
import { projectSource } from '../../api/source.js';
import { fetchTaskDetail } from '../../api/tasks.js';
import { useWorkbench } from '../../stores/workbench.js';

/** The task that a terminal works for. Its source is known once the projects have loaded. A task that cannot be read is missing until they load again. */
export function useTerminalTask(taskId: number | undefined, projectKey: string | undefined) {
  const projects = useWorkbench(state => state.projects);
  const source = projectKey ? projectSource(projectKey) : undefined;
  const ask = taskId && source ? () => fetchTaskDetail(taskId, source) : null;
  const { value: task } = useAnswer(ask, [taskId, source], { reloadOn: projects });
  return { task, source };
}
