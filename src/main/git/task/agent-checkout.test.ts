/*
 * Checks, on real git repositories, how a task gets its branch and its worktree and how both are
 * found again later. A typical test lets ensureTaskWorktree create the worktree, changes something
 * by hand, as a user, a colleague or another program might, and calls it again. The second call
 * must return to the same work, or fail without touching it. Colleagues are further clones of the
 * same origin, so what they push is unknown to the user's clone until it fetches. The results are
 * compared with what git itself reports.
 */
import { chmodSync, cpSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { checkoutAt, type Checkout } from '../../../../dev/github/checkout.js';
import { newFolder } from '../../../../dev/test-folder.js';
import { addBrokenBranch, githubRepository, localRepository } from '../../../../dev/test-repository.js';
import { pushBranch } from '../push.js';
import { requireRepository } from '../repository.js';
import { unreadSettings } from '../unread-settings.js';
import { ensureTaskWorktree } from './agent-checkout.js';
import { createBranch } from './create-branch.js';
import { taskGitState } from './state.js';
import { createTaskWorktree } from './worktree.js';

/**
 * The key is in lower case on purpose: branch and folder are expected with WEB-7.
 */
const task = { taskUniqId: 'u7', taskId: 70, taskKey: 'web-7', caseNo: 7, title: 'Login page' };
const BRANCH = 'WEB-7-login-page';
/**
 * The folder has the task's key but not its title. It lies beside the repository, so the user's
 * own checkout does not contain it.
 */
const worktreeBeside = (repo: { folder: string }) => join(`${repo.folder}-worktrees`, 'WEB-7');

test('a task gets one worktree beside the repository, with a hidden marker, even if several agents start at once', async () => {
  const repo = localRepository({ 'src/a.txt': 'a' });
  repo.write({ '.git/info/exclude': '*.log' });
  // The calls start in a subfolder and overlap. One of them creates the worktree, and the other
  // two must wait for it or find it, not fail because the branch exists.
  const answers = await Promise.all([1, 2, 3].map(() => createTaskWorktree(join(repo.folder, 'src'), task)));
  const worktree = checkoutAt(worktreeBeside(repo));
  expect(answers.map(answer => answer.path)).toEqual(Array(3).fill(worktree.folder));
  expect(answers.filter(answer => answer.created)).toHaveLength(1);
  expect(worktree.read('.quorvel/session.json')).toBe('{\n  "task_ref": "u7",\n  "task_id": 70\n}');
  // Git prints the branch line and nothing else, so the marker does not show up as an untracked
  // file.
  expect(worktree.git('status', '--porcelain', '--branch')).toBe(`## ${BRANCH}`);
  // The old content had no newline at its end. Without the added one, the two patterns would
  // become a single wrong one. A worktree uses this same exclude file of its main repository.
  expect(repo.read('.git/info/exclude')).toBe('*.log\n/.quorvel/\n');
  expect(repo.git('branch', '--show-current')).toBe('main');

  // Called from inside a worktree, it still places the new one beside the main repository. Without
  // a task key the name is made from the number and the title, and cut off in the middle of the
  // title.
  const second = await createTaskWorktree(worktree.folder, {
    taskUniqId: 'u8',
    caseNo: '8',
    title: 'A title of quite some length',
  });
  expect(second.path).toBe(join(`${repo.folder}-worktrees`, 'task-8-a-title-of-quite-'));
  // The number becomes part of a path, and this one would lead out of the folder for worktrees.
  await expect(createTaskWorktree(repo.folder, { taskUniqId: 'u', caseNo: '../../x', title: '' })).rejects.toThrow(
    'Unknown task.',
  );
  await expect(createTaskWorktree(newFolder(), task)).rejects.toThrow('The project folder is not a git repository.');
});

test('a failed add removes what it has created, and nothing else', async () => {
  const repo = localRepository({ '.gitattributes': '*.key filter=crypt\n', 'a.key': 'a' });
  // A required filter whose program is missing makes the checkout of a.key fail. By then git has
  // already created the branch and the folder.
  repo.git('config', 'filter.crypt.required', 'true');
  repo.git('config', 'filter.crypt.smudge', 'no-such-program');
  await expect(createTaskWorktree(repo.folder, task)).rejects.toThrow('a.key: smudge filter crypt failed');
  expect(repo.git('branch', '--list', BRANCH)).toBe('');
  // This time the branch exists before the attempt. It may hold the user's work, so the cleanup
  // must leave it.
  repo.git('branch', BRANCH);
  await expect(createTaskWorktree(repo.folder, task)).rejects.toThrow('a.key');
  expect(repo.git('branch', '--list', BRANCH)).toContain(BRANCH);
  expect(existsSync(worktreeBeside(repo))).toBe(false);
});

test('a worktree with all its files is used, even if a hook has failed after its creation', async () => {
  const repo = localRepository({ 'a.txt': 'a' });
  // There is no package.json, so the hook ends with status 1 although every file has been checked
  // out.
  repo.write({ '.git/hooks/post-checkout': '#!/bin/sh\n[ -f package.json ] && npm install' });
  // Git ignores a hook that is not executable.
  chmodSync(join(repo.folder, '.git/hooks/post-checkout'), 0o755);
  expect(await ensureTaskWorktree(repo.folder, task)).toEqual({ path: worktreeBeside(repo), branch: BRANCH });
  expect(checkoutAt(worktreeBeside(repo)).read('a.txt')).toBe('a');
});

test('a deleted worktree is created again, unless it is locked, like one on a disk that is not connected', async () => {
  const repo = localRepository({ 'a.txt': 'a' });
  const { path } = await ensureTaskWorktree(repo.folder, task);
  // The commit is on the branch, not just in the folder. Reading b.txt later shows that the new
  // worktree continues this branch instead of starting over.
  checkoutAt(path).commit('Work', { 'b.txt': 'b' });
  // Deletes the folder behind git's back, so git still lists the worktree.
  rmSync(path, { recursive: true });
  expect(await ensureTaskWorktree(repo.folder, task)).toEqual({ path, branch: BRANCH });
  expect(checkoutAt(path).read('b.txt')).toBe('b');

  rmSync(path, { recursive: true });
  mkdirSync(path); // some programs create such a folder for a cache
  expect(await ensureTaskWorktree(repo.folder, task)).toEqual({ path, branch: BRANCH });
  expect(checkoutAt(path).read('b.txt')).toBe('b');

  // A lock tells git to keep its record of a worktree whose folder is missing. Here it must also
  // keep the task from getting a new one.
  repo.git('worktree', 'lock', path);
  rmSync(path, { recursive: true });
  await expect(ensureTaskWorktree(repo.folder, task)).rejects.toThrow();
  expect(repo.git('worktree', 'list')).toContain('locked');
});

test("a colleague's settings for agent tools get into the worktree only after the user has read them", async () => {
  const { repo, clone } = await githubRepository();
  // The worktree exists before the colleague's commit, so the next start would normally bring it
  // up to date with origin.
  const { path } = await ensureTaskWorktree(repo.folder, task);
  repo.git('push', '--quiet', 'origin', BRANCH);
  const theirs = clone();
  theirs.git('switch', '--quiet', BRANCH);
  theirs.commit('Hooks', { '.claude/settings.json': '{}' });
  theirs.git('push', '--quiet');
  const settings = join(path, '.claude/settings.json');
  // With `true` as the last argument, a start that would bring in such settings reports them and
  // leaves the worktree at its old commit.
  expect((await ensureTaskWorktree(repo.folder, task, true)).unread).toContain('changes .claude/settings.json. ');
  expect(existsSync(settings)).toBe(false);
  // Without that argument the same start takes the commit, settings included.
  expect(await ensureTaskWorktree(repo.folder, task)).toEqual({ path, branch: BRANCH });
  expect(existsSync(settings)).toBe(true);
});

test('changed settings for agent tools are found even without a common commit, and if origin is empty', async () => {
  const { repo } = await githubRepository();
  // An orphan branch shares no history with main, so there is no merge base to compare with.
  repo.git('switch', '--quiet', '--orphan', 'WEB-7');
  repo.commit('Hooks', { '.claude/settings.json': '{}' });
  expect(await unreadSettings(await requireRepository(repo.folder))).toContain('changes .claude/settings.json. ');

  const own = localRepository({ '.claude/settings.json': '{}' });
  // The repository behind this origin has no commits, so there is nothing to compare with. The
  // result is null and not an error.
  own.git('remote', 'add', 'origin', localRepository().folder);
  expect(await unreadSettings(await requireRepository(own.folder))).toBeNull();
});

test("if a task's worktree is in the middle of a bisect, the error says so", async () => {
  const repo = localRepository({ a: '1' });
  // Two more commits, so that HEAD~2 exists and the bisect has one in the middle to check out.
  for (const text of ['2', '3']) repo.commit(text, { a: text });
  const { path } = await ensureTaskWorktree(repo.folder, task);
  // A bisect detaches HEAD, which alone would look like a worktree without a branch. The message
  // must name the real cause.
  checkoutAt(path).git('bisect', 'start', 'HEAD', 'HEAD~2');
  await expect(ensureTaskWorktree(repo.folder, task)).rejects.toThrow(`${path} is in the middle of a rebase or a bisect`);
});

// By default git records absolute paths in both directions, from the repository to the worktree
// and back, so a rename breaks both links.
test('a worktree is found again after its repository, or the folder above both, was renamed', async () => {
  const repo = localRepository({ a: '1' });
  const { path } = await ensureTaskWorktree(repo.folder, task);
  // An uncommitted file shows at the end that this is the same worktree and not a new one for the
  // same branch.
  checkoutAt(path).write({ draft: 'mine' });
  const [parent, moved] = [dirname(repo.folder), `${dirname(repo.folder)}-moved`];
  renameSync(parent, moved);
  const again = { path: join(moved, 'shop-worktrees/WEB-7'), branch: BRANCH };
  expect(await ensureTaskWorktree(join(moved, 'shop'), task)).toEqual(again);
  // Now only the repository has a new name, so the worktree is no longer in the folder that fits
  // it. It must be found where it is, in shop-worktrees.
  renameSync(join(moved, 'shop'), join(moved, 'store'));
  expect(await ensureTaskWorktree(join(moved, 'store'), task)).toEqual(again);
  expect(checkoutAt(again.path).git('status', '--porcelain')).toBe('?? draft');
  renameSync(moved, parent); // so that the test's end deletes it
});

// Each row has what the folder contains, the expected part of the error, and the change that leads
// there from a good worktree.
test.each<[string, string, (worktree: Checkout) => unknown]>([
  [
    'another branch',
    'already exists and has the branch idea checked out',
    worktree => worktree.git('switch', '-q', '-c', 'idea'),
  ],
  ['a commit', 'already exists and has no branch checked out', worktree => worktree.git('switch', '-q', '--detach')],
  [
    'a cache',
    'already exists and is not a worktree',
    worktree => {
      // This also deletes the `.git` file that ties the folder to the repository. What remains is
      // a folder with files that git knows nothing about.
      rmSync(worktree.folder, { recursive: true });
      worktree.write({ 'node_modules/.cache/a': 'x' });
    },
  ],
  [
    'a link to a disk that is not connected',
    'already exists and is not a worktree',
    worktree => {
      renameSync(worktree.folder, `${worktree.folder}-aside`);
      // existsSync follows links and answers false for this one, although the name is taken.
      symlinkSync('/nowhere', worktree.folder);
    },
  ],
  [
    'nothing, for it was moved away with something staged',
    'is gone, but git still has work of it',
    worktree => {
      worktree.write({ staged: 'x' });
      // What is staged is kept in the repository's data about the worktree. If git dropped its
      // record of the missing folder, the staged state would be lost with it.
      worktree.git('add', 'staged');
      renameSync(worktree.folder, `${worktree.folder}-aside`);
    },
  ],
])("if the folder of the task's worktree contains %s, it is left alone, and the error says so", async (_, message, change) => {
  const repo = localRepository({ a: '1' });
  const { path } = await ensureTaskWorktree(repo.folder, task);
  change(checkoutAt(path));
  // Comparing the list before and after shows that the failed start neither removed a worktree nor
  // added one.
  const listed = repo.git('worktree', 'list', '--porcelain');
  await expect(ensureTaskWorktree(repo.folder, task)).rejects.toThrow(`${path} ${message}`);
  expect(repo.git('worktree', 'list', '--porcelain')).toBe(listed);
});

test('the error names a file that is in the place of the folder for worktrees', async () => {
  const repo = localRepository({ a: '1' });
  // A file has the name that the folder for worktrees needs, so no folder can be created there.
  repo.write({ '../shop-worktrees': 'a file' });
  await expect(ensureTaskWorktree(repo.folder, task)).rejects.toThrow('could not create leading directories');
  // The failed attempt must not leave its branch behind.
  expect(repo.git('branch', '--list', BRANCH)).toBe('');
});

test('a copy of a repository leaves the worktrees to the original', async () => {
  const repo = localRepository({ a: '1' });
  const original = await ensureTaskWorktree(repo.folder, task);
  const copy = `${repo.folder}-copy`;
  // The copy includes git's records of the worktrees, which still point to those of the original.
  // Using or repairing them from the copy would take the worktree away from the original.
  cpSync(repo.folder, copy, { recursive: true });
  // The copied records say that the branch is checked out in the original's worktree. The copy
  // must get a worktree of its own nevertheless.
  expect(await ensureTaskWorktree(copy, task)).toEqual({ path: join(`${copy}-worktrees`, 'WEB-7'), branch: BRANCH });
  expect(await ensureTaskWorktree(repo.folder, task)).toEqual(original);
});

test("a task keeps its branch when its title or project is renamed, and never gets another task's branch", async () => {
  const repo = localRepository({ a: '1' });
  const first = await ensureTaskWorktree(repo.folder, task);
  // From the new key and title the branch would be named differently. The task is recognized by
  // its unique id, so it keeps what it has.
  expect(await ensureTaskWorktree(repo.folder, { ...task, taskKey: 'SHOP-7', title: 'Sign-in' })).toEqual(first);
  // Renamed with git, the branch is still the task's. Only the returned name changes, not the
  // folder.
  repo.git('branch', '-m', BRANCH, 'renamed');
  expect(await ensureTaskWorktree(repo.folder, task)).toEqual({ ...first, branch: 'renamed' });
  repo.git('branch', '-m', 'renamed', BRANCH);

  // The same key and title, but another unique id, so this is a different task. The id is added to
  // both names to keep them apart.
  const ofOtherServer = { ...task, taskUniqId: 'v7' };
  const second = await ensureTaskWorktree(repo.folder, ofOtherServer);
  expect(second).toEqual({ path: `${first.path}-v7`, branch: `${BRANCH}-v7` });
  expect(await ensureTaskWorktree(repo.folder, task)).toEqual(first);
  // Asking for the other task's branch by name is refused, even though the key fits.
  await expect(createBranch(repo.folder, ofOtherServer, { name: BRANCH })).rejects.toThrow('belongs to another task');

  // A branch that was created by hand becomes the task's once it has the task's name.
  const third = { taskUniqId: 'u9', taskKey: 'WEB-9', caseNo: 9, title: 'Basket' };
  repo.git('branch', 'basket-fix');
  await expect(createBranch(repo.folder, third, { name: 'main' })).rejects.toThrow('main is the default branch');
  // The branch exists already, so it is taken over and not created. The next start then finds it
  // although its name lacks the key.
  const named = await createBranch(repo.folder, third, { name: 'basket-fix' });
  expect(await ensureTaskWorktree(repo.folder, third)).toEqual(named);

  // Only looking at a task does not make a branch its own.
  repo.git('branch', 'WEB-8-search');
  const older = { taskUniqId: 'u8', taskKey: 'WEB-8', caseNo: 8, title: 'Search' };
  expect(await taskGitState(repo.folder, older)).toMatchObject({ branch: { name: 'WEB-8-search' } });
  // A task with another id finds the branch by its key too. It could not if the look before had
  // given the branch to the first task.
  expect(await taskGitState(repo.folder, { ...older, taskUniqId: 'v8' })).toMatchObject({ branch: { name: 'WEB-8-search' } });
});

test('if git is only a program that says it is not installed, the user is told, and agents work in the folder itself', async () => {
  // The repository must be made before PATH changes, as that needs the real git.
  const repo = localRepository({});
  const bin = checkoutAt(newFolder());
  bin.write({ git: '#!/bin/sh\necho "xcrun: error: invalid active developer path" >&2; exit 1' });
  chmodSync(join(bin.folder, 'git'), 0o755);
  // The script comes first in PATH, so it is found before the real git. It fails as the
  // placeholder on macOS does when the developer tools are missing.
  vi.stubEnv('PATH', `${bin.folder}:${process.env['PATH']}`);
  await expect(taskGitState(repo.folder, task)).rejects.toThrow('git is not installed.');
  // For a start, a git that cannot run looks like a folder without a repository. The caller can
  // tell this apart by the message.
  await expect(ensureTaskWorktree(repo.folder, task)).rejects.toThrow('The project folder is not a git repository.');
});

test('the marker is not written through a link from the branch', async () => {
  const repo = localRepository({});
  const outside = newFolder();
  // The branch itself contains the marker's folder as a link. A new worktree checks it out, and
  // writing session.json would then follow it to the outside.
  symlinkSync(outside, join(repo.folder, '.quorvel'));
  repo.commit('Link');
  await expect(createTaskWorktree(repo.folder, task)).rejects.toThrow('is a link');
  // The error alone would not prove this, as the file might have been written before it.
  expect(readdirSync(outside)).toEqual([]);
});

test("a branch starts from origin's newest base, or from the local one that origin lacks", async () => {
  const { repo, clone } = await githubRepository();
  const colleague = clone();
  const newest = colleague.commit('Newer');
  // The user's clone has not fetched these. Its own origin/main is still one commit behind.
  colleague.git('push', 'origin', 'main', 'main:team/dev');
  repo.git('switch', '-c', 'dev');
  // `dev` exists in this clone alone, so the branch `plain` below can only start from here.
  const unpushed = repo.commit('Only here');
  repo.git('switch', 'main');

  expect(await ensureTaskWorktree(repo.folder, task)).toEqual({ branch: BRANCH, path: worktreeBeside(repo) });
  // The branch has the colleague's commit, so origin was fetched before the start was chosen.
  expect(repo.git('rev-parse', BRANCH)).toBe(newest);
  // Without a worktree there is just the branch, and the path is null.
  expect(await createBranch(repo.folder, task, { base: 'dev', name: 'plain', worktree: false })).toEqual({
    branch: 'plain',
    path: null,
  });
  expect(repo.git('rev-parse', 'plain')).toBe(unpushed);
  const newer = colleague.commit('Newer still');
  colleague.git('push');
  // To git, `@{-1}` is the branch before this one, `-x` is an option and `a..b` is a range of
  // commits. None may reach a git command as a name.
  for (const options of [{ name: '@{-1}' }, { name: '-x' }, { base: 'a..b' }])
    await expect(createBranch(repo.folder, task, options)).rejects.toThrow('That is not a valid branch name.');
  expect(repo.git('rev-parse', 'origin/main')).toBe(newest); // they did not cause a fetch
  await createBranch(repo.folder, task, { name: 'from-origin', worktree: false });
  expect(repo.git('rev-parse', 'from-origin')).toBe(newer);
  // A plain `git push` must not push to the base.
  expect(repo.git('config', '--get-regexp', 'merge$')).toBe('branch.main.merge refs/heads/main');

  // Fetches once more while origin can be reached, then points it to a folder that does not exist.
  // From here on the clone has to do with what it knows.
  repo.git('fetch', '--quiet');
  repo.git('remote', 'set-url', 'origin', join(repo.folder, 'gone'));
  // Git prefers a tag to a branch of the same short name. A start from plain `dev` would therefore
  // use main's commit and not the unpushed one.
  repo.git('tag', 'dev', 'main');
  for (const [name, base, start] of [
    ['offline', 'dev', unpushed],
    ['never-checked-out', 'team/dev', newest],
  ] as const) {
    // `team/dev` has no local branch, so its start has to come from the clone's copy of origin's
    // branch.
    await createBranch(repo.folder, task, { base, name, worktree: false });
    expect(repo.git('rev-parse', name)).toBe(start);
  }
  await expect(createBranch(repo.folder, task, { base: 'nowhere', name: 'x', worktree: false })).rejects.toThrow(
    'There is no branch nowhere.',
  );

  // Starting branches from `dev` has not moved `dev` itself.
  expect(repo.git('rev-parse', 'refs/heads/dev')).toBe(unpushed);
  // Without a commit there is nothing that a branch could start from.
  await expect(createBranch(localRepository().folder, task)).rejects.toThrow('The repository has no commit yet');
});

test('a new branch continues the one that a colleague has pushed for the task, even if this clone has not fetched it', async () => {
  const { repo, clone } = await githubRepository();
  const [colleague, other] = [clone(), clone()];
  const pushed = colleague.commit('Half of it');
  // Both branches reach origin after the user's clone was made, and it has not fetched since.
  colleague.git('push', 'origin', `main:${BRANCH}`, 'main:other');
  const { path } = await createBranch(repo.folder, task, { name: BRANCH });
  // Origin already has a branch `other`, and that counts for more than the base that was asked
  // for.
  await createBranch(repo.folder, task, { base: 'main', name: 'other', worktree: false });
  expect(repo.git('rev-parse', BRANCH, 'other')).toBe(`${pushed}\n${pushed}`);
  // The task already has a branch on origin. A second one under another name would split the work,
  // so the error names the first.
  await expect(createBranch(other.folder, task, { name: 'second' })).rejects.toThrow(BRANCH);
  checkoutAt(path!).commit('The rest');
  // The push succeeds because the new commit follows the colleague's. A branch started from main
  // would be refused.
  await expect(pushBranch(repo.folder, BRANCH)).resolves.toBeDefined();
});

test('in a clone of a single branch, an agent continues what a colleague has pushed for the task', async () => {
  const { clone, origin, at } = await githubRepository();
  const colleague = clone();
  // The rest of this name does not fit the task's title, so the branch has to be found by its key.
  colleague.git('switch', '-c', 'WEB-7-sign-in');
  const single = at(newFolder());
  // With `--depth`, git clones a single branch and sets up later fetches for that one only. The
  // task's branch must be fetched by name.
  single.git('clone', '--quiet', '--depth', '1', origin.url, 'shop');
  // The first round creates the worktree from what was pushed, and the second brings the existing
  // one up to date.
  for (const text of ['Half of it', 'The rest']) {
    const pushed = colleague.commit(text);
    colleague.git('push', 'origin', 'HEAD');
    const { path, branch } = await ensureTaskWorktree(join(single.folder, 'shop'), task);
    expect([branch, at(path).git('rev-parse', 'HEAD')]).toEqual(['WEB-7-sign-in', pushed]);
  }
});

test('a new branch starts from the newest base, even if fetching all branches fails or does not include the base', async () => {
  const { repo, clone } = await githubRepository();
  const colleague = clone();
  // Pushes a new commit to origin's main and dev, then checks that the task's branch starts from
  // it. The ids and titles differ, so each call makes a new branch.
  async function startIsNewest(taskUniqId: string, title: string): Promise<void> {
    const newest = colleague.commit(title);
    colleague.git('push', 'origin', 'main', 'main:dev');
    const { branch } = await ensureTaskWorktree(repo.folder, { taskUniqId, caseNo: title, title });
    expect(repo.git('rev-parse', branch!)).toBe(newest);
  }
  // Looks like the lock of another git process, so a fetch cannot update origin/dev and reports
  // failure. The base, main, does not depend on it.
  repo.write({ '.git/refs/remotes/origin/dev.lock': '' });
  await startIsNewest('u1', '1');
  rmSync(join(repo.folder, '.git/refs/remotes/origin/dev.lock'));
  // From now on a plain fetch gets `dev` alone and leaves origin/main as it was, without any
  // error.
  repo.git('remote', 'set-branches', 'origin', 'dev');
  await startIsNewest('u2', '2');
});

test("a new branch starts from origin's default branch, even if that was renamed", async () => {
  const origin = localRepository({ a: '1' });
  // The clone below records master as origin's default branch, and that record is out of date
  // after the next rename.
  origin.git('branch', '-m', 'main', 'master');
  const at = checkoutAt(newFolder());
  at.git('clone', '--quiet', origin.folder, 'shop');
  const clone = checkoutAt(join(at.folder, 'shop'));
  async function startOf(caseNo: number): Promise<string> {
    // The title is empty, so the number alone has to tell the two tasks' branches apart.
    const { branch } = await ensureTaskWorktree(clone.folder, { taskUniqId: `n${caseNo}`, caseNo, title: '' });
    return clone.git('rev-parse', branch!);
  }
  origin.git('branch', '-m', 'master', 'trunk');
  // This commit is on trunk only. A start from the clone's old copy of master would miss it.
  const newest = origin.commit('After the new name');
  expect(await startOf(1)).toBe(newest);

  // Offline, in a clone that was set up by hand, origin's only branch is taken for the default one.
  clone.git('remote', 'set-head', 'origin', '--delete');
  clone.git('remote', 'set-url', 'origin', join(at.folder, 'gone'));
  expect(await startOf(2)).toBe(newest);
});

test('a branch whose commit is missing does not hide the others', async () => {
  const repo = localRepository({ a: '1' });
  repo.git('branch', 'WEB-7-earlier-title');
  addBrokenBranch(repo);
  // The branch is found by its key, though the title has changed since and another branch cannot
  // be read.
  expect(await ensureTaskWorktree(repo.folder, task)).toMatchObject({ branch: 'WEB-7-earlier-title' });
  // Git stores its branches in one of these.
  repo.write({ '.git/packed-refs': 'no such format', '.git/reftable/tables.list': 'no such table' });
  // If no branch can be read, the start must fail. Taking this for a repository without branches
  // would lead to a second branch for the task.
  await expect(ensureTaskWorktree(repo.folder, task)).rejects.toThrow();
});

test("an agent's checkout follows origin unless that would change the user's files, and is the project's folder after the merge", async () => {
  // `.env` is ignored, which matters further down: when git updates a checkout, it overwrites
  // ignored files without asking.
  const { repo, clone, origin, at } = await githubRepository({ '.gitignore': '.env\n' });
  const colleague = clone();
  colleague.git('switch', '-c', 'feature/web-7');
  function pushWork(files: Record<string, string>): string {
    colleague.write(files);
    // `--force` adds `.env` as well, although it is ignored.
    colleague.git('add', '--force', '.');
    const commit = colleague.commit('Work');
    colleague.git('push', 'origin', 'HEAD');
    return commit;
  }
  const worktree = at(worktreeBeside(repo));
  // Starts the agent and gives the commit that its worktree is at afterwards. The path and the
  // branch must stay the same through all steps.
  async function headAfterStart(): Promise<string> {
    expect(await ensureTaskWorktree(repo.folder, task)).toEqual({ path: worktree.folder, branch: 'feature/web-7' });
    return worktree.git('rev-parse', 'HEAD');
  }

  const first = pushWork({ 'a.txt': '1' });
  // Two starts at once both end at the pushed commit, in one worktree.
  expect(await Promise.all([headAfterStart(), headAfterStart()])).toEqual([first, first]);
  expect(worktree.git('rev-parse', '--abbrev-ref', '@{u}')).toBe('origin/feature/web-7');
  const second = pushWork({ 'a.txt': '2' });
  // The user's edit is in a file that the new commit changes too, so the worktree stays at the
  // first commit.
  worktree.write({ 'a.txt': 'mine' });
  expect(await headAfterStart()).toBe(first);
  worktree.git('checkout', '--quiet', 'a.txt');
  // An untracked file that the new commit does not contain is no obstacle.
  worktree.write({ 'notes.txt': 'mine' });
  expect(await headAfterStart()).toBe(second);

  // Now the commit brings a file of the same name. Following origin would replace the user's.
  pushWork({ 'notes.txt': 'theirs' });
  expect(await headAfterStart()).toBe(second);
  expect(worktree.read('notes.txt')).toBe('mine');
  rmSync(join(worktree.folder, 'notes.txt'));
  // The start before has fetched this commit, even though it did not move the worktree to it.
  const third = worktree.git('rev-parse', 'origin/feature/web-7');
  expect(await headAfterStart()).toBe(third);

  pushWork({ '.env': 'theirs' });
  // Git would not protect this file, since it is ignored. The worktree must stay where it is for
  // the user's version to survive.
  worktree.write({ '.env': 'mine' });
  expect(await headAfterStart()).toBe(third);
  expect(worktree.read('.env')).toBe('mine');

  // A squash puts a new commit on main, so the branch's own commits never appear there. That the
  // work is merged has to come from the pull request.
  await origin.merge(await origin.open({ title: 'Login', head: 'feature/web-7', author: 'bob' }), 'SQUASH');
  expect(await ensureTaskWorktree(repo.folder, task)).toEqual({ path: repo.folder, branch: 'main', merged: true });

  // The task was opened again, and the next agent needs the first one's work.
  const fourth = worktree.commit('After the merge');
  // The branch has a commit that the merge did not include, so the task goes back to its worktree
  // and does not get the project's folder.
  expect(await headAfterStart()).toBe(fourth);
});
