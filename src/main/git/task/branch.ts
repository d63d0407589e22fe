// Finds the branch and the checkout of a task in a project's folder. The page never names them.
import type { TaskIdentity } from '../../../contract/task.js';
import type { BranchList, RepositoryFacts } from '../../../contract/taskgit.js';
import { branches } from '../branches.js';
import { localRef, originRef } from '../refs.js';
import { requireRepository } from '../repository.js';
import { unfinishedAt, worktreeOf } from '../worktrees.js';
import { branchOwners, type BranchOwners } from './branch-owner.js';
import { assertTask, taskBranch, type TaskBranch } from './naming.js';

export const NO_TASK_BRANCH = 'No branch exists for this task yet.';

export interface CheckoutTarget {
  repo: RepositoryFacts;
  branch: TaskBranch | null;
  /** Null if the branch is not checked out anywhere. */
  checkout: string | null;
}

/** The local branch, or origin's if there is none. */
export const refOf = ({ name, local }: TaskBranch): string => (local ? localRef(name) : originRef(name));

export async function checkoutOf(root: string, { current }: BranchList, branch: TaskBranch): Promise<string | null> {
  // For a submodule, git lists its git folder instead of the checkout, so the current checkout is checked first.
  if (current === branch.name) return root;
  return branch.local ? worktreeOf(root, branch.name) : null;
}

interface ShownCheckout {
  folder: string | null;
  /** Git is in the middle of a rebase or a bisect of the branch there. Agents and commits have to wait until that has ended. */
  isUnfinished: boolean;
}

/** The folder to show for the branch. */
export async function shownCheckoutOf(root: string, list: BranchList, branch: TaskBranch): Promise<ShownCheckout> {
  const checkout = await checkoutOf(root, list, branch);
  if (checkout || !branch.local) return { folder: checkout, isUnfinished: false };
  const folder = await unfinishedAt(root, branch.name);
  return { folder, isUnfinished: folder !== null };
}

export interface FoundBranch {
  list: BranchList;
  owners: BranchOwners;
  branch: TaskBranch | null;
}

/** Fails if git cannot list the branches. Otherwise an agent would start a new branch, although the task has one. */
export async function findTaskBranch(root: string, task: TaskIdentity): Promise<FoundBranch> {
  const [list, owners] = await Promise.all([branches(root), branchOwners(root)]);
  return { list, owners, branch: taskBranch(list, task, owners) };
}

/** Fails for an unknown task, and for a folder outside any repository. */
export async function taskCheckout(folder: string, task: TaskIdentity): Promise<CheckoutTarget> {
  assertTask(task);
  const repo = await requireRepository(folder);
  const { list, branch } = await findTaskBranch(repo.root, task);
  return { repo, branch, checkout: branch && (await shownCheckoutOf(repo.root, list, branch)).folder };
}
