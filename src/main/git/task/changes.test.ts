/*
 * Tests what the app shows and commits for a task by running real git in a repository made for
 * each test. The usual path is to put the task's branch in place, change files by hand, call the
 * app's functions, and then ask git itself what was recorded. Agents and other processes that
 * interfere are played by hooks, by a script put in front of git, and by a shell loop that runs
 * alongside. Several tests make one commit after another in the same repository, so their steps
 * depend on what the earlier ones left behind.
 */
import { execFile, execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test, vi } from 'vitest';
import { agentFolderOf, type TaskRepositoryState } from '../../../contract/taskgit.js';
import { checkoutAt, type Checkout } from '../../../../dev/github/checkout.js';
import { newFolder } from '../../../../dev/test-folder.js';
import { localRepository } from '../../../../dev/test-repository.js';
import { parseDiffByPath } from '../../../../ui/src/features/git/diff/parse-diff.js';
import { MAX_DIFF_BYTES } from '../diff-text.js';
import { gitInfo } from '../info.js';
import { ensureTaskWorktree } from './agent-checkout.js';
import { taskCommit, taskStatus } from './commit.js';
import { taskDiff } from './diff.js';
import { taskGitState } from './state.js';

/**
 * These tests write no owner entry for the branch, so the app has to find WEB-7-login by its name.
 * If the key or title changes here, the branch name in taskRepository has to change with it.
 */
const task = { taskUniqId: 'u7', taskKey: 'WEB-7', caseNo: 7, title: 'Login' };
/**
 * Each name goes wrong in its own way if it is passed on carelessly. Git would read -dash as an
 * option, and * and :(top)x as patterns. By default it prints names with quotes, backslashes,
 * control characters or é in an escaped form, and spaces at either end are lost when output is
 * trimmed.
 */
const ODD_NAMES = [
  ' leading',
  'two words ',
  'a b/c d',
  '"quoted"',
  "it's",
  '-dash',
  '*',
  ':(top)x',
  'café',
  'line\nbreak',
  'a\\b\tc',
];
const filesOf = (names: string[], content: (name: string) => string) =>
  Object.fromEntries(names.map(name => [name, content(name)]));

/** A repository with the task's branch checked out. */
function taskRepository(files: Record<string, string>) {
  const repo = localRepository(files);
  // The branch starts at main's commit, so `main..` in the tests below lists just what was
  // committed on the task's branch.
  repo.git('switch', '--quiet', '-c', 'WEB-7-login');
  return {
    ...repo,
    // This is an arrow function that needs no `this`, so the last test can hand repo.diff around
    // as a plain function.
    diff: (mode = 'working') => taskDiff(repo.folder, task, mode),
    commitOnly: (...paths: string[]) => taskCommit(repo.folder, task, { paths, removals: [], message: 'Work', push: false }),
    // Names end with a zero byte here, so one with a line break stays whole, and the empty string
    // after the last zero is dropped. With --no-renames, a renamed file is listed under both its
    // old and its new name.
    committed: () => repo.git('show', '--format=', '--name-only', '--no-renames', '-z').split('\0').filter(Boolean),
  };
}

test.each(['untracked', 'tracked'])(
  '%s files with odd names each have their own diff, and are committed one by one',
  async kind => {
    const repo = taskRepository(kind === 'tracked' ? filesOf(ODD_NAMES, () => 'old\n') : {});
    // The content is the file's own name, so a diff under the wrong path is noticed. JSON keeps
    // the name with a line break on a single line, which the check of one changed line needs.
    repo.write(filesOf(ODD_NAMES, name => `${JSON.stringify(name)}\n`));
    async function expectOwnDiffs(mode: string) {
      const { files, diff } = await repo.diff(mode);
      expect(files.map(file => file.path).sort()).toEqual(ODD_NAMES.toSorted());
      const parsed = parseDiffByPath(diff);
      // The last change is the added line in both cases: a tracked file first has the removal of
      // `old`, an untracked one has just the addition.
      for (const name of ODD_NAMES) expect(parsed.get(name)?.hunks[0]?.changes.at(-1)?.content).toBe(JSON.stringify(name));
    }

    await expectOwnDiffs('working');
    expect((await taskStatus(repo.folder, task)).files.map(file => file.path).sort()).toEqual(ODD_NAMES.toSorted());
    for (const name of ODD_NAMES) {
      await repo.commitOnly(name);
      // Were * taken as a pattern, its commit would also hold the names that come after it in the
      // list.
      expect(repo.committed()).toEqual([name]);
    }
    // By now everything is committed, so the same diffs have to come from comparing the branch
    // with its base instead of from the folder.
    await expectOwnDiffs('branch');
  },
);

test('renamed, binary, large and empty files are recognised, and a link is not followed', async () => {
  // A zero byte makes git treat a file as binary.
  const repo = taskRepository({ old: 'one\ntwo\nthree\n', gone: 'x\n', picture: '\0a' });
  repo.git('mv', 'old', 'new name');
  rmSync(join(repo.folder, 'gone'));
  repo.write({ picture: '\0b', large: 'x'.repeat(300_000), bytes: 'a\0', empty: '', unended: 'a\nb' });
  // The expected list below has no entry for the link. Since toMatchObject also compares the
  // length of arrays, the test fails if the link is listed.
  symlinkSync('/etc/passwd', join(repo.folder, 'link'));
  const { files, diff, truncated } = await repo.diff();
  expect(files).toMatchObject([
    { path: 'gone', status: 'D', deletions: 1 },
    { path: 'new name', status: 'R', oldPath: 'old', additions: 0 },
    { path: 'picture', binary: true, omitted: true },
    { path: 'bytes', status: '?', binary: true, omitted: true },
    { path: 'empty', omitted: false, additions: 0 },
    { path: 'large', binary: false, omitted: true },
    { path: 'unended', additions: 2 },
  ]);
  // Leaving out the content of single files, such as `large`, does not count as truncating the
  // diff.
  expect(truncated).toBe(false);
  const parsed = parseDiffByPath(diff);
  expect(parsed.get('new name')).toMatchObject({ type: 'rename', hunks: [] });
  expect(parsed.get('unended')?.hunks[0]?.changes.at(-1)).toMatchObject({ content: 'b', lineNumber: 2, noNewline: true });
});

test('a diff beyond the limits is cut after a whole file, and says so', async () => {
  const repo = taskRepository(filesOf(['a', 'b', 'c'], () => ''));
  // Each file gets 8000 lines of 100 bytes, or 808,000 bytes of diff once every line has its plus
  // sign.
  repo.write(filesOf(['a', 'b', 'c'], () => `${'x'.repeat(99)}\n`.repeat(8000)));
  const untracked = Array.from({ length: 250 }, (_, n) => `new/${n}`);
  repo.write(filesOf(untracked, () => 'new\n'));
  const { files, diff, truncated } = await repo.diff();
  // Of the 250 untracked files, 200 are listed, which makes 203 with the three tracked ones.
  expect([truncated, files.length, diff.length <= MAX_DIFF_BYTES]).toEqual([true, 203, true]);
  expect(files.filter(file => file.cut).map(file => file.path)).toEqual(['a', 'b', 'c']);
  const parsed = parseDiffByPath(diff);
  // The diffs of a and b are there with all their lines, while c is missing as a whole. A diff
  // that stopped in the middle of a file could not be parsed reliably.
  expect(['a', 'b', 'c'].map(path => parsed.get(path)?.hunks[0]?.changes.length)).toEqual([8000, 8000, undefined]);
});

test('a commit holds the chosen files and nothing else', async () => {
  const repo = taskRepository({ moved: 'm\n'.repeat(9), reused: 'r\n'.repeat(9), staged: '1' });
  repo.git('mv', 'moved', 'moved-to');
  repo.git('mv', 'reused', 'reused-to');
  // The old name `reused` now belongs to a new, untracked file, although git also has a staged
  // rename away from it.
  repo.write({ reused: 'another file', staged: '2', fleeting: 'x', fresh: 'x' });
  repo.git('add', 'staged', 'fleeting');
  // `fleeting` is now staged as new but gone from the folder, so compared with the last commit
  // nothing has changed.
  rmSync(join(repo.folder, 'fleeting'));

  await expect(repo.commitOnly('fleeting')).rejects.toThrow('fleeting has no uncommitted changes. Refresh and try again.');
  await expect(repo.commitOnly('fresh', 'unknown')).rejects.toThrow('unknown has no uncommitted changes.');
  // One unknown path refuses the whole commit, and `fresh` must not be left staged by the attempt.
  expect(repo.git('status', '--porcelain')).toContain('?? fresh');

  // Alongside files that did change, `fleeting` is accepted and adds nothing to the commit.
  await repo.commitOnly('moved-to', 'reused-to', 'fleeting', 'fresh');
  expect(repo.committed()).toEqual(['fresh', 'moved', 'moved-to', 'reused', 'reused-to']);
  // The commit removes the old `reused`, as part of the rename, but leaves the new file of that
  // name untracked. What was staged and not chosen stays staged.
  expect(repo.git('status', '--porcelain')).toBe('M  staged\n?? reused');
  expect(repo.read('reused')).toBe('another file');
});

test('for a submodule, only another commit can be committed', async () => {
  const repo = taskRepository({ a: '1' });
  repo.git('init', '--quiet', 'lib');
  const lib = checkoutAt(join(repo.folder, 'lib'));
  lib.commit('One', { b: '1' });
  repo.commit('Add the library');
  // The outer repository records only which commit `lib` is at. An edit inside it is therefore
  // shown as a change, but gives the outer one nothing to commit.
  lib.write({ b: '2' });
  expect((await taskStatus(repo.folder, task)).files).toMatchObject([{ path: 'lib' }]);
  await expect(repo.commitOnly('lib')).rejects.toThrow('lib is a repository of its own. Commit its changes there first.');
  lib.commit('Two');
  await repo.commitOnly('lib');
  expect(repo.committed()).toEqual(['lib']);
});

test('files and folders that have replaced each other are committed together', async () => {
  const repo = taskRepository({ page: 'p', 'list/a': 'a', 'list/b': 'b', moved: 'm\n'.repeat(9), other: '1' });
  // A file becomes a folder and a folder becomes a file. A git tree cannot hold both `page` and
  // `page/index`, so the removal and the addition have to be in one commit.
  for (const path of ['page', 'list']) rmSync(join(repo.folder, path), { recursive: true });
  repo.write({ 'page/index': 'p', list: 'l', other: '2' });
  // The detour through `aside` is needed because a folder called `moved` cannot be made while the
  // file has that name.
  repo.git('mv', 'moved', 'aside');
  mkdirSync(join(repo.folder, 'moved'));
  repo.git('mv', 'aside', 'moved/here');
  await expect(repo.commitOnly('page/index')).rejects.toThrow('page/index cannot be committed without page. Choose both.');
  await expect(repo.commitOnly('list', 'list/b')).rejects.toThrow('list cannot be committed without list/a. Choose both.');
  // `moved` need not be chosen, because a rename takes its old name along.
  await repo.commitOnly('page', 'page/index', 'list', 'list/a', 'list/b', 'moved/here');
  expect(repo.git('ls-tree', '-r', '--name-only', 'HEAD').split('\n')).toEqual(['list', 'moved/here', 'other', 'page/index']);
  expect(repo.git('status', '--porcelain')).toBe(' M other');
});

test('a file that git is to stop tracking is committed as a removal, and with its content only if that was chosen', async () => {
  const repo = taskRepository({ '.env': 'old', ignored: 'old' });
  const commitRemovals = (...removals: string[]) =>
    taskCommit(repo.folder, task, { paths: [], removals, message: 'Work', push: false });
  // Both files leave the index but stay in the folder, so git sees a staged removal and an
  // untracked file at the same path.
  repo.git('rm', '--quiet', '--cached', '.env', 'ignored');
  repo.write({ '.env': 'secret', ignored: 'secret', '.gitignore': 'ignored' });
  // `ignored` is covered by the new .gitignore, so choosing it commits its removal and not the
  // content that is still in the folder.
  await repo.commitOnly('.gitignore', 'ignored');
  expect(repo.committed()).toEqual(['.gitignore', 'ignored']);
  // For .env, which is not ignored, the caller says through `removals` that only the removal is
  // meant. The file itself has to stay in the folder.
  await commitRemovals('.env');
  expect(repo.git('ls-tree', '--name-only', 'HEAD')).toBe('.gitignore');
  expect([repo.git('status', '--porcelain'), repo.read('.env')]).toEqual(['?? .env', 'secret']);

  await repo.commitOnly('.env');
  expect(repo.git('show', 'HEAD:.env')).toBe('secret');
  repo.git('rm', '--quiet', '--cached', '.env');
  // The file in the folder equals the committed one, so choosing its content changes nothing. The
  // refusal must also leave the staged removal as it was.
  await expect(repo.commitOnly('.env')).rejects.toThrow('.env has no uncommitted changes.');
  expect(repo.git('status', '--porcelain')).toBe('D  .env\n?? .env');
});

test('files that a sparse checkout leaves out are committed if they exist, and kept if they do not', async () => {
  const repo = taskRepository({ 'in/a': '1', 'out/b': '1' });
  // From here on `out/b` is missing from the folder without being deleted. A commit that took the
  // folder literally would remove it.
  repo.git('sparse-checkout', 'set', 'in');
  repo.write({ 'out/new': 'n', 'in/a': '2' });
  await repo.commitOnly('out/new', 'in/a');
  expect(repo.committed()).toEqual(['in/a', 'out/new']);
  expect(repo.git('status', '--porcelain')).toBe('');

  repo.git('switch', '--quiet', '-c', 'other');
  // The other branch needs the whole tree for a moment, since it has to change `out/b`, which the
  // sparse checkout hides.
  repo.git('sparse-checkout', 'disable');
  repo.commit('Theirs', { 'out/b': '2' });
  repo.git('switch', '--quiet', '-');
  repo.git('sparse-checkout', 'set', 'in');
  // The squash stages the new `out/b` without writing the file to the folder, so its content has
  // to be taken from the index.
  repo.git('merge', '--quiet', '--squash', 'other');
  await repo.commitOnly('out/b');
  expect([repo.git('show', 'HEAD:out/b'), repo.git('status', '--porcelain')]).toEqual(['2', '']);
});

test('files that git was told to treat as unchanged or new do not prevent a commit', async () => {
  const repo = taskRepository({ marked: '1', b: '1', empty: '' });
  // `empty` is still in the last commit, but the index now has only a note that it will be added.
  // Git shows this as DA, and it has to look the same after the commit of `b`.
  repo.git('rm', '--quiet', '--cached', 'empty');
  repo.git('add', '--intent-to-add', 'empty');
  repo.write({ marked: '2', b: '2' });
  repo.git('add', 'marked');
  repo.git('update-index', '--assume-unchanged', 'marked');
  // The index holds 2 and the folder 3, but git was told not to look, so the status below shows
  // just the staged change.
  repo.write({ marked: '3' });
  await repo.commitOnly('b');
  expect([repo.committed(), repo.git('status', '--porcelain')]).toEqual([['b'], 'DA empty\nM  marked']);
});

test('a commit counts even if a hook after it takes too long, and what an agent stages meanwhile stays staged', async () => {
  const repo = taskRepository({ b: '1' });
  // Git tells a hook through GIT_INDEX_FILE which index the commit uses, and the agent needs the
  // repository's own. The hook deletes itself first, or the agent's commit would run it again. Of
  // `b`, 2 is then committed, 3 is staged and 4 is in the folder.
  const agent = 'unset GIT_INDEX_FILE; rm "$0"; git commit --quiet -a -m Agent; echo 3 > b; git add b; echo 4 > b';
  // The parent of the hook is the git process that has just made the commit, so that process is
  // ended after its work is done.
  repo.write({ a: 'a', b: '2', '.git/hooks/post-commit': `#!/bin/sh\n${agent}; kill -TERM $PPID; sleep 1` });
  chmodSync(join(repo.folder, '.git/hooks/post-commit'), 0o755);
  const { commit } = await repo.commitOnly('a');
  // The returned commit must be the user's, although HEAD has already moved on to the agent's.
  expect(repo.git('show', '--format=%s', '--name-only', commit)).toBe('Work\n\na');
  expect([repo.git('log', '-1', '--format=%s'), repo.git('show', ':b')]).toEqual(['Agent', '3']);
});

/** Replaces git for the app: an agent commits right before the app's first command that contains this text. */
function agentBefore(command: string, agent: string): void {
  const bin = checkoutAt(newFolder());
  // Creating a folder succeeds just once, so the agent acts a single time. The parentheses keep
  // its `unset` away from the app's command, which still needs its GIT_INDEX_FILE.
  const once = `case "$*" in *${command}*) mkdir "$0.done" 2> /dev/null && (unset GIT_INDEX_FILE; ${agent});; esac`;
  bin.write({ git: `#!/bin/sh\n${once}\nexec "$GIT" "$@"` });
  chmodSync(join(bin.folder, 'git'), 0o755);
  // The real git has to be looked up before PATH changes. Afterwards `which` would find the
  // script, which would then start itself forever.
  vi.stubEnv('GIT', execFileSync('which', ['git'], { encoding: 'utf8' }).trim());
  vi.stubEnv('PATH', `${bin.folder}${delimiter}${process.env['PATH']}`);
}

test('a commit keeps what an agent commits just before it, even if both began with the same commit', async () => {
  const repo = taskRepository({ a: '1', agents: '1' });
  repo.write({ a: '2' });
  // The inner quotes are for the shell, whose `case` pattern could not contain bare spaces.
  agentBefore("' -m Work'", 'echo 2 > agents; "$GIT" commit --quiet -m Agent agents');
  await repo.commitOnly('a');
  // The user's commit sits on top of the agent's and contains only `a`. Had it been built from the
  // files of the earlier commit, it would have set `agents` back to 1.
  expect(repo.git('log', '--format=%s', '--name-only', 'main..')).toBe('Work\n\na\nAgent\n\nagents');
  expect(repo.git('status', '--porcelain')).toBe('');
});

test.each([
  ['diff-index', '-A', 'exit 0'],
  ['read-tree', '-A', 'exit 0'],
  ['read-tree', '-A', 'kill -TERM $PPID; sleep 1'],
  ["' -m Work'", 'a', 'exit 0'],
])("what an agent commits right before %s is not taken for the user's commit: %s, hook: %s", async (command, files, hook) => {
  const repo = taskRepository({ a: '1' });
  // The agent commits with --no-verify, so this hook runs for the user's commit alone. In the rows
  // with -A, the agent's commit also takes in .env.local, which the user never chose.
  repo.write({ a: '2', '.env.local': 'secret', '.git/hooks/pre-commit': `#!/bin/sh\n${hook}` });
  agentBefore(command, `"$GIT" add ${files}; "$GIT" commit --quiet --no-verify -m Agent`);
  chmodSync(join(repo.folder, '.git/hooks/pre-commit'), 0o755);
  // The agent has already committed the same change to `a`. The app must report that nothing was
  // left, and not return the agent's commit as a success.
  await expect(repo.commitOnly('a')).rejects.toThrow('a has no uncommitted changes. Refresh and try again.');
  expect(repo.git('log', '--format=%s', 'main..')).toBe('Agent');
});

test('nothing is committed to another branch that an agent has switched to while a hook ran', async () => {
  const repo = taskRepository({});
  // Puts the task's branch one commit ahead of main, so that the hook's switch really moves HEAD
  // to another commit.
  repo.commit('Begun');
  repo.write({ a: '1', '.git/hooks/pre-commit': '#!/bin/sh\nunset GIT_INDEX_FILE; git switch --quiet main' });
  chmodSync(join(repo.folder, '.git/hooks/pre-commit'), 0o755);
  await expect(repo.commitOnly('a')).rejects.toThrow('not checked out anywhere');
  // The log covers all branches, so a commit that landed on main would show up too. The user's
  // file is still in the folder.
  expect([repo.git('log', '--all', '--format=%s'), repo.read('a')]).toEqual(['Begun\nStart', '1']);
});

test('what a hook has formatted is committed, and no longer shown as changed', async () => {
  const repo = taskRepository({ staged: '1' });
  repo.write({
    staged: '2',
    chosen: 'text\n',
    '.git/hooks/pre-commit': '#!/bin/sh\nfor f in chosen made; do echo tidy >> $f; git add $f; done',
  });
  repo.git('add', 'staged');
  chmodSync(join(repo.folder, '.git/hooks/pre-commit'), 0o755);
  await repo.commitOnly('chosen');
  expect([repo.git('show', 'HEAD:chosen'), repo.git('show', 'HEAD:made')]).toEqual(['text\ntidy', 'tidy']);
  // If the repository's own index did not take over the hook's results, `chosen` and `made` would
  // be listed here as well.
  expect(repo.git('status', '--porcelain')).toBe('M  staged');
});

test('a partly staged file stays so if a hook refuses the commit, and is otherwise committed as a whole', async () => {
  const repo = taskRepository({ a: '1' });
  repo.write({ a: '2', '.git/hooks/pre-commit': '#!/bin/sh\necho a: Untidy.\necho Done. >&2\nexit 1' });
  chmodSync(join(repo.folder, '.git/hooks/pre-commit'), 0o755);
  repo.git('add', 'a');
  // `a` now has 2 in the index and 3 in the folder, and `announced` is in the index without
  // content.
  repo.write({ a: '3', announced: 'x' });
  repo.git('add', '--intent-to-add', 'announced');
  // The pattern covers the whole message, so the user sees what the hook printed to both outputs
  // and nothing around it.
  await expect(repo.commitOnly('a', 'announced')).rejects.toThrow(/^a: Untidy\.\nDone\.$/);
  expect([repo.git('show', ':a'), repo.read('a')]).toEqual(['2', '3']);
  // An announced file without content does not appear in this diff. If the refused commit had
  // staged it for real, it would.
  expect(repo.git('diff', '--cached', '--name-only')).toBe('a');
  rmSync(join(repo.folder, '.git/hooks/pre-commit'));
  await repo.commitOnly('a', 'announced');
  // The commit takes 3 from the folder, not the 2 that was staged.
  expect([repo.git('show', 'HEAD:a'), repo.git('status', '--porcelain')]).toEqual(['3', '']);
});

test('if another git process delays a commit, the error names the lock, and hidden untracked files still count', async () => {
  const repo = taskRepository({});
  repo.git('config', 'status.showUntrackedFiles', 'no');
  // Git takes the mere existence of this file as a sign that another process is writing the index.
  // It stays for the rest of the test, so the two readings below have to work without the lock.
  repo.write({ a: 'a', '.git/index.lock': '' });
  await expect(repo.commitOnly('a')).rejects.toThrow(/index\.lock': File exists\.$/);
  expect(await taskGitState(repo.folder, task)).toMatchObject({ branch: { changed: 1 } });
  expect(await gitInfo(repo.folder)).toMatchObject({ changedCount: 1 });
});

test('a commit counts even if its push fails', async () => {
  const repo = taskRepository({});
  repo.write({ a: 'a' });
  // A failed push does not reject the promise, because the commit exists by then. Callers have to
  // look at `pushed` and `pushError`.
  const result = await taskCommit(repo.folder, task, { paths: ['a'], removals: [], message: 'Work', push: true });
  expect(result).toMatchObject({
    commit: repo.git('rev-parse', '--short', 'HEAD'),
    pushed: false,
    pushError: expect.any(String),
  });
});

test('ssh asks for the passphrase of a key in a window, even if the app was started in a terminal', async () => {
  const repo = taskRepository({});
  const key = join(newFolder(), 'key');
  execFileSync('ssh-keygen', ['-q', '-N', 'the passphrase', '-f', key]);
  writeFileSync(`${key}-window`, '#!/bin/sh\necho the passphrase', { mode: 0o755 });
  // Signing commits with the key makes git ask for its passphrase, so no server is needed to bring
  // up the question.
  for (const [name, value] of Object.entries({ 'gpg.format': 'ssh', 'user.signingKey': key, 'commit.gpgSign': 'true' }))
    repo.git('config', name, value);
  vi.stubEnv('SSH_ASKPASS', `${key}-window`);
  // Normally ssh uses the program in SSH_ASKPASS only if it has no terminal and DISPLAY is set.
  // Without DISPLAY, a signed commit shows that the app makes ssh use the program anyway.
  vi.stubEnv('DISPLAY', undefined);
  repo.write({ a: 'a' });
  await repo.commitOnly('a');
  expect(repo.git('cat-file', 'commit', 'HEAD')).toContain('BEGIN SSH SIGNATURE');
});

test('during a merge nothing is committed, and with a detached HEAD the branch has no checkout', async () => {
  const repo = taskRepository({ a: 'start' });
  repo.commit('Ours', { a: 'ours' });
  repo.git('switch', '--quiet', 'main');
  repo.commit('Theirs', { a: 'theirs', b: 'b' });
  repo.git('switch', '--quiet', '-');
  expect(() => repo.git('merge', 'main')).toThrow();
  await expect(repo.commitOnly('a')).rejects.toThrow('a has merge conflicts. Resolve them first.');
  // `b` was merged without a conflict, but committing it alone would still interfere with the
  // merge that is under way.
  await expect(repo.commitOnly('b')).rejects.toThrow('Git is in the middle of a merge here');

  repo.git('merge', '--abort');
  // Undoing main's commit conflicts with the branch's own text in `a`, so the revert stops
  // halfway. It is refused with the same message as a merge.
  expect(() => repo.git('revert', '--no-edit', 'main')).toThrow();
  repo.write({ c: 'c' });
  await expect(repo.commitOnly('c')).rejects.toThrow('Git is in the middle of a merge here');
  repo.git('revert', '--abort');
  // HEAD stays at the same commit but no longer names the branch. Uncommitted changes then belong
  // to no task, while the diff of the branch can still be read from its commits.
  repo.git('switch', '--quiet', '--detach');
  expect((await repo.diff()).unavailable).toBe('The task branch is not checked out anywhere, so it has no uncommitted changes.');
  await expect(repo.commitOnly('a')).rejects.toThrow('so there is nothing to commit.');
  expect(await repo.diff('branch')).toMatchObject({ base: 'main', files: [{ path: 'a' }] });
  expect(await gitInfo(repo.folder)).toMatchObject({ branch: 'HEAD', ahead: null });
});

test('if a rebase has stopped, its changes are shown, but nothing is committed and no agent starts', async () => {
  const repo = taskRepository({ a: 'start' });
  repo.commit('Ours', { a: 'ours' });
  repo.git('switch', '--quiet', 'main');
  repo.commit('Theirs', { a: 'theirs' });
  async function expectChangesIn({ folder, git, write }: Checkout): Promise<void> {
    // During a rebase HEAD is detached, so the branch is not the current one anywhere. Its folder
    // is found only because git notes which branch is being rebased.
    expect(() => git('rebase', 'main', 'WEB-7-login')).toThrow();
    write({ b: 'b' });
    const { branch } = (await taskGitState(repo.folder, task)) as TaskRepositoryState;
    // The two changes are the conflict in `a` and the new file `b`.
    expect(branch).toMatchObject({ worktree: folder, changed: 2 });
    expect(agentFolderOf(branch!)).toBeNull();
    // Without this refusal, the branch would seem to have no checkout, and the app would try to
    // create another worktree for it.
    await expect(ensureTaskWorktree(repo.folder, task)).rejects.toThrow(`${folder} is in the middle of a rebase`);
    expect((await repo.diff()).files.map(file => file.path)).toEqual(['a', 'b']);
    await expect(repo.commitOnly('b')).rejects.toThrow('Git is in the middle of a merge here');
    git('rebase', '--abort');
  }
  await expectChangesIn(repo);
  // Git does not check out a branch in two worktrees at once, so the project's folder has to leave
  // it first.
  repo.git('switch', '--quiet', 'main');
  repo.git('worktree', 'add', '--quiet', `${repo.folder}-task`, 'WEB-7-login');
  await expectChangesIn(checkoutAt(`${repo.folder}-task`));
});

test('the folder of an unfinished bisect is found, even in a submodule, for which git lists its git folder', async () => {
  const repo = taskRepository({ a: '1' });
  // This moves the git folder elsewhere and leaves a file in its place, as in a submodule.
  repo.git('init', '--quiet', '--separate-git-dir', `${repo.folder}-git`);
  repo.git('bisect', 'start');
  // A bisect that is testing a commit has a detached HEAD too. It began on the task's branch, and
  // git has noted that name.
  repo.git('checkout', '--quiet', '--detach');
  expect(await taskGitState(repo.folder, task)).toMatchObject({ branch: { worktree: repo.folder } });
});

test("a folder's summary keeps unusual letters in a path and a tab in a subject, even if a git hook has started the app", async () => {
  const repo = taskRepository({ 'a.txt': '1' });
  repo.commit('Before\tafter');
  repo.write({ 'a.txt': '2', 'café.txt': 'x' });
  // Git sets GIT_DIR for its hooks, and programs started from them inherit it. If the app passed
  // it on, git would read this other repository whatever folder it runs in.
  vi.stubEnv('GIT_DIR', join(localRepository({}).folder, '.git'));
  expect(await gitInfo(repo.folder)).toMatchObject({
    files: [
      { status: 'M', path: 'a.txt' },
      { status: '??', path: 'café.txt' },
    ],
    lastCommit: { subject: 'Before\tafter', when: expect.stringContaining('ago') },
  });
});

test('another process adds and commits 200 times while the app keeps reading the repository', { timeout: 300_000 }, async () => {
  const names = Array.from({ length: 100 }, (_, n) => `file-${n}`);
  const repo = taskRepository(filesOf(names, name => name));
  // When a file is overwritten with its own text, a reading git process wants to refresh the index and lock it. No file is ever
  // truncated, since that would crash a git process that has mapped it.
  const touch = 'for f in file-*; do printf %s $f 1<> $f; done';
  // The loop stops with an error as soon as one add or commit fails, for example because a reading
  // process holds the index lock.
  const script = `for n in $(seq 200); do ${touch}; echo $n >> count; git add count && git commit -qm $n || exit 1; done`;
  const writer = { done: false };
  // `done` is also set if the script fails. Otherwise the readers would go on until the test times
  // out.
  const writing = promisify(execFile)('sh', ['-c', script], { cwd: repo.folder }).finally(() => (writer.done = true));
  const reads = [
    () => gitInfo(repo.folder),
    () => taskGitState(repo.folder, task),
    () => taskStatus(repo.folder, task),
    repo.diff,
  ];
  // The four readers run side by side, each starting its next read when the last one has finished.
  // A single failed read fails the test.
  const reading = reads.map(async read => {
    while (!writer.done) await read();
  });
  await Promise.all([writing, ...reading]);
  expect(repo.git('rev-list', '--count', 'main..')).toBe('200');
});
