// Looks up the pull request of a branch.
import { sentenceOf } from '../../../contract/channel.js';
import type { PullRequestLookup, PullRequestView, RepositoryFacts } from '../../../contract/taskgit.js';
import { listOf } from '../../../contract/values.js';
import { fetchFailure } from '../fetch.js';
import { localRef, originRef, refExists } from '../refs.js';
import { requireRepository } from '../repository.js';
import { run } from '../run.js';
import { gh, ghState, repoFlag } from './gh.js';
import { isFromOrigin, jsonOf, prView } from './pull-request-view.js';

const PR_FIELDS =
  'number,title,url,state,isDraft,mergeable,mergeStateStatus,reviewDecision,baseRefName,headRefName,headRefOid,statusCheckRollup,isCrossRepository,author';

/** How many pull requests are searched for a branch's own. */
const MAX_SAME_NAME = 20;

/** The newest pull request of the branch, whatever its state. Fails with the CLI's error. */
export async function pullRequestFor(repo: RepositoryFacts, head: string): Promise<PullRequestView | null> {
  const wanted = ['--head', head, '--state', 'all', '--limit', String(MAX_SAME_NAME), '--json', PR_FIELDS];
  const rows = await gh(repo.root, ['pr', 'list', ...repoFlag(repo), ...wanted]);
  const { account } = await ghState();
  const newest = listOf(jsonOf(rows)).find(row => isFromOrigin(row, account));
  return newest ? prView(newest) : null;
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

async function lookUp(repo: RepositoryFacts, head: string): Promise<Omit<PullRequestLookup, 'gh'>> {
  try {
    const canAsk = repo.github && (await ghState()).authenticated;
    const pr = canAsk ? await pullRequestFor(repo, head) : null;
    return pr ? { pr, prError: null, isOutgrown: await isOutgrown(repo, head, pr) } : NO_PULL_REQUEST;
  } catch (error) {
    return { ...NO_PULL_REQUEST, prError: sentenceOf(error) };
  }
}

export async function lookUpPullRequest(repo: RepositoryFacts, branch: string | undefined): Promise<PullRequestLookup> {
  const [gh, pullRequest] = await Promise.all([ghState(), branch ? lookUp(repo, branch) : NO_PULL_REQUEST]);
  return { gh, ...pullRequest };
}

/** Fails outside a repository. What GitHub cannot tell is null. */
export const branchPullRequest = async (folder: string, branch: string): Promise<PullRequestLookup> =>
  lookUpPullRequest(await requireRepository(folder), branch);
