import { sentenceOf } from '../../../contract/channel.js';
import type { TaskIdentity } from '../../../contract/task.js';
import type { BranchList, RepositoryFacts, TaskBranchState, TaskGitState } from '../../../contract/taskgit.js';
import { ghState } from '../gh-state.js';
import { pullRequestFor } from '../pull-request-view.js';
import { UNCOUNTED, aheadBehind, lastCommit, localRef, originRef } from '../refs.js';
import { repository, repositoryProblem } from '../repository.js';
import { statusLines } from '../status.js';
import { checkoutOf, findTaskBranch, refOf } from './branch.js';
import { assertTask, newBranchFor, type TaskBranch } from './naming.js';

/** Names in each of the page's lists of branches. */
const MAX_BRANCHES = 300;

const forPage = ({ local, remote, current }: BranchList): BranchList => ({
  local: local.slice(0, MAX_BRANCHES),
  remote: remote.slice(0, MAX_BRANCHES),
  current,
});

async function branchState(root: string, list: BranchList, branch: TaskBranch): Promise<TaskBranchState> {
  const { name, local, remote } = branch;
  const worktree = await checkoutOf(root, list, branch);
  const [counts, changes, commit] = await Promise.all([
    local && remote ? aheadBehind(root, localRef(name), originRef(name)) : UNCOUNTED,
    worktree ? statusLines(worktree) : null,
    lastCommit(root, refOf(branch)),
  ]);
  return { ...branch, worktree, ...counts, changed: changes?.length ?? null, lastCommit: commit };
}

async function pullRequestState(repo: RepositoryFacts, head: string) {
  try {
    const canAsk = repo.github && (await ghState()).authenticated;
    return { pr: canAsk ? await pullRequestFor(repo, head) : null, prError: null };
  } catch (error) {
    return { pr: null, prError: sentenceOf(error) };
  }
}

/** Fails for an unknown task and an unreadable repository. Anything else that git or GitHub cannot tell is null. */
export async function taskGitState(folder: string | null, task: TaskIdentity): Promise<TaskGitState> {
  if (!folder) return { folder: null, repo: null };
  assertTask(task);
  const repo = await repository(folder);
  if (!repo) {
    const problem = await repositoryProblem(folder);
    if (problem) throw new Error(problem);
    return { folder, repo: null };
  }

  const [{ list, owners, branch: found }, gh] = await Promise.all([findTaskBranch(repo.root, task), ghState()]);
  const facts = { folder, repo, branches: forPage(list), gh, suggestedBranch: newBranchFor(task, owners) };
  if (!found) return { ...facts, branch: null, pr: null, prError: null };
  const [branch, pullRequest] = await Promise.all([branchState(repo.root, list, found), pullRequestState(repo, found.name)]);
  return { ...facts, branch, ...pullRequest };
}
