import {
  SIGN_IN_UNCONFIRMED,
  type CheckBucket,
  type PullRequestCheck,
  type PullRequestChecksResult,
  type RepositoryFacts,
} from '../../../contract/taskgit.js';
import { listOf, recordOf, textOf } from '../../../contract/values.js';
import { repository } from '../repository.js';
import { NETWORK_TIMEOUT_MS, lastLines, run } from '../run.js';
import { isPositiveInteger } from '../task/naming.js';
import { gh, ghState, repoFlag } from './gh.js';
import { checkOutcome, jsonOf } from './pull-request-view.js';

const PR_CHECK_FIELDS = 'name,state,link,bucket,workflow';
const PR_CHECK_BUCKETS: CheckBucket[] = ['pass', 'fail', 'pending', 'skipping', 'cancel'];
const MAX_PR_CHECKS = 200;

function checkOf(row: unknown): PullRequestCheck {
  const { name, workflow, state, bucket, link } = recordOf(row);
  return {
    name: textOf(name),
    workflow: textOf(workflow) || null,
    state: textOf(state),
    bucket: PR_CHECK_BUCKETS.find(known => known === bucket) ?? 'pending',
    link: /^https:\/\//i.test(textOf(link)) ? textOf(link) : null,
  };
}

/** For versions of the CLI whose `pr checks` has no JSON output, such as Debian's. */
async function rowsFromRollup(repo: RepositoryFacts, number: number): Promise<unknown[]> {
  const output = await gh(repo.root, ['pr', 'view', String(number), ...repoFlag(repo), '--json', 'statusCheckRollup']);
  return listOf(recordOf(jsonOf(output))['statusCheckRollup']).map(entry => {
    const { name, context, workflowName, detailsUrl, targetUrl } = recordOf(entry);
    return { name: name ?? context, workflow: workflowName, link: detailsUrl ?? targetUrl, ...checkOutcome(entry) };
  });
}

async function checkRows(repo: RepositoryFacts, number: number): Promise<unknown[]> {
  const args = ['pr', 'checks', String(number), ...repoFlag(repo), '--json', PR_CHECK_FIELDS];
  // The exit status is of no use here: it also reports a failure if a check has failed or is still running.
  const { stdout, stderr } = await run('gh', repo.root, args, NETWORK_TIMEOUT_MS);
  const rows = jsonOf(stdout);
  if (Array.isArray(rows)) return rows;
  if (stderr.includes('unknown flag: --json')) return rowsFromRollup(repo, number);
  if (/no checks reported/i.test(stderr)) return [];
  throw new Error(lastLines(stderr, 2) || 'gh pr checks failed');
}

const unavailable = (reason: string): PullRequestChecksResult => ({ available: false, reason, checks: [] });

export async function pullRequestChecks(folder: string, number: number): Promise<PullRequestChecksResult> {
  if (!isPositiveInteger(number)) throw new Error('Unknown pull request.');
  const repo = await repository(folder);
  if (!repo?.github) return unavailable('The origin remote is not on GitHub.');
  const { installed, authenticated, unconfirmed } = await ghState();
  if (!installed) return unavailable('Install the GitHub CLI (gh) to see checks.');
  if (unconfirmed) return unavailable(SIGN_IN_UNCONFIRMED);
  if (!authenticated) return unavailable('Sign the GitHub CLI in (gh auth login) to see checks.');
  return { available: true, reason: null, checks: (await checkRows(repo, number)).slice(0, MAX_PR_CHECKS).map(checkOf) };
}
