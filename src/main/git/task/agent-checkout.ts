// Decides in which folder an agent works on a task.
import type { TaskIdentity } from '../../../contract/task.js';
import type { AgentCheckout, RepositoryFacts } from '../../../contract/taskgit.js';
import { createKeyedQueue } from '../../../contract/keyed-queue.js';
import { currentBranch, validBranchName } from '../branches.js';
import { fetchOrigin } from '../fetch.js';
import { isOutgrown, pullRequestFor } from '../github/branch-pull-request.js';
import { originRef } from '../refs.js';
import { requireRepository } from '../repository.js';
import { NETWORK_TIMEOUT_MS, run } from '../run.js';
import { hasTrackedChanges } from '../status.js';
import { unreadSettings } from '../unread-settings.js';
import { checkoutOf, findTaskBranch } from './branch.js';
import { createBranch } from './create-branch.js';
import { assertTask, branchKey } from './naming.js';
import { createTaskWorktree } from './worktree.js';

/** Otherwise a second start could use a worktree whose files are still being written. */
const oneStartAtATime = createKeyedQueue();

/**
 * Whether the task's branch is finished. It is not if the task was opened again and has new commits there. If GitHub cannot be
 * asked, the agent also goes to the branch.
 */
async function branchMerged(repo: RepositoryFacts, branch: string): Promise<boolean> {
  const pr = await pullRequestFor(repo, branch).catch(() => null);
  return pr?.state === 'MERGED' && !(await isOutgrown(repo, branch, pr));
}

/**
 * Updates a checkout to what was pushed from elsewhere. Nothing happens if files have changed there, if the branches have
 * diverged, or if the merge would replace an untracked file.
 */
async function fastForward(checkout: string, branch: string): Promise<void> {
  if (await hasTrackedChanges(checkout).catch(() => true)) return;
  // By default, a merge would replace an ignored file, such as a local .env, by one from the new commits.
  await run('git', checkout, ['merge', '--ff-only', '--no-overwrite-ignore', originRef(branch)], NETWORK_TIMEOUT_MS);
}

async function agentCheckout(repo: RepositoryFacts, task: TaskIdentity, isUnread: boolean): Promise<AgentCheckout> {
  const { root } = repo;
  const fetched = await fetchOrigin(root, branchKey(task)); // offline, what the clone has is used
  const { list, branch } = await findTaskBranch(root, task);
  if (!branch) {
    const { branch: made, path } = await createBranch(root, task, {}, fetched);
    return { path: path!, branch: made };
  }
  const { name } = branch;
  if (await branchMerged(repo, name)) return { path: root, branch: await currentBranch(root), merged: true };
  // An agent that is open in the checkout applies new settings at once, and one in a restored tab at its next start.
  const unread = isUnread && branch.remote && (await unreadSettings(repo, originRef(name)));
  if (unread) return { path: root, branch: name, unread };

  // Meanwhile the user may have switched branches, since asking GitHub takes a while.
  const checkout = await checkoutOf(root, { ...list, current: await currentBranch(root) }, branch);
  if (checkout) {
    if (branch.remote) await fastForward(checkout, name);
    return { path: checkout, branch: name };
  }
  if (!(await validBranchName(root, name))) throw new Error('That is not a valid branch name.');
  const { path } = await createTaskWorktree(root, { ...task, branchName: name }, originRef(name));
  return { path, branch: name };
}

/**
 * Returns the checkout of the task's branch, which is created if it is missing. If the pull request is merged, returns the
 * project's own folder. With `isUnread`, nothing is checked out that the user has to read first.
 */
export async function ensureTaskWorktree(folder: string, task: TaskIdentity, isUnread = false): Promise<AgentCheckout> {
  assertTask(task);
  const repo = await requireRepository(folder);
  return oneStartAtATime(`${repo.mainRoot}\0${task.taskUniqId}`, () => agentCheckout(repo, task, isUnread));
}
