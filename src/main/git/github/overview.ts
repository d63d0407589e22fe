// Reads a repository's pull requests with as few calls of the GitHub CLI as possible.
import { sentenceOf } from '../../../contract/channel.js';
import type { GithubOverview, OverviewPullRequest } from '../../../contract/reposync.js';
import { SIGN_IN_UNCONFIRMED, type RepositoryFacts } from '../../../contract/taskgit.js';
import { listOf, recordOf, textOf } from '../../../contract/values.js';
import { gh, ghState, repoFlag } from './gh.js';
import { isFromOrigin, prView } from './pull-request-view.js';

const PR_LIST_LIMIT = 100;
const OPEN_PR_LIST_LIMIT = 300;
const PR_LIST_FIELDS =
  'number,title,url,state,isDraft,author,isCrossRepository,headRefName,baseRefName,updatedAt,mergedAt,reviewDecision,mergeStateStatus,statusCheckRollup';
const MAX_MERGED_PRS = 30;
const MERGED_WINDOW_DAYS = 14;
const DAY_MS = 86_400_000;
const REASON_NO_GH = 'The GitHub CLI (gh) is not installed.';
const REASON_NO_AUTH = 'The GitHub CLI is not signed in. Run "gh auth login".';
const REASON_NO_ORIGIN = 'The origin remote is not a GitHub repository.';

export interface GithubState {
  github: GithubOverview;
  /** The pull requests of origin's branches, newest first. */
  pulls: OverviewPullRequest[];
}

const isOpen = ({ state }: OverviewPullRequest): boolean => state === 'OPEN' || state === 'DRAFT';

/** Older versions of the CLI write the year 1 for a time that is not set. */
function timeOf(value: unknown): number | null {
  const time = Date.parse(textOf(value));
  return time > 0 ? time : null;
}

function overviewPullRequest(row: unknown, account: string | null, lastSeen: number): OverviewPullRequest {
  const fields = recordOf(row);
  const author = textOf(recordOf(fields['author'])['login']) || null;
  const mergedAt = timeOf(fields['mergedAt']);
  return {
    ...prView(row),
    author,
    updatedAt: timeOf(fields['updatedAt']),
    mergedAt,
    mine: author !== null && author === account,
    isNew: lastSeen > 0 && mergedAt !== null && mergedAt > lastSeen,
  };
}

const unavailable = (reason: string, account: string | null): GithubState => ({
  github: { available: false, reason, account, mineOpen: [], othersOpen: [], recentlyMerged: [] },
  pulls: [],
});

/** Reads the newest pull requests, and all open ones: in a busy repository, an open one may be older than the newest hundred. */
async function pullRequestRows(repo: RepositoryFacts): Promise<unknown[]> {
  async function list(state: 'all' | 'open', limit: number): Promise<unknown[]> {
    const which = [...repoFlag(repo), '--state', state, '--limit', String(limit)];
    const rows = await gh(repo.root, ['pr', 'list', ...which, '--json', PR_LIST_FIELDS]);
    return listOf(JSON.parse(rows || '[]'));
  }
  const newest = await list('all', PR_LIST_LIMIT);
  if (newest.length < PR_LIST_LIMIT) return newest;
  const known = new Set(newest.map(row => recordOf(row)['number']));
  return [...newest, ...(await list('open', OPEN_PR_LIST_LIMIT)).filter(row => !known.has(recordOf(row)['number']))];
}

/** `lastSeen` is the time of the previous overview, or 0. */
export async function githubState(repo: RepositoryFacts, lastSeen: number, now: number): Promise<GithubState> {
  const { installed, authenticated, unconfirmed, account } = await ghState();
  if (!installed) return unavailable(REASON_NO_GH, null);
  if (!authenticated) return unavailable(unconfirmed ? SIGN_IN_UNCONFIRMED : REASON_NO_AUTH, null);
  if (!repo.github) return unavailable(REASON_NO_ORIGIN, account);

  let rows: unknown[];
  try {
    rows = await pullRequestRows(repo);
  } catch (error) {
    return unavailable(sentenceOf(error), account);
  }
  const pulls = rows.map(row => overviewPullRequest(row, account, lastSeen));
  const open = pulls.filter(isOpen).sort((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0));
  const recentlyMerged = pulls
    .filter(pr => pr.state === 'MERGED' && (pr.mergedAt ?? 0) >= now - MERGED_WINDOW_DAYS * DAY_MS)
    .sort((a, b) => (b.mergedAt ?? 0) - (a.mergedAt ?? 0))
    .slice(0, MAX_MERGED_PRS);
  const [mineOpen, othersOpen] = [open.filter(pr => pr.mine), open.filter(pr => !pr.mine)];
  return {
    github: { available: true, reason: null, account, mineOpen, othersOpen, recentlyMerged },
    pulls: pulls.filter((_, at) => isFromOrigin(rows[at], account)),
  };
}

/** The branch's open pull request, else its newest. */
export function pullRequestOf(branch: string, pulls: OverviewPullRequest[]): OverviewPullRequest | null {
  const own = pulls.filter(pr => pr.head === branch);
  return own.find(isOpen) ?? own[0] ?? null;
}
