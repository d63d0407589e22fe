// npm run demo on a machine without a display.
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { delimiter, dirname, join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { CACHE, install } from '../dev/agents/tools.js';
import { newFolder, writeFiles } from '../dev/test-folder.js';
import { run } from '../src/system/run.js';

const folder = newFolder();
/**
 * Runs the built script, so the build has to come first. The cache folder is the real one, where
 * the agent tool is already installed, while the home folder is a temporary one. Values in `env`
 * replace these defaults.
 */
const demo = (args: string[], env: NodeJS.ProcessEnv = {}) =>
  run(process.execPath, ['build/dev/demo.js', ...args], {
    env: {
      DISPLAY: undefined,
      WAYLAND_DISPLAY: undefined,
      HOME: folder,
      XDG_CONFIG_HOME: undefined,
      XDG_DATA_HOME: undefined,
      XDG_CACHE_HOME: dirname(CACHE),
      ...env,
    },
  });

// Installed beforehand because the demo would otherwise report the installation on its output,
// which the first test expects to be empty. It may take up to five minutes.
beforeAll(() => install('claude'), 300_000);

test("saves a picture of the workbench and ends, without reading the user's git configuration", async () => {
  // The section header is never closed, so git stops with an error as soon as it reads this file.
  await writeFile(join(folder, '.gitconfig'), '[any git that reads this fails');
  const shot = join(folder, 'window.png');
  const dataDir = join(folder, 'data');
  const { code, stdout, stderr } = await demo(['--shot', shot, `--user-data-dir=${dataDir}`]);
  expect(stdout + stderr).toBe('');
  expect(code).toBe(0);
  const png = await readFile(shot);
  // A PNG has its width in the four bytes from offset 16, after the signature (8), the chunk's
  // length (4) and its type (4).
  expect(png.readUInt32BE(16)).toBeGreaterThan(1300); // the window without its borders
  expect(png.length).toBeGreaterThan(30_000); // an empty window is a tenth of that
  expect(await readdir(dataDir)).toContain('settings.json');
  await expect.poll(async () => (await run('pgrep', ['-f', `user-data-dir=${dataDir}`])).stdout).toBe('');
});

test("installs all packages, whatever the user's npm settings leave out or refuse, also when pnpm runs the command", async () => {
  const project = newFolder();
  // A small project whose packages are local folders. `compiler` is a development dependency that
  // demands a Node.js version nobody has, and `peer` is reached only as its peer dependency.
  writeFiles(project, {
    'dev/install.js': await readFile('dev/install.js', 'utf8'),
    'package.json': { type: 'module', devDependencies: { compiler: 'file:compiler' } },
    'compiler/package.json': {
      version: '1.0.0',
      engines: { node: '>=99' },
      peerDependencies: { peer: `file:${join(project, 'peer')}` },
    },
    'peer/package.json': { version: '1.0.0' },
  });
  const { PATH, QV_BROWSER } = process.env;
  const start = (program: string, args: string[], more: NodeJS.ProcessEnv = {}) =>
    run(program, args, { cwd: project, wholeEnv: { PATH, QV_BROWSER, HOME: project, ...more } });
  // The lock file is made before `.npmrc` exists, so that the settings there cannot shape it.
  expect(await start('npm', ['install', '--package-lock-only', '--offline'])).toMatchObject({ ok: true });
  // Each setting alone would spoil the install: the first leaves out `compiler`, the next two
  // leave out `peer`, and the last refuses the Node.js version. `NODE_ENV=production` below leaves
  // out development packages too.
  writeFiles(project, { '.npmrc': 'omit[]=dev\nomit[]=peer\nlegacy-peer-deps=true\nengine-strict=true\n' });
  const pnpm = process.execPath; // like pnpm's, this path leads to no script
  expect(await start('node', ['dev/install.js'], { NODE_ENV: 'production', npm_execpath: pnpm })).toMatchObject({ ok: true });
  expect(await readdir(join(project, 'node_modules'))).toEqual(expect.arrayContaining(['compiler', 'peer']));
});

test('continues when the agent tool cannot be installed although npm reports success, and deletes that install', async () => {
  const [bin, cache] = [join(folder, 'bin'), join(folder, 'cache')];
  await mkdir(bin);
  // This `npm` reports success and installs nothing. It is found before the real one because its
  // folder comes first in `PATH`.
  await writeFile(join(bin, 'npm'), '#!/bin/sh\nexit 0\n', { mode: 0o755 });
  const env = { PATH: bin + delimiter + process.env['PATH'], XDG_CACHE_HOME: cache };
  const { code, stdout, stderr } = await demo(['--shot', join(folder, 'without-agent.png')], env);
  expect([code, stderr]).toEqual([0, '']);
  // Exactly two lines are allowed, since `.` does not match a line break.
  expect(stdout).toMatch(/^Installing Claude Code .*\nClaude Code could not be installed, .*\n$/);
  expect(await readdir(join(cache, 'quorvel-agents'))).toEqual([]);
});

test('says how to get a picture when there is no display', async () => {
  const { code, stderr } = await demo([]);
  expect(code).toBe(1);
  expect(stderr).toMatch(/^There is no display.* npm run demo -- --shot quorvel\.png\n$/);
});
