// The worktree in which a start link's agent works. Nothing is fetched or pushed.
import type { TaskWorktree } from '../../contract/taskgit.js';
import { originRef } from '../git/refs.js';
import { findTaskBranch } from '../git/task/branch.js';
import { nameWithTitle, unclaimedName } from '../git/task/naming.js';
import { createTaskWorktree } from '../git/task/worktree.js';

const BRANCH_PREFIX = 'qv/';

/** Such as "qv/ABC-12-creme-brulee-fix-login". */
export const branchName = (taskKey: string, title: string): string =>
  BRANCH_PREFIX + nameWithTitle(taskKey, title.normalize('NFKD').replace(/[^ -~]/g, ''));

export interface LinkTask {
  key: string;
  title: string;
  uniqId: string;
}

/** Names the task's branch, even if the task had another title then, or else a new one. Fails with git's error. */
export async function findLinkBranch(root: string, { key, title, uniqId }: LinkTask) {
  const task = { taskUniqId: uniqId, taskKey: key, caseNo: /\d+$/.exec(key)?.[0], title, folderName: key };
  const { list, owners, branch: known } = await findTaskBranch(root, task);
  if (known) return { task, branchName: known.name, start: originRef(known.name) };
  // In a project without a short name the key is a number such as "#12", which is in no other branch's name.
  const own = BRANCH_PREFIX + key;
  const earlier = list.local.find(name => !owners.has(name) && (name === own || name.startsWith(`${own}-`)));
  return { task, branchName: earlier ?? unclaimedName(branchName(key, title), task, owners) };
}

/** Reuses the task's worktree, or adds one. Fails with git's error. */
export async function ensureWorktree(root: string, linked: LinkTask): Promise<TaskWorktree> {
  const { task, branchName, start } = await findLinkBranch(root, linked);
  return createTaskWorktree(root, { ...task, branchName }, start);
}
