// Git Sync's suggestions, which depend only on the overview.
import { counted } from '../../../contract/counted.js';
import { SUGGEST, type RepoOverview, type SuggestionCode, type SyncSuggestion } from '../../../contract/reposync.js';

/**
 * Suggestions are worked out from the finished facts, so the type leaves them out, and
 * buildSuggestions cannot read its own result.
 */
export type OverviewFacts = Omit<RepoOverview, 'suggestions'>;

const commits = (count: number) => counted(count, 'commit');
/**
 * The checked-out branch and the others share the texts for push and pull, so they read alike
 * wherever they come from.
 */
const pushText = (branch: string, ahead: number, upstream: string) => `Push ${branch}: ${commits(ahead)} not on ${upstream}.`;
const pullText = (branch: string, behind: number, upstream: string) =>
  `Pull ${branch}: ${commits(behind)} on ${upstream} not in your clone yet.`;

/**
 * The order of the calls to `suggest` is the order in the list, so what blocks other steps has to
 * come first.
 */
function currentSuggestions({ current, repo, branches, github }: OverviewFacts): SyncSuggestion[] {
  const { branch, upstream, gone, ahead, behind, aheadOfDefault, behindDefault, tree } = current;
  const main = repo.defaultBranch;
  const suggestions: SyncSuggestion[] = [];
  const suggest = (code: SuggestionCode, text: string) => suggestions.push({ code, branch, text });

  if (tree.conflicts) suggest(SUGGEST.CONFLICTS, `Resolve ${counted(tree.conflicts, 'conflicted file')} before anything else.`);
  // Conflicted files are not in this sum, so with 1 conflict and 1 other edited file both
  // suggestions appear, each with 1.
  const changed = tree.staged + tree.modified + tree.untracked;
  if (changed)
    suggest(
      SUGGEST.UNCOMMITTED,
      `Commit or stash ${counted(changed, 'uncommitted change')} before pulling or switching branches.`,
    );
  // On a detached HEAD there is no branch to name, push or merge into.
  if (branch === null) return suggestions;

  // A count is null if it could not be made, and null is passed over just as 0 is. The pull stands
  // before the push because origin refuses a push while the branch lacks its commits.
  if (upstream && behind) suggest(SUGGEST.PULL, pullText(branch, behind, upstream));
  if (upstream && ahead) suggest(SUGGEST.PUSH, pushText(branch, ahead, upstream));
  if (branch === main) return suggestions;

  // With 2 commits ahead of main and everything pushed, opening a pull request is suggested. With
  // one commit unpushed, `ahead` is 1 and the push above is enough for now. If GitHub is not
  // available, a missing request proves nothing.
  if (aheadOfDefault) {
    const hasPullRequest = branches.some(row => row.name === branch && row.pr);
    // If the upstream no longer exists, the branch was most likely merged.
    if (!upstream && !gone)
      suggest(
        SUGGEST.PUSH_OPEN_PR,
        `Push ${branch} and open a pull request: ${commits(aheadOfDefault)} ahead of ${main}, no upstream yet.`,
      );
    else if (upstream && ahead === 0 && !hasPullRequest && github.available)
      suggest(SUGGEST.OPEN_PR, `Open a pull request for ${branch}: ${commits(aheadOfDefault)} ahead of ${main}, none open.`);
  }
  if (behindDefault)
    suggest(SUGGEST.MERGE_MAIN, `Merge or rebase ${main} into ${branch}: it is ${commits(behindDefault)} behind origin/${main}.`);
  return suggestions;
}

/**
 * Gives one suggestion at most. For a checked-out default branch, currentSuggestions has already
 * compared it with its upstream.
 */
function defaultSuggestions({ current, defaultBranch: { name, exists, behind }, github }: OverviewFacts): SyncSuggestion[] {
  if (current.branch === name) return [];
  const update = { code: SUGGEST.UPDATE_MAIN, branch: name };
  // The exact count goes before the news from GitHub, which matters if the local copy is missing
  // or nothing was counted as behind.
  if (exists && behind) return [{ ...update, text: `Update ${name}: local copy is ${commits(behind)} behind origin/${name}.` }];
  const news = github.recentlyMerged.filter(pr => pr.isNew && !pr.mine && pr.base === name);
  // Takes the first as the latest, so recentlyMerged has to be in the order newest first.
  const latest = news[0]?.number;
  if (latest === undefined) return [];
  const merged = `${counted(news.length, 'pull request')} by others merged since you last looked (latest #${latest})`;
  return [{ ...update, pr: latest, text: `Update ${name}: ${merged}.` }];
}

/**
 * Gives each branch one suggestion at most, and deletion is tried before push and pull.
 */
function branchSuggestions({ branches, current, repo }: OverviewFacts): SyncSuggestion[] {
  const main = repo.defaultBranch;
  return branches.flatMap(({ name, upstream, ahead, behind, gone, worktree, pr }): SyncSuggestion[] => {
    if (name === current.branch || name === main) return [];
    const merged = pr?.state === 'MERGED';
    // Git does not delete a branch that a worktree has checked out. Such a branch goes on to the
    // checks below.
    if ((merged || gone) && !worktree) {
      const why = merged ? `pull request #${pr.number} is merged` : 'its upstream branch is gone';
      return [{ code: SUGGEST.DELETE_BRANCH, branch: name, text: `Delete local branch ${name}: ${why}.` }];
    }
    // A branch that is only behind gets no suggestion, since no work on it waits for a push. One
    // without an upstream gets none either.
    if (!upstream || gone || !ahead) return [];
    // Origin refuses a push until its own commits are merged.
    if (behind) return [{ code: SUGGEST.PULL, branch: name, text: pullText(name, behind, upstream) }];
    return [{ code: SUGGEST.PUSH, branch: name, text: pushText(name, ahead, upstream) }];
  });
}

/** Most urgent first: the checked-out branch, the default branch, then the others. */
export const buildSuggestions = (overview: OverviewFacts): SyncSuggestion[] => [
  ...currentSuggestions(overview),
  ...defaultSuggestions(overview),
  ...branchSuggestions(overview),
];
