// How a clone compares with origin, as far as the clone knows. What cannot be read is empty.
import { sentenceOf } from '../../../contract/channel.js';
import type { BranchRow, CurrentBranchState, RepoOverview, WorkingTreeCounts } from '../../../contract/reposync.js';
import type { StatusEntry } from '../../../contract/taskgit.js';
import { mapLimit } from '../../../system/map-limit.js';
import { branches } from '../branches.js';
import { UNCOUNTED, aheadBehind, localRef, refExists, type AheadBehind } from '../refs.js';
import { gitOutput, linesOf, run } from '../run.js';
import { MAX_STATUS_FILES, readStatus } from '../status.js';
import { listWorktrees } from '../worktrees.js';

/**
 * Each row costs a count against the default branch, so the list is cut by git itself, before any
 * counting.
 */
const MAX_BRANCHES = 50;
const MAX_REMOTE_ONLY = 50;
const COUNT_CONCURRENCY = 8;
/**
 * localBranches takes a line apart in this order, so a field that is added or moved here must
 * change there too.
 */
const ROW_FIELDS = ['refname:lstrip=2', 'upstream:short', 'upstream:track', 'committerdate:unix', 'objectname:short', 'subject'];

export interface Clone {
  root: string;
  /** Origin's default branch; null if the clone does not have it. */
  defaultRef: string | null;
}

/**
 * Without origin's default branch there is nothing to compare with, and git is not asked.
 */
const againstDefault = async ({ root, defaultRef }: Clone, ref: string): Promise<AheadBehind> =>
  defaultRef ? aheadBehind(root, ref, defaultRef) : UNCOUNTED;

/**
 * A conflicted entry counts as nothing else. One that is staged and then edited again, "MM",
 * counts as staged and as modified. Entries after the first 2000 are not counted.
 */
function countChanges(status: StatusEntry[]): WorkingTreeCounts {
  const counts = { staged: 0, modified: 0, untracked: 0, conflicts: 0 };
  for (const entry of status.slice(0, MAX_STATUS_FILES)) {
    if (entry.conflicted) counts.conflicts++;
    else if (entry.untracked) counts.untracked++;
    else {
      if (entry.staged) counts.staged++;
      if (entry.unstaged) counts.modified++;
    }
  }
  return counts;
}

/**
 * A failure gives zeros too, so a caller must look at treeError before it takes the tree for
 * unchanged.
 */
const workingTree = (root: string): Promise<Pick<CurrentBranchState, 'tree' | 'treeError'>> =>
  readStatus(root, 'normal').then(
    status => ({ tree: countChanges(status), treeError: null }),
    (error: unknown) => ({ tree: countChanges([]), treeError: sentenceOf(error) }),
  );

/**
 * Asks git five things at once, as none needs another's answer. `gone` is left to the caller, who
 * has the rows of localBranches.
 */
export async function currentState(clone: Clone): Promise<Omit<CurrentBranchState, 'gone'>> {
  const { root } = clone;
  // symbolic-ref fails on a detached HEAD, and `@{u}` if the branch has no upstream or its
  // remote-tracking ref was deleted. Both are ordinary states here, read from `ok`.
  const [head, tracked, counts, { ahead: aheadOfDefault, behind: behindDefault }, tree] = await Promise.all([
    run('git', root, ['symbolic-ref', '--quiet', 'HEAD']),
    run('git', root, ['rev-parse', '--abbrev-ref', '--symbolic-full-name', '@{u}']),
    aheadBehind(root, 'HEAD', '@{u}'),
    againstDefault(clone, 'HEAD'),
    workingTree(root),
  ]);
  // Cuts just the prefix, so refs/heads/feature/a becomes feature/a.
  const branch = head.ok ? head.stdout.replace(/^refs\/heads\//, '') : null;
  const upstream = tracked.ok ? tracked.stdout : null;
  return { branch, detached: !head.ok, upstream, ...counts, aheadOfDefault, behindDefault, ...tree };
}

/**
 * Compares the local copy of the default branch with origin's, whichever branch is checked out.
 */
export async function defaultBranchState(clone: Clone, name: string): Promise<RepoOverview['defaultBranch']> {
  const [exists, counts] = await Promise.all([refExists(clone.root, localRef(name)), againstDefault(clone, localRef(name))]);
  return { name, exists, ...counts };
}

/** Git writes "[ahead 1, behind 2]" or "[gone]". */
const parseTrack = (track: string) => ({
  ahead: Number(/ahead (\d+)/.exec(track)?.[1] ?? 0),
  behind: Number(/behind (\d+)/.exec(track)?.[1] ?? 0),
  gone: track.includes('gone'),
});

/** Fails with git's last error line. */
export async function localBranches(clone: Clone): Promise<Omit<BranchRow, 'pr'>[]> {
  const { root } = clone;
  // `%00` makes git write a NUL between the fields. A subject can contain any other separator, but
  // not that one.
  const format = ROW_FIELDS.map(field => `%(${field})`).join('%00');
  // The checked-out branch comes first. Otherwise it would be missing if all others are newer.
  const sorted = ['--sort=-committerdate', '--sort=-HEAD', `--count=${MAX_BRANCHES}`];
  // Git takes the last `--sort` as the first key, so HEAD decides before the date does.
  const args = ['for-each-ref', ...sorted, `--format=${format}`, 'refs/heads'];
  // Without the worktrees the rows just lack their paths. A failed listing must reject, because an
  // empty list would look like a clone without branches.
  const [listing, worktrees] = await Promise.all([gitOutput(root, args), listWorktrees(root).catch(() => [])]);
  return mapLimit(linesOf(listing), COUNT_CONCURRENCY, async line => {
    const [name = '', upstream, track = '', seconds, sha = '', subject = ''] = line.split('\0');
    // These two counts compare with origin's default branch, while those of parseTrack compare
    // with the branch's own upstream.
    const { ahead: aheadOfDefault, behind: behindDefault } = await againstDefault(clone, localRef(name));
    return {
      name,
      upstream: upstream || null,
      ...parseTrack(track),
      aheadOfDefault,
      behindDefault,
      committedAt: Number(seconds) * 1000 || null,
      sha,
      subject,
      worktree: worktrees.find(other => other.branch === name && other.path !== root)?.path ?? null,
    };
  });
}

export async function remoteOnlyBranches(root: string): Promise<RepoOverview['remoteOnly']> {
  const { local, remote } = await branches(root);
  // Compares with the names of all local branches and not with the rows of localBranches, which
  // end at 50. Otherwise an older local branch would seem to exist on origin only.
  const copies = new Set(local);
  const names = remote.filter(name => !copies.has(name));
  // `total` is counted before the cut: 60 names give 50 and a total of 60.
  return { names: names.slice(0, MAX_REMOTE_ONLY), total: names.length };
}
