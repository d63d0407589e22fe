// Opens and merges pull requests through the user's own GitHub CLI.
import {
  MERGE_METHODS,
  NEW_COMMITS,
  type MergeInput,
  type MergeMethod,
  type PullRequestInput,
  type PullRequestView,
  type RepositoryFacts,
} from '../../../contract/taskgit.js';
import { validBranchName } from '../branches.js';
import { pushBranch } from '../push.js';
import { localRef, refExists } from '../refs.js';
import { repository } from '../repository.js';
import { NETWORK_TIMEOUT_MS, run } from '../run.js';
import { isPositiveInteger } from '../task/naming.js';
import { pullRequestFor } from './branch-pull-request.js';
import { gh, repoFlag } from './gh.js';
import { jsonOf, prView } from './pull-request-view.js';

/** Older versions of gh do not have this option. */
const MATCH_HEAD = '--match-head-commit';
const COMMIT_ID = /^[0-9a-f]{40,64}$/;

async function githubRepository(folder: string): Promise<RepositoryFacts> {
  const repo = await repository(folder);
  if (!repo?.github) throw new Error('The repository has no GitHub remote named origin.');
  return repo;
}

/** Reads the result of an operation that has succeeded. If this fails, the operation must not look as if it had failed. */
const readBack = (repo: RepositoryFacts, head: string) => pullRequestFor(repo, head).catch(() => null);

export async function createPullRequest(folder: string, input: PullRequestInput): Promise<PullRequestView | null> {
  const repo = await githubRepository(folder);
  const { root } = repo;
  const [head, base, title] = [input.branch, input.base || repo.defaultBranch, input.title.trim()];
  if (!title) throw new Error('Give the pull request a title.');
  if (!(await validBranchName(root, head)) || !(await validBranchName(root, base))) throw new Error('Unknown branch.');

  if (await refExists(root, localRef(head))) await pushBranch(root, head);
  const fields = ['--head', head, '--base', base, '--title', title, '--body', input.body];
  await gh(root, ['pr', 'create', ...repoFlag(repo), ...fields, ...(input.draft ? ['--draft'] : [])]);
  return readBack(repo, head);
}

/** Deletes the branch only if it contains nothing but the merged commits. A failure is not reported. */
async function deleteOnOrigin(repo: RepositoryFacts, { head, headSha }: PullRequestView): Promise<void> {
  const { root } = repo;
  if (!(await validBranchName(root, head))) return;
  // GitHub would close the pull requests that are based on this branch.
  const into = await gh(root, ['pr', 'list', ...repoFlag(repo), '--base', head, '--json', 'number']).catch(() => '');
  if (into !== '[]') return;
  const lease = headSha ? [`--force-with-lease=${localRef(head)}:${headSha}`] : [];
  await run('git', root, ['push', ...lease, 'origin', '--delete', localRef(head)], NETWORK_TIMEOUT_MS);
}

/** Fails if newer commits were pushed to the pull request. */
async function mergeUpTo(headSha: string, { root }: RepositoryFacts, pullRequest: string[], method: MergeMethod): Promise<void> {
  const merge = ['pr', 'merge', ...pullRequest, `--${method}`];
  if ((await gh(root, ['pr', 'merge', '--help'])).includes(MATCH_HEAD)) {
    await gh(root, [...merge, MATCH_HEAD, headSha]).catch((e: Error) => {
      throw e.message.includes('Head branch was modified') ? new Error(NEW_COMMITS) : e;
    });
    return;
  }
  const now = prView(jsonOf(await gh(root, ['pr', 'view', ...pullRequest, '--json', 'headRefOid'])));
  if (now.headSha !== headSha) throw new Error(NEW_COMMITS);
  await gh(root, merge);
}

/** Keeps the local branch and its worktree. */
export async function mergePullRequest(folder: string, input: MergeInput): Promise<PullRequestView | null> {
  const repo = await githubRepository(folder);
  if (!isPositiveInteger(input.number)) throw new Error('Unknown pull request.');
  if (!COMMIT_ID.test(input.headSha)) throw new Error('Unknown commit.');
  const method = MERGE_METHODS.find(known => known === input.method) ?? MERGE_METHODS[0];
  await mergeUpTo(input.headSha, repo, [...repoFlag(repo), String(input.number)], method);

  const pr = input.branch ? await readBack(repo, input.branch) : null;
  // With a merge queue, the CLI succeeds before the merge. Deleting the branch would then close the pull request.
  if (input.deleteRemote && pr?.number === input.number && pr.state === 'MERGED') await deleteOnOrigin(repo, pr);
  return pr;
}
