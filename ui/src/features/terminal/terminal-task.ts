import { useAnswer } from '../../api/answer.js';
import { projectSource, type Source } from '../../api/source.js';
import { fetchTaskDetail, taskKeyOf } from '../../api/tasks.js';
import { useWorkbench } from '../../stores/workbench.js';

/** The task that a terminal works for. */
export interface TerminalTask {
  id: number;
  key: string;
  title: string;
  source: Source;
}

async function loadTerminalTask(taskId: number, source: Source): Promise<TerminalTask> {
  const task = await fetchTaskDetail(taskId, source);
  return { id: task.id, key: taskKeyOf(task), title: task.title, source };
}

/** The source is known once the projects have loaded. A task that cannot be read is missing until they load again. */
export function useTerminalTask(taskId: number | undefined, projectKey: string | undefined) {
  const projects = useWorkbench(state => state.projects);
  const source = projectKey ? projectSource(projectKey) : undefined;
  const ask = taskId && source ? () => loadTerminalTask(taskId, source) : null;
  const { value: task } = useAnswer(ask, [taskId, source], { reloadOn: projects });
  return { task, source };
}
