import { sentenceOf } from '../../../contract/channel.js';
import type { TaskIdentity } from '../../../contract/task.js';
import type {
  BranchGithubState,
  BranchList,
  PullRequestView,
  RepositoryFacts,
  TaskBranchState,
  TaskGitState,
  TaskLocalState,
} from '../../../contract/taskgit.js';
import { fetchFailure } from '../fetch.js';
import { ghState } from '../gh-state.js';
import { pullRequestFor } from '../pull-request-view.js';
import { UNCOUNTED, aheadBehind, lastCommit, localRef, originRef, refExists } from '../refs.js';
import { repository, repositoryProblem, requireRepository } from '../repository.js';
import { run } from '../run.js';
import { countChanges } from '../status.js';
import { findTaskBranch, refOf, shownCheckoutOf } from './branch.js';
import { assertTask, newBranchFor, type TaskBranch } from './naming.js';

/** How many names are in each of the page's lists of branches. */
const MAX_BRANCHES = 300;

const forPage = ({ local, remote, current }: BranchList): BranchList => ({
  local: local.slice(0, MAX_BRANCHES),
  remote: remote.slice(0, MAX_BRANCHES),
  current,
});

async function branchState(root: string, list: BranchList, branch: TaskBranch): Promise<TaskBranchState> {
  const { name, local, remote } = branch;
  const { folder: worktree, isUnfinished } = await shownCheckoutOf(root, list, branch);
  const [counts, changes, commit] = await Promise.all([
    local && remote ? aheadBehind(root, localRef(name), originRef(name)) : UNCOUNTED,
    worktree ? countChanges(worktree) : null,
    lastCommit(root, refOf(branch)),
  ]);
  return { ...branch, worktree, ...(isUnfinished && { isUnfinished }), ...counts, changed: changes, lastCommit: commit };
}

const NO_PULL_REQUEST = { pr: null, prError: null, isOutgrown: false };

/** Whether the branch has commits that are missing in its merged pull request, as when the task was opened again. */
export async function isOutgrown(repo: RepositoryFacts, branch: string, pr: PullRequestView): Promise<boolean> {
  const { state, headSha, base } = pr;
  if (state !== 'MERGED' || !headSha) return false;
  const { root } = repo;
  const tip = (await refExists(root, localRef(branch))) ? localRef(branch) : originRef(branch);
  // If the branch was rebased elsewhere before the merge, the same changes are in other commits there, which count as the same. But
  // a branch that is all in the base may have been created after the merge, and has those changes from there.
  const isInBase = (await run('git', root, ['merge-base', '--is-ancestor', tip, originRef(base)])).ok;
  const byChanges = isInBase ? [] : ['--cherry-pick', '--no-merges'];
  const missing = () => run('git', root, ['rev-list', '--count', '--left-only', ...byChanges, `${tip}...${headSha}`, '--']);
  // GitHub's "Update branch" creates a commit that the clone may not have.
  if (!(await missing()).ok) await fetchFailure(repo, headSha);
  return (await missing()).stdout !== '0';
}

async function pullRequestState(repo: RepositoryFacts, head: string): Promise<Omit<BranchGithubState, 'gh'>> {
  try {
    const canAsk = repo.github && (await ghState()).authenticated;
    const pr = canAsk ? await pullRequestFor(repo, head) : null;
    return pr ? { pr, prError: null, isOutgrown: await isOutgrown(repo, head, pr) } : NO_PULL_REQUEST;
  } catch (error) {
    return { ...NO_PULL_REQUEST, prError: sentenceOf(error) };
  }
}

async function githubStateIn(repo: RepositoryFacts, branch: string | undefined): Promise<BranchGithubState> {
  const [gh, pullRequest] = await Promise.all([ghState(), branch ? pullRequestState(repo, branch) : NO_PULL_REQUEST]);
  return { gh, ...pullRequest };
}

/** Fails outside a repository. What GitHub cannot tell is null. */
export const branchGithubState = async (folder: string, branch: string): Promise<BranchGithubState> =>
  githubStateIn(await requireRepository(folder), branch);

/** Fails for an unknown task, for an unreadable repository, and if git cannot list its branches or worktrees. */
export async function taskLocalState(folder: string | null, task: TaskIdentity): Promise<TaskLocalState> {
  if (!folder) return { folder: null, repo: null };
  assertTask(task);
  const repo = await repository(folder);
  if (!repo) {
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
  return state.repo ? { ...state, ...(await githubStateIn(state.repo, state.branch?.name)) } : state;
}
