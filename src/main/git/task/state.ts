/*
 * Collects the git state of a task for a linked folder. The local part checks the task, opens the
 * repository, finds the task's branch and describes it by its distance from origin, its
 * uncommitted changes and its last commit. The state on GitHub is then looked up and merged over
 * it. Without a folder or a repository, a short result comes back and GitHub is not asked.
 */
import type { TaskIdentity } from '../../../contract/task.js';
import type { BranchList, TaskBranchState, TaskGitState, TaskLocalState } from '../../../contract/taskgit.js';
import { lookUpPullRequest } from '../github/branch-pull-request.js';
import { UNCOUNTED, aheadBehind, lastCommit, localRef, originRef } from '../refs.js';
import { repository, repositoryProblem } from '../repository.js';
import { countChanges } from '../status.js';
import { findTaskBranch, refOf, shownCheckoutOf } from './branch.js';
import { assertTask, newBranchFor, type TaskBranch } from './naming.js';

/** How many names are in each of the page's lists of branches. */
const MAX_BRANCHES = 300;

/**
 * Shortens only what is returned. The search for the task's branch and its checkout uses the full
 * lists.
 */
const forPage = ({ local, remote, current }: BranchList): BranchList => ({
  local: local.slice(0, MAX_BRANCHES),
  remote: remote.slice(0, MAX_BRANCHES),
  current,
});

async function branchState(root: string, list: BranchList, branch: TaskBranch): Promise<TaskBranchState> {
  const { name, local, remote } = branch;
  // The checkout must be known first, because changes are counted in it.
  const { folder: worktree, isUnfinished } = await shownCheckoutOf(root, list, branch);
  // There is a distance only between two existing refs. Without a worktree, the number of changes
  // is null, which differs from 0 for one without changes.
  const [counts, changes, commit] = await Promise.all([
    local && remote ? aheadBehind(root, localRef(name), originRef(name)) : UNCOUNTED,
    worktree ? countChanges(worktree) : null,
    lastCommit(root, refOf(branch)),
  ]);
  // Spreading `false` adds nothing, so the field is absent unless it is true.
  return { ...branch, worktree, ...(isUnfinished && { isUnfinished }), ...counts, changed: changes, lastCommit: commit };
}

/** Fails for an unknown task, for an unreadable repository, and if git cannot list its branches or worktrees. */
export async function taskLocalState(folder: string | null, task: TaskIdentity): Promise<TaskLocalState> {
  // Comes before the check of the task, so without a folder even an unknown task gets an answer.
  if (!folder) return { folder: null, repo: null };
  assertTask(task);
  const repo = await repository(folder);
  if (!repo) {
    // Tells a repository with a problem, which is an error, from a folder that simply has none.
    const problem = await repositoryProblem(folder);
    if (problem) throw new Error(problem);
    return { folder, repo: null };
  }
  const { list, owners, branch } = await findTaskBranch(repo.root, task);
  return {
    folder,
    repo,
    branches: forPage(list),
    suggestedBranch: newBranchFor(task, owners),
    branch: branch && (await branchState(repo.root, list, branch)),
  };
}

/** The task's local state, and that on GitHub, for which it may have to wait. */
export async function taskGitState(folder: string | null, task: TaskIdentity): Promise<TaskGitState> {
  const state = await taskLocalState(folder, task);
  // The lookup also runs when the task has no branch, then with an undefined name.
  return state.repo ? { ...state, ...(await lookUpPullRequest(state.repo, state.branch?.name)) } : state;
}
