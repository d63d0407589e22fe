import { taskKeyOf, type TaskIdentity } from '#contract/task.js';
import type { TaskDetail } from '../../api/task-detail.js';

/** The fields by which branches, worktrees and agents know a task. */
export const toTaskIdentity = (task: TaskDetail): TaskIdentity => ({
  taskUniqId: task.uniq_id,
  taskId: task.id,
  ...(task.project.short_name && { taskKey: taskKeyOf(task) }),
  caseNo: task.case_no,
  title: task.title,
});
