// Git Sync: how each linked repository compares with origin and GitHub. All times are epoch milliseconds.
import { flag, request, text } from './channel.js';
import type { GithubRepository, PullRequestView, RepositoryFacts } from './taskgit.js';

export interface LinkedRepo {
  /** The first project whose folder lies in the repository. */
  projectKey: string;
  root: string;
  github: GithubRepository | null;
}

/** A conflicted or untracked file counts once; any other may count as staged and as modified. */
export interface WorkingTreeCounts {
  staged: number;
  modified: number;
  untracked: number;
  conflicts: number;
}

export interface CurrentBranchState {
  /** Null when HEAD is detached. */
  branch: string | null;
  detached: boolean;
  /** Such as "origin/main". */
  upstream: string | null;
  /** It had an upstream, which no longer exists. */
  gone: boolean;
  ahead: number | null;
  behind: number | null;
  /** Compared with origin's default branch; null when the clone does not have it. */
  aheadOfDefault: number | null;
  behindDefault: number | null;
  tree: WorkingTreeCounts;
  /** Why git could not read the working tree, whose counts are then 0 and say nothing. */
  treeError: string | null;
}

export interface OverviewPullRequest extends PullRequestView {
  author: string | null;
  updatedAt: number | null;
  mergedAt: number | null;
  /** Its author is the account that the GitHub CLI is signed in to. */
  mine: boolean;
  /** It was merged since the previous overview of the repository. */
  isNew: boolean;
}

export interface BranchRow {
  name: string;
  upstream: string | null;
  ahead: number;
  behind: number;
  /** Its upstream no longer exists. */
  gone: boolean;
  aheadOfDefault: number | null;
  behindDefault: number | null;
  committedAt: number | null;
  sha: string;
  subject: string;
  /** Another worktree of the repository in which the branch is checked out. */
  worktree: string | null;
  pr: OverviewPullRequest | null;
}

export interface GithubOverview {
  available: boolean;
  /** Why it is not available. */
  reason: string | null;
  account: string | null;
  mineOpen: OverviewPullRequest[];
  othersOpen: OverviewPullRequest[];
  recentlyMerged: OverviewPullRequest[];
}

export const SUGGEST = {
  UNCOMMITTED: 'uncommitted',
  CONFLICTS: 'conflicts',
  PULL: 'pull',
  PUSH: 'push',
  PUSH_OPEN_PR: 'push-open-pr',
  OPEN_PR: 'open-pr',
  UPDATE_MAIN: 'update-main',
  MERGE_MAIN: 'merge-main',
  DELETE_BRANCH: 'delete-branch',
} as const;
export type SuggestionCode = (typeof SUGGEST)[keyof typeof SUGGEST];

export interface SyncSuggestion {
  code: SuggestionCode;
  /** Null on a detached HEAD. */
  branch: string | null;
  /** The newest of the merged pull requests for which the default branch should be updated. */
  pr?: number;
  text: string;
}

export interface RepoOverview {
  repo: Omit<RepositoryFacts, 'mainRoot'>;
  /** Null when the fetch failed. */
  fetchedAt: number | null;
  fetchError: string | null;
  builtAt: number;
  current: CurrentBranchState;
  /** The local default branch compared with origin's. */
  defaultBranch: { name: string; exists: boolean; ahead: number | null; behind: number | null };
  /** The local branches with the newest commits. */
  branches: BranchRow[];
  /** Why git could not list them. */
  branchesError: string | null;
  /** Origin's branches without a local copy. */
  remoteOnly: { names: string[]; total: number };
  github: GithubOverview;
  /** Most urgent first. */
  suggestions: SyncSuggestion[];
}

export const repoSync = {
  repos: request('reposync:repos').as<() => LinkedRepo[]>(),
  /** The first call for a repository fetches. Later ones return the same overview unless `fetch` is set. */
  overview: request('reposync:overview', text, flag).as<(projectKey: string, fetch?: boolean) => RepoOverview>(),
};
