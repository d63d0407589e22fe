/*
 * Tests the search for repositories with real git commands in new folders, so the results depend
 * on how the installed git behaves. The helpers build small repositories, and the tests then
 * compare what the app's functions report about them. Only ssh is replaced, by a script placed
 * first in the path. Tests that change the environment restore it when they finish.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { newFolder, writeFiles } from '../../../dev/test-folder.js';
import { githubOf } from './github/remote.js';
import { repositoriesBelow, repository } from './repository.js';
import { readStatus } from './status.js';

function git(folder: string, ...args: string[]): void {
  // Commits need a name and an address even where the machine has none set. Git by default refuses
  // to clone a submodule from a local path, which the last option allows.
  const identity = ['-c', 'user.name=Ann', '-c', 'user.email=ann@quorvel.test', '-c', 'protocol.file.allow=always'];
  execFileSync('git', [...identity, ...args], { cwd: folder, stdio: 'pipe' });
}

/** A repository with one commit. */
function newRepository(folder: string, branch = 'main'): string {
  mkdirSync(folder, { recursive: true });
  git(folder, 'init', '-q', '-b', branch);
  git(folder, 'commit', '-q', '--allow-empty', '-m', 'Start');
  return folder;
}

test('the repository is found for a checkout, its worktree and a submodule, and none for a folder outside', async () => {
  const folder = newFolder();
  const main = newRepository(join(folder, 'shop'));
  const library = newRepository(join(folder, 'library'));
  mkdirSync(join(main, 'src'));
  git(main, 'worktree', 'add', '-q', '../shop-task', '-b', 'task');
  git(main, 'submodule', 'add', '-q', library, 'parts');

  const plain = { defaultBranch: 'main', github: null, remoteUrl: null };
  expect(await repository(join(main, 'src'))).toEqual({ ...plain, root: main, mainRoot: main });
  const worktree = join(folder, 'shop-task');
  // Both checkouts share the git folder `shop/.git`, whose parent is the main root.
  expect(await repository(worktree)).toEqual({ ...plain, root: worktree, mainRoot: main });
  const parts = join(main, 'parts');
  // A submodule's git folder is `shop/.git/modules/parts`. Its last part is not `.git`, so the
  // submodule counts as its own main checkout.
  expect(await repository(parts)).toMatchObject({ root: parts, mainRoot: parts, remoteUrl: library });
  // The empty string and null end the search before git is started, as does the folder that does
  // not exist.
  for (const none of [folder, join(folder, 'gone'), '', null]) expect(await repository(none)).toBeNull();
});

test('reading a repository starts none of its programs, not even those of a repository hidden among its files', async () => {
  const folder = newFolder();
  const ran = join(folder, 'ran');
  // Leaves the file `ran` behind when it is started, which is how the test notices a run.
  const program = join(writeFiles(folder, { 'watcher.sh': `#!/bin/sh\ntouch '${ran}'\n` }), 'watcher.sh');
  chmodSync(program, 0o755);
  const shop = newRepository(join(folder, 'shop'));
  const hidden = join(shop, 'fixtures');
  git(folder, 'init', '-q', '--bare', hidden);
  git(shop, 'config', 'core.fsmonitor', program);
  // These settings turn the bare repository into one with a working tree, so git started inside it
  // would use its settings, including the program.
  const settings = { 'core.fsmonitor': program, 'core.bare': 'false', 'core.worktree': shop };
  for (const [name, value] of Object.entries(settings)) git(hidden, '--git-dir=.', 'config', name, value);

  // The setting is still in the shop's config, but `runRaw` overrides it on the command line for
  // commands that only read.
  expect((await readStatus(shop, 'normal')).map(({ path }) => path)).toEqual(['fixtures/']);
  expect(await repository(hidden)).toBeNull();
  await expect(readStatus(hidden, 'normal')).rejects.toThrow('bare repository');
  expect(existsSync(ran)).toBe(false);

  git(shop, 'config', 'core.fsmonitor', 'true'); // git's own watcher
  const trace = join(folder, 'trace');
  // Set after the setup commands, so the trace holds only what `readStatus` starts. One start
  // event and no fsmonitor entry mean a single git process without a watcher.
  vi.stubEnv('GIT_TRACE2_EVENT', trace);
  onTestFinished(() => void vi.unstubAllEnvs());
  await readStatus(shop, 'normal');
  expect(readFileSync(trace, 'utf8').match(/"event":"start"|"category":"fsmonitor"/g)).toEqual(['"event":"start"']);
});

test('the default branch is that of origin; without origin it is main, master or a branch without a task', async () => {
  const folder = newFolder();
  const branchOf = async (path: string) => (await repository(path))?.defaultBranch;
  const origin = newRepository(join(folder, 'origin'), 'develop');
  git(folder, 'clone', '-q', 'origin', 'clone');
  // A local `main` must not win over `develop`, to which origin's HEAD points in the clone.
  git(join(folder, 'clone'), 'branch', 'main');
  expect(await branchOf(join(folder, 'clone'))).toBe('develop');
  expect(await branchOf(origin)).toBe('develop');
  git(origin, 'switch', '-q', '-c', 'ABC-12-login');
  // The task branch is checked out, but its name is filtered out, which leaves `develop` as the
  // only candidate.
  expect(await branchOf(origin)).toBe('develop');
  git(origin, 'branch', 'master');
  expect(await branchOf(origin)).toBe('master');
  // `main` is looked for before `master`, so it wins although both exist.
  git(origin, 'branch', 'main');
  expect(await branchOf(origin)).toBe('main');
});

test.each([
  ['git@github.com:acme/shop.git', 'acme/shop'],
  ['ssh://git@github.com/acme/shop', 'acme/shop'],
  ['ssh://git@ssh.github.com:443/acme/shop.git', 'acme/shop'],
  ['git@github.com:443/shop.git', '443/shop'],
  ['https://GitHub.com/Acme/shop.js.GIT/', 'Acme/shop.js'],
  ['https://github.com/acme/shop/tree', undefined],
  ['https://notgithub.com/acme/shop', undefined],
  ['https://gitlab.example/acme/shop', undefined],
  ['git@github-work:acme/shop.git', 'acme/shop'],
  ['ssh://git@github-work/acme/shop', 'acme/shop'],
  ['git@gitlab-work:acme/shop.git', undefined],
  ['C:/acme/shop', undefined],
])('%s is %s', async (url, name) => {
  const bin = newFolder();
  // Called as `ssh -G github-work`, so `$2` is the host name and the answer is `github.com`;
  // `gitlab-work` becomes `gitlab.com`. The host name is on the second line, so the pattern must
  // match at the start of any line.
  writeFiles(bin, { ssh: '#!/bin/sh\necho "user git\nhostname ${2%-work}.com"' }); // like the user's ssh settings
  chmodSync(join(bin, 'ssh'), 0o755);
  vi.stubEnv('PATH', `${bin}:${process.env['PATH']}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const github = await githubOf(url);
  expect(github ? `${github.owner}/${github.repo}` : undefined).toBe(name);
});

test('repositories directly below a folder are listed once each, among the first forty folders', async () => {
  const folder = newFolder();
  const main = newRepository(join(folder, 'shop'));
  // The worktree lies beside the checkout but has the same main root, so the two make one entry,
  // whichever is read first.
  git(main, 'worktree', 'add', '-q', '../a-task', '-b', 'task');
  // `deep` has no `.git` of its own, and the search does not go further down.
  newRepository(join(folder, 'deep/inside'));
  // A link is not a directory to `readdir`, so the repository behind it is left out.
  symlinkSync(newRepository(join(newFolder(), 'linked')), join(folder, 'link'));
  expect(await repositoriesBelow(folder)).toEqual([{ root: main, remoteUrl: null }]);

  const many = newFolder();
  // Five more than the limit, which counts folders before it is known whether they are
  // repositories. They need no commit to be found.
  for (let i = 0; i < 45; i++) git(many, 'init', '-q', `r${i}`);
  expect(await repositoriesBelow(many)).toHaveLength(40);
  expect(await repositoriesBelow(join(many, 'gone'))).toEqual([]);
});
