// How a task's branch is named, and how it is known again among the others.
import type { TaskIdentity } from '../../../contract/task.js';
import type { BranchList } from '../../../contract/taskgit.js';

const TASK_KEY = /^[A-Za-z][A-Za-z0-9]{1,15}-\d+$/;
const SLUG_MAX_LENGTH = 40;

export interface TaskBranch {
  name: string;
  local: boolean;
  remote: boolean;
}

/** In upper case; null unless it is fit for the names of branches and folders. */
export const usableKey = ({ taskKey }: TaskIdentity): string | null =>
  taskKey && TASK_KEY.test(taskKey) ? taskKey.toUpperCase() : null;

export const isPositiveInteger = (value: number): boolean => Number.isSafeInteger(value) && value > 0;

/** The key or the case number becomes part of a path, so one of them has to be sound. */
export function assertTask(task: TaskIdentity): void {
  if (!task.taskUniqId || !(usableKey(task) || isPositiveInteger(Number(task.caseNo)))) throw new Error('Unknown task.');
}

/** "ABC-12-deployment-and-launch", or "task-7-..." in a project without a short name. */
export function branchFor(task: TaskIdentity): string {
  const key = usableKey(task) ?? `task-${Number(task.caseNo)}`;
  const words = task.title.toLowerCase().replace(/[^a-z0-9]+/g, '-');
  const slug = words.replace(/^-/, '').slice(0, SLUG_MAX_LENGTH).replace(/-$/, '');
  return slug ? `${key}-${slug}` : key;
}

/** The generated name if it exists, else the newest local branch that carries the task's key, else the newest on origin. */
export function taskBranch({ local, remote }: BranchList, task: TaskIdentity): TaskBranch | null {
  const names = [...local, ...remote];
  const generated = branchFor(task);
  const key = usableKey(task);
  const carriesKey = new RegExp(`(^|/)${key}(-|$)`, 'i');
  const name = names.includes(generated) ? generated : key && names.find(other => carriesKey.test(other));
  return name ? { name, local: local.includes(name), remote: remote.includes(name) } : null;
}
