import { useEffect } from 'react';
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

/** The source is known once the projects have loaded. A task that cannot be read is missing. */
export function useTerminalTask(taskId: number | undefined, projectKey: string | undefined) {
  const projects = useWorkbench(state => state.projects);
  const source = projectKey ? projectSource(projectKey) : undefined;
  const { value: task, reload } = useAnswer(taskId && source ? () => loadTerminalTask(taskId, source) : null, [taskId, source]);
  // The clean-up reloads on each new list of projects. The task stays meanwhile, and with it an open Hand off dialog.
  useEffect(() => reload, [projects, reload]);
  return { task, source };
}
