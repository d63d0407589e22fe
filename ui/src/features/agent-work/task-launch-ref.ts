import type { Source } from '../../api/source.js';
import type { TaskRecord } from '../../api/task-record.js';
import { taskKeyOf } from '../../api/tasks.js';

/** A task for the agents and tools that only need to know which one it is. */
export interface TaskLaunchRef {
  taskId: number;
  source: Source;
  caseNo: number;
  title: string;
  uniqId: string;
  /** HTML; may be empty. */
  description: string;
  projectKey: string;
  /** Missing when the project has no short name. */
  taskKey?: string;
}

export const launchRefOf = (task: TaskRecord): TaskLaunchRef => ({
  taskId: task.id,
  source: task.source,
  caseNo: task.case_no,
  title: task.title,
  uniqId: task.uniq_id,
  description: task.message ?? '',
  projectKey: task.project.uniq_id,
  ...(task.project.short_name && { taskKey: taskKeyOf(task) }),
});
