import { execFileSync } from 'node:child_process';
import { symlinkSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { newFolder } from '../../../../dev/test-folder.js';
import type { Repository } from '../../../../dev/github/repository.js';
import { githubRepository, localRepository } from '../../../../dev/test-repository.js';
import type { GhCliState, PullRequestView } from '../../../contract/taskgit.js';
import { pushBranch } from '../push.js';
import { requireRepository } from '../repository.js';
import { taskBranch } from '../task/naming.js';
import { taskGitState } from '../task/state.js';
import { isOutgrown } from './branch-pull-request.js';
import { pullRequestChecks } from './checks.js';
import { ghState } from './gh.js';
import { createPullRequest, mergePullRequest } from './pull-requests.js';

const task = { taskUniqId: 'u7', taskKey: 'WEB-7', caseNo: 7, title: 'Login' };
const BRANCH = 'WEB-7-login';
const input = { branch: BRANCH, base: '', title: ' Login ', body: '', draft: false };
const mergeOf = (origin: Repository) => ({
  number: 1,
  branch: BRANCH,
  headSha: origin.pulls[0]!.headCommit,
  method: 'unknown',
  deleteRemote: true,
});

/** The result of gh's sign-in check is kept for a minute. */
const letSignInGoStale = () => void vi.setSystemTime(Date.now() + 61_000);
beforeEach(letSignInGoStale);

async function branchWithWork() {
  const github = await githubRepository();
  github.repo.git('switch', '--quiet', '-c', BRANCH);
  github.repo.commit('Work', { 'login.txt': 'login' });
  return { ...github, folder: github.repo.folder };
}

function useScriptedGh(script: string): void {
  const folder = newFolder();
  writeFileSync(join(folder, 'gh'), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env['PATH']}`);
}

test.each([
  [['web-7-hotfix', BRANCH], [], BRANCH],
  [['WEB-70-x', 'web-7x', 'web-7/notes'], [], undefined],
  [['main', 'qv/WEB-7-fix'], ['web-7'], 'qv/WEB-7-fix'],
  [[], ['feature/web-7'], 'feature/web-7'],
])("among %j and origin's %j the task's branch is %s", (local, remote, name) => {
  expect(taskBranch({ local, remote, current: null }, task, new Map())?.name).toBe(name);
});

test('a pull request is opened after a push, lists its checks and is merged; only its branch is deleted', async () => {
  const { folder, repo, origin } = await branchWithWork();
  vi.stubEnv('GH_HOST', 'github.company.test'); // the host that the user works with most
  vi.stubEnv('CLICOLOR_FORCE', '1');
  vi.stubEnv('GH_FORCE_TTY', '80');
  await expect(createPullRequest(folder, { ...input, title: ' ' })).rejects.toThrow('Give the pull request a title.');
  expect(await createPullRequest(folder, input)).toMatchObject({ number: 1, title: 'Login', base: 'main', state: 'OPEN' });
  origin.pulls[0]!.checks = [
    { name: 'unit', workflow: 'CI', conclusion: 'FAILURE', link: 'https://ci.test/1' },
    { name: 'lint', conclusion: 'SKIPPED', link: 'javascript:alert(1)' },
    { name: 'deploy' },
  ];
  expect(await taskGitState(folder, task)).toMatchObject({
    gh: { authenticated: true, account: 'ann-lee' },
    branch: { local: true, remote: true, ahead: 0, behind: 0, changed: 0, worktree: folder },
    pr: { checks: { failed: 1, passed: 1, pending: 1 } },
  });
  expect((await pullRequestChecks(folder, 1)).checks.toSorted((a, b) => a.name.localeCompare(b.name))).toMatchObject([
    { name: 'deploy', bucket: 'pending' },
    { name: 'lint', bucket: 'skipping', link: null },
    { name: 'unit', workflow: 'CI', bucket: 'fail', link: 'https://ci.test/1' },
  ]);

  origin.pulls[0]!.review = 'CHANGES_REQUESTED';
  await expect(mergePullRequest(folder, mergeOf(origin))).rejects.toThrow(/^Pull request .* policy prohibits the merge\.$/);
  origin.pulls[0]!.review = 'APPROVED';
  await origin.git('tag', BRANCH, 'main');
  expect(await mergePullRequest(folder, mergeOf(origin))).toMatchObject({ state: 'MERGED' });
  expect(await origin.git('log', '-1', '--format=%s', 'main')).toBe('Login (#1)');
  expect(await origin.git('for-each-ref', '--format=%(refname)')).toBe(`refs/heads/main\nrefs/tags/${BRANCH}`);
  expect(repo.git('branch', '--show-current')).toBe(BRANCH);
});

test('the branch stays on origin while the merge is only queued, or if its result cannot be read', async () => {
  const { folder, hub, origin } = await branchWithWork();
  hub.failures.set('PullRequestList', 'Down.');
  expect(await createPullRequest(folder, input)).toBeNull();
  expect(await taskGitState(folder, task)).toMatchObject({ pr: null, prError: expect.stringContaining('Down.') });
  hub.failures.clear();

  origin.mergeQueue = true;
  expect(await mergePullRequest(folder, mergeOf(origin))).toMatchObject({ state: 'OPEN' });
  origin.mergeQueue = false;
  hub.failures.set('PullRequestList', 'Down.');
  expect(await mergePullRequest(folder, mergeOf(origin))).toBeNull();
  expect(origin.pulls[0]?.state).toBe('MERGED');
  expect(await origin.git('branch', '--list', BRANCH)).toContain(BRANCH);
});

test("the branch stays on origin while a colleague's pull request is to be merged into it", async () => {
  const { folder, clone, origin } = await branchWithWork();
  await createPullRequest(folder, input);
  const colleague = clone();
  colleague.git('switch', '--quiet', '-c', 'more', `origin/${BRANCH}`);
  colleague.commit('More');
  colleague.git('push', '--quiet', 'origin', 'more');
  const theirs = await origin.open({ title: 'More', head: 'more', base: BRANCH, author: 'bob' });
  expect(await mergePullRequest(folder, mergeOf(origin))).toMatchObject({ state: 'MERGED' });
  await origin.refresh();
  expect(theirs.state).toBe('OPEN');
});

test.each([
  ['gh', 'exec "$GH" "$@"'],
  ['a gh that cannot name the commit', 'case "$*" in *--help) exit;; *--match-head*) exit 1;; *) exec "$GH" "$@";; esac'],
])('with %s a merge takes nothing that was pushed after the user had looked', async (_, script) => {
  const { folder, repo, clone, origin } = await branchWithWork();
  vi.stubEnv('GH', execFileSync('which', ['gh'], { encoding: 'utf8' }).trim());
  useScriptedGh(script);
  await createPullRequest(folder, input);
  const known = mergeOf(origin);
  const colleague = clone();
  colleague.git('switch', '--quiet', BRANCH);
  colleague.commit('Unseen');
  colleague.git('push', '--quiet');
  await expect(mergePullRequest(folder, known)).rejects.toThrow('has new commits');
  expect(await taskGitState(folder, task)).toMatchObject({ pr: { state: 'OPEN' } });
  expect(await mergePullRequest(folder, mergeOf(origin))).toMatchObject({ state: 'MERGED' });
  expect(await taskGitState(folder, task)).toMatchObject({ isOutgrown: false });
  repo.commit('Later work', { later: 'work' });
  expect(await taskGitState(folder, task)).toMatchObject({ isOutgrown: true });
});

const REBASED_ELSEWHERE = ['switch main', 'rm old.txt', 'commit -m Other', 'switch pushed', 'rebase main'];
const MERGED = ['switch main', 'merge --no-ff --no-edit pushed'];
const SQUASHED = ['switch main', 'merge --squash pushed', 'commit -m Squashed'];
const MADE_ANEW = ['branch --force task main'];
const MORE_WORK = ['switch task', 'mv login.txt sign-in.txt', 'commit -m More'];
test.each<[what: string, steps: string[], result: boolean]>([
  ['merged', MERGED, false],
  ['merged without a merge commit', ['switch main', 'merge --ff-only pushed'], false],
  ['merged as one commit', SQUASHED, false],
  ['rebased elsewhere and merged', [...REBASED_ELSEWHERE, ...MERGED], false],
  ['rebased elsewhere and merged as one commit', [...REBASED_ELSEWHERE, ...SQUASHED], false],
  ['rebased elsewhere and merged, and has more work', [...REBASED_ELSEWHERE, ...MERGED, ...MORE_WORK], true],
  ['merged, and has more work', [...MERGED, ...MORE_WORK], true],
  ['merged, and made anew', [...MERGED, ...MADE_ANEW], true],
  ['merged as one commit, and made anew', [...SQUASHED, ...MADE_ANEW], true],
  ['merged as one commit, and made anew with more work', [...SQUASHED, ...MADE_ANEW, ...MORE_WORK], true],
])('a branch that was %s', async (_, steps, result) => {
  const { folder, git, commit } = localRepository({ 'old.txt': 'old' });
  git('switch', '--quiet', '-c', 'task');
  commit('Work', { 'login.txt': 'login' });
  git('branch', 'pushed');
  for (const step of steps) git(...step.split(' '));
  git('update-ref', 'refs/remotes/origin/main', 'main');
  const pr = { state: 'MERGED', base: 'main', headSha: git('rev-parse', 'pushed') } as PullRequestView;
  expect(await isOutgrown(await requireRepository(folder), 'task', pr)).toBe(result);
});

test("a stranger's fork cannot pass its pull request off as the task's, but the user's own can", async () => {
  const { folder, origin } = await branchWithWork();
  await createPullRequest(folder, input);
  const { headCommit } = origin.pulls[0]!;
  const fromFork = { title: 'Login', head: BRANCH, headCommit, fromFork: true };
  await origin.open({ ...fromFork, author: 'mallory' });
  expect(await taskGitState(folder, task)).toMatchObject({ pr: { number: 1 } });
  await origin.open({ ...fromFork, author: 'ann-lee' });
  expect(await taskGitState(folder, task)).toMatchObject({ pr: { number: 3 } });
});

test('a push from a shallow clone, which follows only main, is noticed, and the reason for a refused one is shown', async () => {
  const { clone, at, origin } = await githubRepository();
  const parent = at(newFolder());
  parent.git('clone', '--quiet', '--depth=1', origin.url, 'shallow');
  const shallow = at(join(parent.folder, 'shallow'));
  shallow.git('switch', '--quiet', '-c', BRANCH);
  for (const work of ['1', '2']) {
    shallow.commit('Work', { work });
    await pushBranch(shallow.folder, BRANCH);
    expect(await taskGitState(shallow.folder, task)).toMatchObject({ branch: { remote: true, ahead: 0 } });
  }
  const colleague = clone();
  colleague.git('switch', '--quiet', BRANCH);
  colleague.commit('Theirs');
  colleague.git('push', '--quiet');
  shallow.commit('Ours');
  await expect(pushBranch(shallow.folder, BRANCH)).rejects.toThrow(/! \[rejected\] .* \(fetch first\)$/);
  expect(await taskGitState(shallow.folder, task)).toMatchObject({ branch: { ahead: 1, behind: 1 } });

  const hook = join(shallow.folder, '.git/hooks/pre-push');
  writeFileSync(hook, '#!/bin/sh\necho FAIL cart\necho 1 test failed >&2\nexit 1', { mode: 0o755 });
  shallow.git('pull', '--quiet', '--rebase', 'origin', BRANCH);
  await expect(pushBranch(shallow.folder, BRANCH)).rejects.toThrow(/^FAIL cart\n1 test failed$/);
});

test('GitHub is not asked while gh is signed out or missing, and that state is kept for a minute', async () => {
  const { folder, hub } = await branchWithWork();
  await hub.setSignedIn(false);
  expect(await taskGitState(folder, task)).toMatchObject({
    gh: { installed: true, authenticated: false },
    pr: null,
    prError: null,
  });
  await hub.setSignedIn(true);
  expect((await pullRequestChecks(folder, 1)).reason).toBe('Sign the GitHub CLI in (gh auth login) to see checks.');
  expect(hub.calls).toEqual([]);

  const onlyGit = newFolder();
  symlinkSync(execFileSync('which', ['git'], { encoding: 'utf8' }).trim(), join(onlyGit, 'git'));
  const path = process.env['PATH'];
  vi.stubEnv('PATH', onlyGit);
  letSignInGoStale();
  expect(await taskGitState(folder, task)).toMatchObject({ gh: { installed: false }, branch: { name: BRANCH }, prError: null });
  vi.stubEnv('PATH', path);
  expect((await pullRequestChecks(folder, 1)).reason).toBe('Install the GitHub CLI (gh) to see checks.');
});

test('without origin there are no pull requests, and a token in its address stays in the main process', async () => {
  const { folder, git } = localRepository({});
  await expect(createPullRequest(folder, input)).rejects.toThrow('The repository has no GitHub remote named origin.');
  expect((await pullRequestChecks(folder, 1)).reason).toBe('The origin remote is not on GitHub.');
  git('remote', 'add', 'origin', 'https://ann:secret@git.test/shop.git');
  expect(await taskGitState(folder, task)).toMatchObject({ repo: { github: null, remoteUrl: 'https://git.test/shop.git' } });
});

test.each<[string, boolean, string | null, Partial<GhCliState>?]>([
  ['Logged in to github.com as ann-lee (oauth_token)', true, 'ann-lee'],
  ['Logged in to github.com account ann-lee (keyring)', true, 'ann-lee'],
  ['You are not logged into any GitHub hosts.', false, null],
  ['Failed to log in to github.com account ann-lee', false, null, { unconfirmed: true }],
])('gh succeeds with "%s"', async (line, authenticated, account, more = {}) => {
  localRepository();
  useScriptedGh(`echo '${line}'`);
  expect(await ghState()).toEqual({ installed: true, authenticated, account, ...more });
});

test('a gh that takes too long to print its version counts as installed', async () => {
  useScriptedGh(`case "$*" in
    --version) exec sleep 60;;
    *) echo 'Logged in to github.com account ann';;
  esac`);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const state = ghState();
  vi.advanceTimersByTime(15_000);
  expect(await state).toEqual({ installed: true, authenticated: true, account: 'ann' });
});

test("a newer gh's checks are read although it exits with a failure", async () => {
  const { folder, git } = localRepository({});
  git('remote', 'add', 'origin', 'git@github.com:acme/shop.git');
  useScriptedGh(`case "$*" in
    "pr checks 1 -R github.com/acme/shop "*) echo '[{"name":"unit","bucket":"fail"},{"name":"odd","bucket":"new"}]'; exit 1;;
    "pr checks 2 "*) echo 'no checks reported on the branch' >&2; exit 1;;
    "pr checks "*) printf 'first\\nsecond\\nthird\\n' >&2; exit 1;;
    *) echo 'Logged in to github.com account ann';;
  esac`);
  expect((await pullRequestChecks(folder, 1)).checks.map(check => check.bucket)).toEqual(['fail', 'pending']);
  expect(await pullRequestChecks(folder, 2)).toEqual({ available: true, reason: null, checks: [] });
  await expect(pullRequestChecks(folder, 3)).rejects.toThrow(/^second third$/);
});
