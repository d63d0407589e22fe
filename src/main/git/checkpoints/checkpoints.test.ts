/*
 * Runs the checkpoint handlers against real git repositories in test folders and compares what is
 * on disk, and in git, before and after. Most tests follow one path: write files, save, change
 * them, revert to the checkpoint's number, then look at the counts and contents. A revert first
 * saves the present state and returns its number as `undo`, so that it can be reverted in turn.
 * One test does this on random trees, and the others each fix a single hard case, such as ignored
 * files, nested repositories, sparse checkouts, filters or conflicts.
 */
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { checkoutAt, type Checkout } from '../../../../dev/github/checkout.js';
import { newFolder } from '../../../../dev/test-folder.js';
import { localRepository } from '../../../../dev/test-repository.js';
import { parentsOf } from '../parents-of.js';
import { checkpointHandlers } from './handlers.js';

/** The checkpoints of a terminal in `cwd`. Its project is linked to `linked`. */
function terminalIn(cwd: string, linked = cwd, scope = 'terminal-1') {
  // Nothing is kept in this object: a second call with the same folder and scope finds the
  // checkpoints of the first, because they are refs in the repository. The async wrappers turn an
  // error thrown at once into a rejection, which the tests can await.
  const handlers = checkpointHandlers(() => [linked]);
  return {
    save: async (label = '') => handlers['checkpoints:create'](scope, cwd, label),
    list: async () => handlers['checkpoints:list'](scope, cwd),
    changes: async (n: number) => handlers['checkpoints:diff'](scope, cwd, n),
    revert: async (n: number) => handlers['checkpoints:revert'](scope, cwd, n),
    clear: async () => handlers['checkpoints:clear'](scope, cwd),
  };
}

const remove = (repo: Checkout, path: string) => rmSync(join(repo.folder, path), { recursive: true, force: true });

/** Every file and link outside .git, with everything that git would record of it. */
function onDisk(top: string, below = ''): Record<string, string> {
  // Maps each path to its kind and content: an executable file with the text "hi" becomes "program
  // 6869". Empty folders leave no entry.
  const found: Record<string, string> = {};
  for (const entry of readdirSync(join(top, below), { withFileTypes: true })) {
    const [path, file] = [join(below, entry.name), join(top, below, entry.name)];
    // Links are checked first and recorded by their target, never followed, so nothing outside the
    // folder is read.
    if (entry.isSymbolicLink()) found[path] = `link to ${readlinkSync(file)}`;
    else if (entry.isFile()) found[path] = `${lstatSync(file).mode & 0o100 ? 'program' : 'file'} ${readFileSync(file, 'hex')}`;
    else if (path !== '.git') Object.assign(found, onDisk(top, path));
  }
  return found;
}

const RANDOM_TREES = 12;
/** Few names, so that files, folders and links often replace each other. */
const NAMES = ['a', 'b', ' c*', ':(bad)z', 'x.log'];

/**
 * Each step empties one path of one to three names and then puts something there, or nothing.
 * Files get zero to eight random bytes.
 */
function changeAtRandom(repo: Checkout, random: (below: number) => number, steps: number): void {
  const pick = <T>(items: T[]) => items[random(items.length)]!;
  for (let step = 0; step < steps; step++) {
    const path = Array.from({ length: pick([1, 2, 2, 3]) }, () => pick(NAMES)).join('/');
    const file = join(repo.folder, path);
    // A file or link in place of a parent folder is removed first. Otherwise `mkdirSync` would
    // fail on the file, or the new file would be written through the link.
    for (const parent of parentsOf(path))
      if (!lstatSync(join(repo.folder, parent), { throwIfNoEntry: false })?.isDirectory()) remove(repo, parent);
    remove(repo, path);
    mkdirSync(dirname(file), { recursive: true });
    // Files are the likeliest, with three of seven entries. For `rules`, the path stays empty and
    // the .gitignore at the top is replaced instead, so that ignored files become visible and the
    // other way round.
    const kind = pick(['file', 'file', 'file', 'program', 'link', 'nothing', 'rules']);
    if (kind === 'link') symlinkSync(pick(['a', '../b', 'nowhere']), file);
    else if (kind === 'rules') repo.write({ '.gitignore': pick(['*.log\n', 'a\n', 'b/\n*.log\n', '']) });
    else if (kind !== 'nothing') repo.write({ [path]: Uint8Array.from({ length: random(9) }, () => random(256)) });
    if (kind === 'program') chmodSync(file, 0o755);
  }
}

test(
  'on random trees, a revert restores the checkpoint and its undo the rest, or nothing is written',
  { timeout: 300_000 },
  async () => {
    const outcomes = { reverted: 0, refused: 0 };
    for (let seed = 1; seed <= RANDOM_TREES; seed++) {
      // A generator with a fixed seed, so that a failure can be repeated from the seed in its
      // message. For seed 1 the state goes from 7919 to 382258049, and `random(4)` gives 1, so the
      // first path has two names.
      let state = seed * 7919;
      const random = (below: number) => (state = (state * 48271) % 2147483647) % below;
      const repo = localRepository({ '.gitignore': '*.log\n', stashed: '1' });
      // What git would show of the folder: tracked files and untracked ones that no rule ignores.
      // The entries come from the disk, so a tracked file that was deleted drops out. With `-z`,
      // git prints the names without quoting them.
      const notIgnored = () => {
        const listed = repo.git('ls-files', '-z', '--cached', '--others', '--exclude-standard').split('\0');
        return Object.fromEntries(Object.entries(onDisk(repo.folder)).filter(([path]) => listed.includes(path)));
      };
      // What belongs to the user and must not change: the commit, the stash and the index,
      // compared byte by byte. The stash made below has to exist, or `rev-parse` would fail.
      const usersOwn = () => [repo.git('rev-parse', 'HEAD', 'stash'), readFileSync(join(repo.folder, '.git/index'), 'hex')];
      repo.write({ stashed: '2' });
      repo.git('stash');
      changeAtRandom(repo, random, 10);
      repo.commit('Tracked');
      // These changes stay uncommitted, so the checkpoint has to record more than the last commit
      // holds.
      changeAtRandom(repo, random, 6);
      const terminal = terminalIn(repo.folder);
      const [own, recorded] = [usersOwn(), notIgnored()];
      const { n } = await terminal.save();
      changeAtRandom(repo, random, 8);
      const [before, visibleBefore] = [onDisk(repo.folder), notIgnored()];

      // A refusal is an expected outcome here, so the error is taken as a value. It must then have
      // left every file as it was.
      const result = await terminal.revert(n).catch((error: Error) => error);
      if (result instanceof Error) {
        outcomes.refused++;
        expect(result.message, `seed ${seed}`).toMatch(/^Nothing was reverted/);
        expect(onDisk(repo.folder), `seed ${seed}`).toEqual(before);
        continue;
      }
      outcomes.reverted++;
      const after = onDisk(repo.folder);
      // `toMatchObject` allows further files, since ignored ones may stay. The loop below checks
      // those.
      expect(after, `seed ${seed}`).toMatchObject(recorded);
      // All other files that are still there were not written to, and are ignored by the earlier or the present rules.
      const visibleAfter = notIgnored();
      for (const path of Object.keys(after).filter(other => !(other in recorded))) {
        expect(after[path], `seed ${seed}, ${path}`).toBe(before[path]);
        // A file that both sets of rules show, and that the checkpoint doesn't have, was created
        // since, so the revert should have removed it.
        expect(path in visibleBefore && path in visibleAfter, `seed ${seed}, ${path}`).toBe(false);
      }
      await terminal.revert(result.undo);
      expect(onDisk(repo.folder), `seed ${seed}`).toMatchObject(before);
      // The undo may leave additional files only if they are ignored. Each untracked file that git
      // shows now must have been there before the revert.
      const untracked = repo.git('ls-files', '-z', '--others', '--exclude-standard').split('\0').filter(Boolean);
      expect(Object.keys(before), `seed ${seed}`).toEqual(expect.arrayContaining(untracked));
      expect(usersOwn(), `seed ${seed}`).toEqual(own);
    }
    // Refusals pass the checks above easily. If most seeds ended in one, the test would say little
    // about reverting.
    expect(outcomes.reverted).toBeGreaterThan(outcomes.refused);
  },
);

test('an ignored file that a revert overwrites is restored by the undo', async () => {
  const repo = localRepository({});
  repo.write({ 'notes.txt': 'then', 'out/a': 'then' });
  const terminal = terminalIn(repo.folder);
  await terminal.save();
  remove(repo, 'out');
  // Both paths were visible at the checkpoint and are ignored now, and `out` has turned from a
  // folder into a file. The undo has to hold their present contents although git's rules would
  // leave them out.
  repo.write({ '.gitignore': 'notes.txt\nout\n', 'notes.txt': 'now', out: 'a file now' });
  const before = onDisk(repo.folder);
  const { undo } = await terminal.revert(1);
  expect([repo.read('notes.txt'), repo.read('out/a')]).toEqual(['then', 'then']);
  await terminal.revert(undo);
  expect(onDisk(repo.folder)).toEqual(before);
});

test.each(['ignored files', 'a repository'])('a folder with %s is not replaced by a file', async content => {
  const repo = localRepository({ '.gitignore': '.env\n', app: 'a file', other: 'then' });
  const terminal = terminalIn(repo.folder);
  await terminal.save();
  remove(repo, 'app');
  // The revert would have to replace the folder `app` with the file it was. What is put into it
  // below is in no checkpoint, so it would be lost.
  repo.write({ 'app/lib/main.js': 'x', other: 'now' });
  const nested = checkoutAt(join(repo.folder, 'app/lib'));
  if (content === 'ignored files') nested.write({ '.env': 'secret' });
  else {
    nested.git('init', '--quiet');
    nested.commit('Its own');
  }
  const before = onDisk(repo.folder);
  await expect(terminal.revert(1)).rejects.toThrow('Nothing was reverted, because app is a folder now');
  // Nothing is reverted in part: `other`, which could have been restored, also keeps its present
  // text.
  expect(onDisk(repo.folder)).toEqual(before);
});

test('nothing is deleted through a link, and a submodule is listed but left alone', async () => {
  const repo = localRepository({ 'sub/a': 'a' });
  const outside = checkoutAt(newFolder());
  outside.write({ keep: 'mine' });
  // At the checkpoint `place` is a link to a folder outside. Later it is a real folder with a file
  // of the same name as the one outside. If the link were restored before `place/keep` is deleted,
  // the deletion would go through it and hit the user's file.
  symlinkSync(outside.folder, join(repo.folder, 'place'));
  repo.git('init', '--quiet', 'module');
  const submodule = checkoutAt(join(repo.folder, 'module'));
  submodule.commit('One');
  const terminal = terminalIn(repo.folder);
  await terminal.save();
  remove(repo, 'place');
  repo.write({ 'place/keep': 'created' });
  submodule.commit('Two', { two: '2' });
  expect((await terminal.changes(1)).files.map(({ status, path }) => status + path)).toEqual([
    'Mmodule',
    'Dplace',
    'Aplace/keep',
  ]);
  // Restored is the link, removed is `place/keep`. The submodule is in neither count, although it
  // is listed as modified above.
  expect(await terminal.revert(1)).toEqual({ restored: 1, removed: 1, undo: 2 });
  expect([outside.read('keep'), submodule.read('two')]).toEqual(['mine', '2']);
});

/** From version 2.53 on, git reports a repository without a commit a second time. The test's own git may be older. */
const AS_NEWER_GIT = `#!/bin/bash
PATH=\${PATH#*:} exec git "$@" 2> >(sed "/^error: .* does not have a commit/{p;s/error: \\('.*'\\).*/error: unable to index file \\1/;}" >&2)
`;

test('repositories without a commit are left alone, and prevent neither a checkpoint nor a revert', async () => {
  const repo = localRepository({ 'tracked/a': '1', app: 'a file' });
  const programs = newFolder();
  writeFileSync(join(programs, 'git'), AS_NEWER_GIT, { mode: 0o755 });
  // The wrapper's folder comes first in PATH. The script cuts off that first entry before it calls
  // git, and so reaches the real one instead of itself.
  vi.stubEnv('PATH', `${programs}:${process.env['PATH']}`);
  // The outer repository already tracks `tracked/a`, so this file must still be saved and restored
  // although its folder is now a repository of its own.
  repo.git('init', '--quiet', 'tracked');
  const newRepository = (path: string) => {
    repo.git('init', '--quiet', path);
    repo.write({ [`${path}/file`]: 'x' });
  };
  newRepository('a');
  checkoutAt(join(repo.folder, 'a')).commit('With a commit, of which git warns');
  newRepository('early');
  const terminal = terminalIn(repo.folder);
  await terminal.save();
  // Without its .git, `early` looks like a plain folder created since the checkpoint. Its file
  // must stay all the same, because the checkpoint could not record it.
  remove(repo, 'early/.git');
  remove(repo, 'app');
  // The name with an apostrophe matters because git's message puts the path in single quotes.
  // `app` was a file at the checkpoint and is now a repository, which is neither replaced nor a
  // reason to refuse.
  for (const path of ['new/one', "new/it's", 'app']) newRepository(path);
  repo.write({ 'tracked/a': '2', 'new/beside': 'x' });
  // Restored is `tracked/a`, removed is `new/beside`, which lies next to the new repositories but
  // in none of them.
  expect(await terminal.revert(1)).toEqual({ restored: 1, removed: 1, undo: 2 });
  expect(repo.read('tracked/a')).toBe('1');
  for (const path of ['early', 'new/one', "new/it's", 'app']) expect(repo.read(`${path}/file`)).toBe('x');
});

test('files outside a sparse checkout, and line ends that git would refuse, cause no failure', async () => {
  const repo = localRepository({ 'in/a': '1', 'out/b': '1', 'out/c': '1' });
  repo.git('sparse-checkout', 'set', 'in');
  // With these two settings, `git add` would refuse the file `dos`, because its CRLF line ends
  // would not come back on a checkout.
  repo.git('config', 'core.autocrlf', 'input');
  repo.git('config', 'core.safecrlf', 'true');
  const [then, now] = [
    { 'in/a': 'then', 'out/b': 'then', 'out/new': 'then' },
    { 'in/a': 'now', 'out/b': 'now', 'out/new': 'now' },
  ];
  repo.write({ ...then, dos: 'line\r\n' });
  const terminal = terminalIn(repo.folder);
  await terminal.save();
  repo.write(now);
  const contents = () => Object.keys(now).map(repo.read);
  // The three files are those in `now`. `dos` has not changed, so it isn't counted.
  expect(await terminal.revert(1)).toEqual({ restored: 3, removed: 0, undo: 2 });
  expect(contents()).toEqual(['then', 'then', 'then']);
  await terminal.revert(2);
  expect(contents()).toEqual(['now', 'now', 'now']);
  // `out/c` is in the commit but was not on disk at the checkpoint, so neither revert may create
  // it.
  expect(existsSync(join(repo.folder, 'out/c'))).toBe(false);
});

test('a file that was ignored at the checkpoint stays, even if the rule that ignored it is gone', async () => {
  const repo = localRepository({ '.gitignore': '.env\n', 'app/a': '1' });
  repo.write({ 'app/.env': 'secret' });
  const terminal = terminalIn(join(repo.folder, 'app'));
  await terminal.save();
  // Without the rule, `app/.env` is visible and missing from the checkpoint, just like `app/made`,
  // which really is new. Only the latter may be removed. The .gitignore lies above the linked
  // folder, so it isn't restored or counted.
  repo.write({ '.gitignore': '', 'app/made': 'since' });
  expect(await terminal.revert(1)).toEqual({ restored: 0, removed: 1, undo: 2 });
  expect(repo.read('app/.env')).toBe('secret');
});

test('files that a sparse checkout left out at the checkpoint are not deleted', async () => {
  const repo = localRepository({ 'in/a': '1', 'out/c': '1' });
  repo.git('sparse-checkout', 'set', 'in');
  const terminal = terminalIn(repo.folder);
  await terminal.save();
  // This brings `out/c` to the disk. It was not there at the checkpoint and so looks like a new
  // file, but it belongs to the commit.
  repo.git('sparse-checkout', 'disable');
  expect(await terminal.revert(1)).toEqual({ restored: 0, removed: 0, undo: 2 });
  expect(repo.read('out/c')).toBe('1');
});

test('files are restored by the rules of the checkpoint, and what a filter encrypts is never stored unencrypted', async () => {
  const repo = localRepository({ '.gitattributes': '*.key filter=turn\n*.bat eol=crlf\n' });
  repo.git('config', 'filter.turn.clean', 'echo sealed; tr a-z n-za-m');
  repo.git('config', 'filter.turn.smudge', 'sed 1d | tr a-z n-za-m');
  const files = { 'a.bat': 'a\r\nb\r\n', mixed: 'a\r\nb\n', 'a.key': 'secret\n' };
  repo.write(files);
  const terminal = terminalIn(repo.folder);
  await terminal.save();
  expect(repo.git('show', 'refs/quorvel/checkpoints/terminal-1/1:a.key')).toBe('sealed\nfrperg');

  for (const path of Object.keys(files)) remove(repo, path);
  // By these new rules `a.bat` would come back with plain LF, and `a.key` in its sealed form,
  // since no filter is named any more. The attributes of the checkpoint have to apply.
  repo.write({ 'a.bat': 'now', '.gitattributes': '* text eol=lf\n' });
  await terminal.revert(1);
  expect(Object.keys(files).map(repo.read)).toEqual(Object.values(files));
});

test('a file that an agent removes while git reads the folder causes no failure', async () => {
  const repo = localRepository({ '.gitattributes': 'a filter=agent\n' });
  // Git runs this filter when it reads `a`, so `b.tmp` is gone before its turn comes. This makes
  // the race happen at each run.
  repo.git('config', 'filter.agent.clean', 'rm -f b.tmp; cat');
  repo.write({ a: 'a', 'b.tmp': 'b', c: 'c' });
  await terminalIn(repo.folder).save();
  expect(repo.git('ls-tree', '--name-only', 'refs/quorvel/checkpoints/terminal-1/1')).toBe('.gitattributes\na\nc');
});

test('a change of equal length in the same second as a git add is saved', async () => {
  const repo = localRepository({});
  repo.git('config', 'core.trustctime', 'false');
  // Size and time of `a` now match its entry in the index, so git compares the content only
  // because the index is not newer than the file. A copy of the index with a later time would hide
  // the change.
  const thatSecond = (path: string) => utimesSync(join(repo.folder, path), 1e9, 1e9);
  repo.write({ a: 'old' });
  thatSecond('a');
  repo.git('add', 'a');
  repo.write({ a: 'new' });
  thatSecond('a');
  thatSecond('.git/index');
  await terminalIn(repo.folder).save();
  expect(repo.git('show', 'refs/quorvel/checkpoints/terminal-1/1:a')).toBe('new');
});

test('twenty checkpoints are kept, even without a commit, and the oldest can still be restored', async () => {
  const repo = localRepository();
  const terminal = terminalIn(repo.folder);
  // The saves are started together, and still get the numbers 1 to 21 in the order of the calls.
  // The label's white space is collapsed to one line.
  const saved = await Promise.all(Array.from({ length: 21 }, () => terminal.save(' Two\n lines ')));
  expect(saved.at(-1)).toMatchObject({ n: 21, label: 'Two lines' });
  repo.write({ created: 'x' });
  await expect(terminal.revert(1)).rejects.toThrow('That checkpoint no longer exists.');
  // The undo, number 22, is one more than are kept, so the checkpoint being restored is itself the
  // next to go. It must not vanish before its files are back.
  expect(await terminal.revert(2)).toEqual({ restored: 0, removed: 1, undo: 22 });
  expect((await terminal.list())[0]).toMatchObject({ n: 22, label: 'Before revert to checkpoint 2' });
  expect(await terminal.clear()).toBe(20);
  // Once all are cleared, the numbers start again at 1.
  expect((await terminal.save()).n).toBe(1);
});

test('checkpoints cover only the linked subfolder, its task worktrees and the worktree in which they were made', async () => {
  const repo = localRepository({ 'web/a': 'then', 'api/a': 'then' });
  const linked = join(repo.folder, 'web');
  await terminalIn(linked).save();
  repo.write({ 'web/a': 'now', 'api/a': 'now', 'api/new': 'new' });
  await terminalIn(linked).revert(1);
  expect([repo.read('web/a'), repo.read('api/a'), existsSync(join(repo.folder, 'api/new'))]).toEqual(['then', 'now', true]);

  const worktree = `${repo.folder}-worktrees/WEB-7`;
  repo.git('worktree', 'add', '--quiet', worktree);
  // The numbers run on across the worktrees of a scope: 1 was the first save, 2 the undo of the
  // revert.
  expect((await terminalIn(worktree, linked).save()).n).toBe(3);
  await expect(terminalIn(worktree, linked).revert(1)).rejects.toThrow('That checkpoint was taken in another folder.');
  await terminalIn(worktree, linked, 'removed').save();
  // The folder of this scope is gone, but its checkpoints must still be found and deleted through
  // the linked project.
  repo.git('worktree', 'remove', worktree);
  expect(await terminalIn(worktree, linked, 'removed').clear()).toBe(1);
  expect(repo.git('for-each-ref', 'refs/quorvel/checkpoints/removed')).toBe('');
  await expect(terminalIn(join(repo.folder, 'api'), linked).save()).rejects.toThrow('only work inside a linked project folder.');
  // The scope becomes part of a ref's name, so one with path steps is refused.
  await expect(terminalIn(linked, linked, '../heads').save()).rejects.toThrow('Invalid checkpoint scope.');
});

test('a merge conflict outside the linked subfolder causes no failure', async () => {
  const repo = localRepository({ 'web/a': 'then', 'api/a': '' });
  repo.git('switch', '--quiet', '-c', 'theirs');
  repo.commit('Theirs', { 'api/a': 'theirs' });
  repo.git('switch', '--quiet', 'main');
  repo.commit('Ours', { 'api/a': 'ours' });
  // The conflict leaves unmerged entries in the index, from which git can't write a tree, although
  // they lie outside the linked folder.
  expect(() => repo.git('merge', 'theirs')).toThrow();
  const terminal = terminalIn(join(repo.folder, 'web'));
  await terminal.save();
  repo.write({ 'web/a': 'now' });
  await terminal.revert(1);
  // The conflict is still listed as before, so neither the save nor the revert has resolved it or
  // changed the user's index there.
  expect([repo.read('web/a'), repo.git('status', '--porcelain')]).toEqual(['then', 'UU api/a']);
});
