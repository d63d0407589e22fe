// How a task's branch is named, and how it is found among the others.
import type { TaskIdentity } from '../../../contract/task.js';
import type { BranchList } from '../../../contract/taskgit.js';
import type { BranchOwners } from './branch-owner.js';

const TASK_KEY = /^[A-Za-z][A-Za-z0-9]{1,15}-\d+$/;
const SLUG_MAX_LENGTH = 40;

export interface TaskBranch {
  name: string;
  local: boolean;
  remote: boolean;
}

/** In upper case; null if the key cannot be used in the names of branches and folders. */
export const usableKey = ({ taskKey }: TaskIdentity): string | null =>
  taskKey && TASK_KEY.test(taskKey) ? taskKey.toUpperCase() : null;

export const isPositiveInteger = (value: number): boolean => Number.isSafeInteger(value) && value > 0;

/** The key or the case number becomes part of a path, so one of them has to be valid. */
export function assertTask(task: TaskIdentity): void {
  if (!task.taskUniqId || !(usableKey(task) || isPositiveInteger(Number(task.caseNo)))) throw new Error('Unknown task.');
}

/** Such as "ABC-12-deployment-and-launch", or only the key if the title has no usable letters. */
export function nameWithTitle(key: string, title: string): string {
  const words = title.toLowerCase().replace(/[^a-z0-9]+/g, '-');
  const slug = words.replace(/^-/, '').slice(0, SLUG_MAX_LENGTH).replace(/-$/, '');
  return slug ? `${key}-${slug}` : key;
}

/** The beginning of the names of the task's branches: "ABC-12", or "task-7" in a project without a short name. */
export const branchKey = (task: TaskIdentity): string => usableKey(task) ?? `task-${Number(task.caseNo)}`;

const branchFor = (task: TaskIdentity): string => nameWithTitle(branchKey(task), task.title);

/** Matches the branches of all tasks, such as "ABC-12-login", "qv/abc-12" and "task-7-login". */
export const looksLikeTaskBranch = (name: string): boolean => /(^|\/)[a-z][a-z0-9]{1,15}-\d+(-|$)/i.test(name);

/** For a name that belongs to another task. */
export const withOwnId = (name: string, taskUniqId: string): string => `${name}-${taskUniqId.replace(/[^A-Za-z0-9-]/g, '')}`;

/** Changes the name if it belongs to another task. Tasks on the two servers can have the same key and title. */
export const unclaimedName = (name: string, task: TaskIdentity, owners: BranchOwners): string =>
  (owners.get(name) ?? task.taskUniqId) === task.taskUniqId ? name : withOwnId(name, task.taskUniqId);

/** The name for a new branch of the task. */
export const newBranchFor = (task: TaskIdentity, owners: BranchOwners): string => unclaimedName(branchFor(task), task, owners);

/**
 * Finds the task's branch: the one that git's settings name, else one without an owner that has the task's generated name, else
 * the newest with the task's key. Local branches come before those that exist only on origin.
 */
export function taskBranch({ local, remote }: BranchList, task: TaskIdentity, owners: BranchOwners): TaskBranch | null {
  const names = [...local, ...remote];
  const generated = branchFor(task);
  const key = usableKey(task);
  const carriesKey = new RegExp(`(^|/)${key}(-|$)`, 'i');

  function find(): string | undefined {
    const own = names.filter(name => owners.get(name) === task.taskUniqId);
    if (own.length > 0) return own.includes(generated) ? generated : own[0];
    const nobodys = names.filter(name => !owners.has(name));
    if (nobodys.includes(generated)) return generated;
    return key ? nobodys.find(name => carriesKey.test(name)) : undefined;
  }
  const name = find();
  return name ? { name, local: local.includes(name), remote: remote.includes(name) } : null;
}
