import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { newFolder } from '../../../../dev/test-folder.js';
import { addBrokenBranch, githubRepository, localRepository } from '../../../../dev/test-repository.js';
import type { RepoOverview } from '../../../contract/reposync.js';
import { openSettings } from '../../settings.js';
import { gitInfo } from '../info.js';
import { repoSyncHandlers } from './handlers.js';

/** The result of gh's sign-in check is kept for a minute. */
beforeEach(() => void vi.setSystemTime(Date.now() + 61_000));

/**
 * Starts with an empty settings file, so no repository has been seen yet. A key that is not in
 * `links` resolves to null without a reason, which leads to the handler's own message.
 */
function gitSync(links: Record<string, string>, now = Date.now) {
  const folders = { projectFolders: () => links, resolveProjectFolder: async (key: string) => ({ folder: links[key] ?? null }) };
  const handlers = repoSyncHandlers({ settings: openSettings(join(newFolder(), 'settings.json')), folders, now });
  return {
    repos: async () => handlers['reposync:repos'](),
    overview: async (fetch = true, key = 'shop') => handlers['reposync:overview'](key, fetch),
  };
}

/**
 * Reduces an overview to its texts, in their order, so that the comparisons also check which
 * suggestion comes first.
 */
const advice = ({ suggestions }: RepoOverview) => suggestions.map(({ text }) => text);

// The steps build on each other: every overview sees the commits, pushes and merges of the steps
// before it.
test('the suggestions follow a branch from its first commit to its deletion', async () => {
  const { repo, origin, clone } = await githubRepository();
  const { overview } = gitSync({ shop: repo.folder });
  // Nothing is kept yet, so this builds an overview even without `fetch`.
  const first = await overview(false);
  expect(advice(first)).toEqual([]);

  repo.git('switch', '--quiet', '-c', 'cart');
  repo.commit('Cart', { cart: '1' });
  repo.write({ notes: 'n' });
  // `toBe` asks for the same object. The new branch and the new file do not show until an overview
  // is asked for with `fetch`.
  expect(await overview(false)).toBe(first);
  expect(advice(await overview())).toEqual([
    'Commit or stash 1 uncommitted change before pulling or switching branches.',
    'Push cart and open a pull request: 1 commit ahead of main, no upstream yet.',
  ]);

  // Now nothing is uncommitted and cart has an upstream with all its commits, so opening the pull
  // request is all that is left.
  repo.commit('Notes');
  repo.git('push', '--quiet', '-u', 'origin', 'cart');
  expect(advice(await overview())).toEqual(['Open a pull request for cart: 2 commits ahead of main, none open.']);

  const mine = await origin.open({ title: 'Cart', head: 'cart', author: 'ann-lee' });
  // The colleague's clone pushes a branch that the user's clone has never had, which makes `fix` a
  // remote-only branch below.
  const colleague = clone();
  colleague.commit('Fix', { fix: '1' });
  colleague.git('push', '--quiet', 'origin', 'HEAD:fix');
  // The last overview stored its time. The merge must be later than that to count as new.
  vi.setSystemTime(Date.now() + 1000);
  await origin.merge(await origin.open({ title: 'Fix', head: 'fix', author: 'bob' }), 'SQUASH');
  // One commit that origin/cart lacks. Cart has its pull request by now, so a push is suggested
  // and not another request.
  repo.commit('More');
  const behind = await overview();
  expect(advice(behind)).toEqual([
    'Push cart: 1 commit not on origin/cart.',
    'Merge or rebase main into cart: it is 1 commit behind origin/main.',
    'Update main: local copy is 1 commit behind origin/main.',
  ]);
  // Number 2 is by someone else and was merged since the last overview, so it is new and not the
  // user's own.
  expect(behind).toMatchObject({
    remoteOnly: { names: ['fix'], total: 1 },
    github: { mineOpen: [{ number: 1 }], othersOpen: [], recentlyMerged: [{ number: 2, isNew: true, mine: false }] },
  });

  await origin.merge(mine, 'SQUASH');
  // On main, cart is one of the other branches and can be suggested for deletion.
  repo.git('switch', '--quiet', 'main');
  const merged = await overview();
  // The two squash merges are one commit each, hence 2. Cart still has an unpushed commit, but a
  // merged pull request comes before that.
  expect(advice(merged)).toEqual([
    'Pull main: 2 commits on origin/main not in your clone yet.',
    'Delete local branch cart: pull request #1 is merged.',
  ]);
  // Being new lasts for one overview: number 2 was new in the one before.
  expect(merged.github.recentlyMerged.some(pr => pr.isNew)).toBe(false);

  // Git refuses to delete a branch that a worktree has checked out. So the deletion is no longer
  // suggested, and the unpushed commit shows instead.
  repo.git('worktree', 'add', '--quiet', `${repo.folder}-cart`, 'cart');
  expect(advice(await overview()).at(-1)).toBe('Push cart: 1 commit not on origin/cart.');
  colleague.git('switch', '--quiet', 'cart');
  // Cart is now one commit ahead and one behind. The pull replaces the push, which origin would
  // refuse.
  colleague.commit('Help');
  colleague.git('push', '--quiet');
  expect(advice(await overview()).at(-1)).toBe('Pull cart: 1 commit on origin/cart not in your clone yet.');
});

// All three states are in one repository, so this also checks that they do not get in each other's
// way.
test('a clone without origin, one with a detached HEAD and one with a conflict have an overview', async () => {
  const repo = localRepository({ a: 'start', b: 'start' });
  repo.git('switch', '--quiet', '-c', 'other');
  repo.commit('Other', { a: 'other' });
  repo.git('switch', '--quiet', '--detach', 'main');
  repo.commit('Detached', { a: 'detached' });
  // Both sides changed `a`, so the merge stops with a conflict, and git's exit status makes the
  // call throw.
  expect(() => repo.git('merge', 'other')).toThrow();
  repo.write({ b: 'edited' });
  const overview = await gitSync({ shop: repo.folder }).overview();
  // The file `a` counts as a conflict and not as modified, which leaves 1 for `b`. The suggestions
  // end after these two, since without a branch there is nothing to push or pull.
  expect(overview).toMatchObject({
    fetchedAt: null,
    fetchError: "fatal: 'origin' does not appear to be a git repository",
    current: { branch: null, detached: true, aheadOfDefault: null, tree: { conflicts: 1, modified: 1, staged: 0 } },
    github: { available: false },
    suggestions: [{ code: 'conflicts', branch: null }, { code: 'uncommitted' }],
  });
});

test("a branch whose upstream is gone does not count as unpushed, and a stranger's pull request not as its own", async () => {
  const { repo, origin } = await githubRepository();
  repo.git('switch', '--quiet', '-c', 'cart');
  const headCommit = repo.commit('Cart', { cart: '1' });
  repo.git('push', '--quiet', '-u', 'origin', 'cart');
  // The request has the same branch name and even the same commit. Only its coming from a fork
  // tells it apart from one for the user's branch.
  await origin.open({ title: 'Cart', head: 'cart', author: 'mallory', headCommit, fromFork: true });
  // Deleting through a push also removes the clone's origin/cart, while the branch's configuration
  // still names it. Git calls that gone.
  repo.git('push', '--quiet', 'origin', '--delete', 'cart');
  const overview = await gitSync({ shop: repo.folder }).overview();
  expect(overview.current).toMatchObject({ branch: 'cart', upstream: null, gone: true });
  expect(overview).toMatchObject({ branches: [{ name: 'cart', pr: null }, {}], github: { othersOpen: [{ number: 1 }] } });
  // A gone upstream keeps cart from looking like a branch that was never pushed. Its deletion is
  // not suggested either, as it is checked out.
  expect(advice(overview)).toEqual([]);
});

test('an open pull request is listed, even if many newer ones exist', async () => {
  const { repo, origin } = await githubRepository();
  repo.git('switch', '--quiet', '-c', 'cart');
  repo.commit('Cart', { cart: '1' });
  repo.git('push', '--quiet', '-u', 'origin', 'cart');
  const cart = await origin.open({ title: 'Cart', head: 'cart', author: 'ann-lee' });
  // Adds 200 requests, numbers 2 to 201, with the same branch name as the user's own. They go
  // straight into the list, without a branch for each.
  for (let number = 2; number <= 201; number++) origin.pulls.push({ ...cart, number, author: 'bob', fromFork: true });
  const overview = await gitSync({ shop: repo.folder }).overview();
  expect(overview.github.mineOpen).toMatchObject([{ number: 1 }]);
  expect(overview.github.othersOpen).toHaveLength(200);
  // Without number 1, the overview would suggest opening a pull request for cart.
  expect(advice(overview)).toEqual([]);
});

test('what is merged while the overview is being built is new in the next one', async () => {
  const { repo, origin } = await githubRepository();
  repo.git('switch', '--quiet', '-c', 'fix');
  repo.commit('Fix', { fix: '1' });
  repo.git('push', '--quiet', 'origin', 'fix');
  const fix = await origin.open({ title: 'Fix', head: 'fix', author: 'bob' });
  await origin.merge(fix, 'SQUASH');
  const start = Date.now();
  // The first overview asks for the time at start + 1000, then again at + 2000 and + 3000. The
  // merge at + 1500 falls between, so it is new the next time only if the first of these was
  // stored.
  fix.mergedAt = new Date(start + 1500).toISOString();
  let time = start;
  const { overview } = gitSync({ shop: repo.folder }, () => (time += 1000)); // each call takes a second
  await overview();
  expect((await overview()).github.recentlyMerged).toMatchObject([{ number: 1, isNew: true }]);
});

test('a branch that is too old for the list still counts as a local copy, and is listed once it is checked out', async () => {
  const { repo } = await githubRepository();
  repo.git('switch', '--quiet', '-c', 'newer');
  repo.commit('Newer');
  const copies = Array.from({ length: 60 }, (_, n) => `newer:refs/heads/copy-${n}`);
  // Pushing to `.` creates the 60 branches in the repository itself with one command.
  repo.git('push', '--quiet', '.', ...copies);
  const { overview } = gitSync({ shop: repo.folder });
  const { branches, remoteOnly } = await overview();
  expect(branches).toHaveLength(50);
  // Main is older than the other 61 branches and not among the 50 rows. It must still count as a
  // local copy of origin's main.
  expect(remoteOnly).toEqual({ names: [], total: 0 });
  repo.git('switch', '--quiet', 'main');
  expect((await overview()).branches[0]!.name).toBe('main');
});

test('branches or a working tree that git cannot read do not look like none or a clean one', async () => {
  const repo = localRepository({ a: 'start' });
  addBrokenBranch(repo);
  expect(await gitSync({ shop: repo.folder }).overview()).toMatchObject({
    branches: [],
    branchesError: expect.stringContaining('refs/heads/broken'),
  });
  // Removes the first fault, so that the second part is about the working tree alone.
  repo.git('update-ref', '-d', 'refs/heads/broken');
  repo.write({ '.git/index': 'broken' });
  expect((await gitSync({ shop: repo.folder }).overview()).current.treeError).toContain('index');
  // Null means that git could not count. A 0 would look like a clean tree.
  expect(await gitInfo(repo.folder)).toMatchObject({ branch: 'main', changedCount: null });
});

test('a repository that git cannot read is listed, and its overview says why', async () => {
  const repo = localRepository({});
  repo.write({ '.git/config': 'broken [' });
  const { repos, overview } = gitSync({ shop: repo.folder });
  // Git cannot tell the root, so the linked folder itself is listed.
  expect(await repos()).toEqual([{ projectKey: 'shop', root: repo.folder, github: null }]);
  await expect(overview()).rejects.toThrow('bad config line 1');
});

test('a repository is listed once, and a folder outside a repository is refused', async () => {
  const repo = localRepository({});
  repo.git('worktree', 'add', '--quiet', `${repo.folder}-second`);
  // The folder `plain` is no repository and is left out of the list. `again` is a worktree of the
  // same repository as `shop`, which is linked first and therefore gives its key and folder.
  const { repos, overview } = gitSync({ plain: newFolder(), shop: repo.folder, again: `${repo.folder}-second` });
  expect(await repos()).toEqual([{ projectKey: 'shop', root: repo.folder, github: null }]);
  await expect(overview(true, 'plain')).rejects.toThrow('The linked folder is not a git repository.');
  // This key has no link at all, unlike `plain`, whose folder exists.
  await expect(overview(true, 'unlinked')).rejects.toThrow('This project has no linked code folder.');
});
