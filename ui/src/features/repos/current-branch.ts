// The state of the checked-out branch in one word, and in a few sentences.
import { counted } from '#contract/counted.js';
import type { CurrentBranchState, RepoOverview, WorkingTreeCounts } from '#contract/reposync.js';

/**
 * Only the parts that are read here, so a caller can pass a small object instead of a whole
 * RepoOverview.
 */
type Standing = Pick<RepoOverview, 'current' | 'defaultBranch' | 'fetchError'>;

/** The end of each statement that a branch is up to date, if origin could not be asked. */
export const AT_LAST_FETCH = ' at the last fetch';

export const commits = (count: number): string => counted(count, 'commit');

/**
 * Conflicts count as changes too: 1 staged and 1 conflicted give 2.
 */
export const changeCount = ({ staged, modified, untracked, conflicts }: WorkingTreeCounts): number =>
  staged + modified + untracked + conflicts;

/**
 * The first match wins, from most to least urgent. A branch 1 ahead and 2 behind is "Needs
 * attention", not "Unpushed work". Counts that are null are falsy and match nothing.
 */
export function currentBranchStatus({ current, defaultBranch, fetchError }: Standing) {
  const { ahead, behind, behindDefault, upstream, gone, detached, tree, treeError } = current;
  // Has to precede the next check, where changeCount includes conflicts and would lower them to a
  // warning.
  if (tree.conflicts) return { tone: 'danger', label: 'Conflicts' } as const;
  if (behind || behindDefault || defaultBranch.behind || changeCount(tree) || treeError || gone)
    return { tone: 'warning', label: 'Needs attention' } as const;
  // A detached HEAD has no upstream to miss, so that alone does not make it unpushed work.
  if (ahead || (!detached && !upstream)) return { tone: 'info', label: 'Unpushed work' } as const;
  // Comes this late because a failed fetch only puts "All synced" in doubt; the findings above
  // stand without it.
  if (fetchError) return { tone: 'warning', label: 'Not fetched' } as const;
  return { tone: 'ok', label: 'All synced' } as const;
}

/**
 * gone is tested before upstream, as a branch whose upstream is gone can have a null upstream and
 * would read as never pushed.
 */
function againstUpstream({ detached, upstream, gone, ahead, behind }: CurrentBranchState, ending: string): string {
  if (detached) return 'Detached HEAD, not on a branch.';
  if (gone) return 'Its upstream branch is gone.';
  if (!upstream) return 'Not pushed yet, no upstream branch.';
  if (ahead === null || behind === null) return `Tracking ${upstream}.`;
  const due = [ahead > 0 && `${commits(ahead)} to push`, behind > 0 && `${commits(behind)} to pull`].filter(Boolean);
  return due.length > 0 ? `${due.join(' and ')} on ${upstream}.` : `Up to date with ${upstream}${ending}.`;
}

function againstDefault(
  { branch, aheadOfDefault: ahead, behindDefault: behind }: CurrentBranchState,
  main: string,
  ending: string,
): string {
  // An empty string makes currentBranchSummary drop the sentence: the default branch is not
  // compared with itself, nor are unknown counts reported.
  if (branch === main || ahead === null || behind === null) return '';
  if (ahead && behind) return `${commits(ahead)} ahead and ${behind} behind ${main}.`;
  if (ahead) return `${commits(ahead)} ahead of ${main}.`;
  return behind ? `${commits(behind)} behind ${main}.` : `Level with ${main}${ending}.`;
}

export function currentBranchSummary({ current, defaultBranch, fetchError }: Standing): string {
  const ending = fetchError ? AT_LAST_FETCH : '';
  const changes = changeCount(current.tree);
  // False without changes, and removed by the filter below along with empty sentences.
  const uncommitted = changes > 0 && `${counted(changes, 'uncommitted change')}.`;
  return [againstUpstream(current, ending), againstDefault(current, defaultBranch.name, ending), uncommitted]
    .filter(Boolean)
    .join(' ');
}
