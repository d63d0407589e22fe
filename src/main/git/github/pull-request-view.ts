// Reads the GitHub CLI's output about pull requests and their checks.
import type { CheckBucket, CheckCounts, PullRequestView } from '../../../contract/taskgit.js';
import { listOf, numberOf, recordOf, textOf } from '../../../contract/values.js';

const BUCKETS_BY_OUTCOME = new Map<string, CheckBucket>([
  ['SUCCESS', 'pass'],
  ['NEUTRAL', 'skipping'],
  ['SKIPPED', 'skipping'],
  ['CANCELLED', 'cancel'],
  ['FAILURE', 'fail'],
  ['ERROR', 'fail'],
  ['TIMED_OUT', 'fail'],
  ['ACTION_REQUIRED', 'fail'],
  ['STARTUP_FAILURE', 'fail'],
]);
const COUNTED_AS: Record<CheckBucket, keyof CheckCounts> = {
  pass: 'passed',
  skipping: 'passed',
  fail: 'failed',
  cancel: 'failed',
  pending: 'pending',
};

/** Reads one entry of `statusCheckRollup`: a check run has a conclusion and a status, a commit status has a state. */
export function checkOutcome(entry: unknown): { state: string; bucket: CheckBucket } {
  const { conclusion, state, status } = recordOf(entry);
  const outcome = (textOf(conclusion) || textOf(state) || textOf(status)).toUpperCase();
  return { state: outcome, bucket: BUCKETS_BY_OUTCOME.get(outcome) ?? 'pending' };
}

/** Null if the output is not JSON. */
export function jsonOf(output: string): unknown {
  try {
    return JSON.parse(output);
  } catch {
    return null;
  }
}

export function prView(value: unknown): PullRequestView {
  const pr = recordOf(value);
  const checks = { passed: 0, failed: 0, pending: 0 };
  for (const entry of listOf(pr['statusCheckRollup'])) checks[COUNTED_AS[checkOutcome(entry).bucket]]++;
  const [url, state] = [textOf(pr['url']), textOf(pr['state'])];
  return {
    number: numberOf(pr['number']) ?? 0,
    title: textOf(pr['title']),
    url: url.startsWith('https://') ? url : null,
    state: pr['isDraft'] === true && state === 'OPEN' ? 'DRAFT' : state,
    mergeable: textOf(pr['mergeable']),
    mergeState: textOf(pr['mergeStateStatus']),
    reviewDecision: textOf(pr['reviewDecision']) || null,
    base: textOf(pr['baseRefName']),
    head: textOf(pr['headRefName']),
    headSha: textOf(pr['headRefOid']) || null,
    checks,
  };
}

/** Anybody can give a branch of a fork the name of one of ours, so only the user's own fork counts like origin. */
export function isFromOrigin(value: unknown, account: string | null): boolean {
  const { isCrossRepository, author } = recordOf(value);
  return isCrossRepository !== true || (account !== null && recordOf(author)['login'] === account);
}
