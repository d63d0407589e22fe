import type { Argument } from './channel.js';

/** How a task is named to everything that works on branches, worktrees and agents. */
export interface TaskIdentity {
  taskUniqId: string;
  taskId?: number;
  taskKey?: string;
  caseNo?: unknown;
  title: string;
}

/** The main process builds the identity anew from whatever the page sent. */
export const task: Argument<TaskIdentity> = {
  page: 'asGiven',
  main(value) {
    const { taskUniqId, taskId, taskKey, caseNo, title } = Object(value) as Record<string, unknown>;
    const id = Number(taskId);
    return {
      taskUniqId: taskUniqId ? String(taskUniqId) : '',
      ...(id && { taskId: id }),
      ...(taskKey ? { taskKey: String(taskKey) } : {}),
      caseNo,
      title: title ? String(title) : '',
    };
  },
};
