/*
 * Checks the wording and the commands that Git Sync shows, without a repository: results are
 * compared as text and git is not run. stepsFor builds a small overview around a list of
 * suggestions and passes it to groupNextSteps. The last test feeds the same base branch to the
 * status and summary functions. Each case states only how it differs from a branch that is level
 * with everything.
 */
import { expect, test } from 'vitest';
import type { BranchRow, CurrentBranchState, SuggestionCode } from '#contract/reposync.js';
import { currentBranchStatus, currentBranchSummary } from './current-branch.js';
import { groupNextSteps } from './next-steps.js';

const tree = { staged: 0, modified: 0, untracked: 0, conflicts: 0 };
const level = { ahead: 0, behind: 0, aheadOfDefault: 0, behindDefault: 0 };
/**
 * The neutral starting point: with no change and no fetch error it counts as "All synced".
 */
const current: CurrentBranchState = {
  branch: 'cart',
  detached: false,
  upstream: 'origin/cart',
  gone: false,
  ...level,
  tree,
  treeError: null,
};
const defaultBranch = { name: 'main', exists: true, ahead: 0, behind: 0 };

/**
 * Takes main and worktree out of the options and applies the rest to the current branch. An
 * upstream in the advice belongs to that branch's row, while one in the options belongs to the
 * current branch.
 */
function stepsFor(
  advice: [code: SuggestionCode, branch: string, upstream?: string][],
  { main = 'main', worktree = null, ...change }: { main?: string; worktree?: string | null } & Partial<CurrentBranchState> = {},
) {
  // Shared by all rows, so a given worktree applies to each branch in the advice.
  const rest = { ...level, ahead: 2, gone: false, committedAt: null, sha: '', subject: '', worktree, pr: null };
  return groupNextSteps({
    current: { ...current, ...change },
    defaultBranch: { ...defaultBranch, name: main },
    suggestions: advice.map(([code, branch]) => ({ code, branch, text: '' })),
    branches: advice.map(([, name, upstream]): BranchRow => ({ name, upstream: upstream ?? `origin/${name}`, ...rest })),
  });
}

// The advice is out of order on purpose of the check: groups have to come out by urgency, while
// items in a group keep the order they came in.
test('steps are grouped by kind, the most urgent first, each with its command', () => {
  const groups = stepsFor([
    ['push', 'cart'],
    ['update-main', 'main'],
    ['delete-branch', 'old'],
    ['push', 'team/fix'],
    ['delete-branch', 'older'],
    ['push', 'renamed', 'origin/main'],
    ['push-open-pr', 'one'],
  ]);
  // cart is checked out, so a bare "git push" will do, while team/fix needs its remote and name.
  // renamed tracks origin/main, a different name, and gets no command. Only the clean-up has a
  // command for the whole group.
  expect(groups.map(({ title, items, groupCommand }) => [title, items.map(item => item.command), groupCommand])).toEqual([
    ['Update local main', ['git fetch origin main:main'], null],
    ['Push and open pull request', ['git push -u origin one'], null],
    ['Push 3 branches', ['git push', 'git push origin team/fix', null], null],
    ['Clean up 2 branches', ['git branch -d old', 'git branch -d older'], 'git branch -d old older'],
  ]);
});

// Covers the choices that depend on the situation. A branch other than the current one is pulled
// in its worktree. cart following origin/main gets both names in the push, but following
// origin/basket it does not, and neither does main following origin/main.
test.each<[SuggestionCode, string, Parameters<typeof stepsFor>[1], string]>([
  ['pull', 'cart', {}, 'git pull --ff-only'],
  // With commits on both sides, there has to be a merge before the push can succeed.
  ['pull', 'cart', { ahead: 1 }, 'git pull --no-rebase'],
  ['pull', 'fix', { worktree: '/shop-fix' }, 'git -C /shop-fix pull --no-rebase'],
  ['update-main', 'main', { worktree: '/shop-main' }, 'git -C /shop-main pull --no-rebase'],
  ['push', 'cart', { upstream: 'origin/main' }, 'git push -u origin cart:cart'],
  ['push', 'cart', { upstream: 'origin/basket' }, 'git push'],
  ['push', 'main', { branch: 'main', upstream: 'origin/main' }, 'git push'],
])('git accepts the command to %s %s with %j: %s', (code, branch, situation, command) => {
  expect(stepsFor([[code, branch]], situation)[0]!.items[0]!.command).toBe(command);
});

// The first three codes put the default branch's name in their command, the other three the
// suggestion's own branch. Each set gets the bad name only where it is used, which makes 6 nulls.
// For push, the row's upstream matches the name, so the null comes from the name check and not
// from a mismatch.
test.each(['a;b', '$(id)', 'x|y', '+main', '-f'])('no command is offered that contains the name %s', name => {
  const ofDefault = (['merge-main', 'update-main', 'open-pr'] as const).map(code => stepsFor([[code, 'cart']], { main: name }));
  const ofBranch = (['push-open-pr', 'push', 'delete-branch'] as const).map(code => stepsFor([[code, name]]));
  expect([...ofDefault, ...ofBranch].map(([group]) => group!.items[0]!.command)).toEqual(Array(6).fill(null));
  // One bad name is enough to withhold the joint command, even though old would pass by itself.
  const [cleanUp] = stepsFor([
    ['delete-branch', 'old'],
    ['delete-branch', name],
  ]);
  expect(cleanUp!.groupCommand).toBeNull();
});

// The optional last value is the fetch error. The first two cases differ in nothing else, which
// shows that it changes the label and adds "at the last fetch". A tree error changes only the
// label. In the detached case the null count drops the sentence about main, and 1 conflict plus 1
// staged gives 2 changes.
test.each<[Partial<CurrentBranchState>, string, string, string?]>([
  [{}, 'Not fetched', 'Up to date with origin/cart at the last fetch. Level with main at the last fetch.', 'offline'],
  [{}, 'All synced', 'Up to date with origin/cart. Level with main.'],
  [{ treeError: 'fatal: bad index' }, 'Needs attention', 'Up to date with origin/cart. Level with main.'],
  [{ upstream: null, gone: true }, 'Needs attention', 'Its upstream branch is gone. Level with main.'],
  [{ upstream: null, aheadOfDefault: 1 }, 'Unpushed work', 'Not pushed yet, no upstream branch. 1 commit ahead of main.'],
  [
    { ahead: 1, behind: 2, aheadOfDefault: 3, behindDefault: 1 },
    'Needs attention',
    '1 commit to push and 2 commits to pull on origin/cart. 3 commits ahead and 1 behind main.',
  ],
  [
    { branch: null, detached: true, upstream: null, aheadOfDefault: null, tree: { ...tree, conflicts: 1, staged: 1 } },
    'Conflicts',
    'Detached HEAD, not on a branch. 2 uncommitted changes.',
  ],
])('the current branch with %j is %s', (change, label, summary, fetchError) => {
  const overview = { current: { ...current, ...change }, defaultBranch, fetchError: fetchError ?? null };
  expect([currentBranchStatus(overview).label, currentBranchSummary(overview)]).toEqual([label, summary]);
});
