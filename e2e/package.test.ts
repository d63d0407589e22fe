// Updates a packaged build from one version to the next, with a feed on this computer.
import { createHash, createPublicKey, generateKeyPairSync, type KeyObject } from 'node:crypto';
import { copyFileSync, existsSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, beforeEach, afterEach, expect, test as anyTest } from 'vitest';
import type { Qv } from '../src/contract/channels.js';
import { buildPackage, nodeProblem } from '../dev/package/build.js';
import { writeFeed } from '../dev/package/sign.js';
import { newFolder } from '../dev/test-folder.js';
import { feedText, THIS_SYSTEM } from '../src/main/updates/feed.js';
import { sendSignal } from '../src/system/process-groups.js';
import { run } from '../src/system/run.js';
import { TestApp, until } from '../dev/test-app.js';

declare const qv: Qv;

/** Skips the test where no build can be made, and names the reason instead. */
const test = (name: string, run: () => Promise<void>) => {
  // Null means that a build can be made. Otherwise the test is skipped, with the problem in place
  // of its name.
  const problem = nodeProblem();
  anyTest.skipIf(problem !== null)(problem ?? name, run);
};

const root = fileURLToPath(new URL('..', import.meta.url));
/**
 * Signs the feeds of these tests. Its public half is built into both versions, which accept no
 * other signature.
 */
const ours = generateKeyPairSync('ed25519').privateKey;
const folder = newFolder();
let server: Server;
let old: string;
let next: string;
let feed = '';
/** Changes a build on its way to the app. */
let spoil: (build: Buffer) => Buffer = build => build;
/** The versions that have asked for the feed. */
const asked: string[] = [];

beforeAll(async () => {
  server = createServer((request, response) => {
    if (request.url !== '/feed.json') {
      const build = readFileSync(join(folder, basename(request.url!)));
      response.writeHead(200, { 'Content-Length': build.length });
      // The file is read again for each request, so `spoil` may change the buffer in place without
      // harm to the build on the disk.
      const sent = spoil(build);
      // The header has announced the full length. If `spoil` has cut the build short, the
      // connection is broken off after the part that was sent; a build of the right length ends
      // normally.
      response.write(sent, () => (sent.length < build.length ? response.destroy() : response.end()));
      return;
    }
    // The version is what follows the first slash of the user agent.
    asked.push(request.headers['user-agent']!.split('/')[1]!);
    response.end(feed);
  });
  await new Promise<void>(r => server.listen(0, '127.0.0.1', r));
  // The server has to listen before anything is built, because the address with its port goes into
  // the builds.
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/feed.json`;
  const updates = { feed: address, key: createPublicKey(ours) };
  [old, next] = await Promise.all(
    ['1.0.0', '1.1.0'].map(version => buildPackage({ root, folder, version, updates })) as [Promise<string>, Promise<string>],
  );
});
afterAll(() => void server?.close());

let app: TestApp;
let installed: string;
beforeEach(async () => {
  // Each test gets its own copy, since an update replaces the file. The space in its name puts the
  // quoting in the desktop entry to the test.
  const program = join(mkdtempSync(join(folder, 'installed-')), 'Quorvel app.run');
  copyFileSync(old, program);
  installed = program;
  asked.length = 0;
  // Without `XDG_CACHE_HOME` the app unpacks itself below `.cache` in its own folder, where the
  // tests look for it.
  app = await TestApp.prepare({
    program,
    env: { XDG_CACHE_HOME: undefined },
    settings: { signedIn: true, serverUrl: 'http://127.0.0.1:9' },
  });
});
afterEach(() => app.stop());

const offer = (build: string, key: KeyObject, notes = '') => {
  feed = readFileSync(writeFeed(build, notes, key), 'utf8');
};
const isNow = (build: string) => readFileSync(installed).equals(readFileSync(build));
/**
 * This and the next two look up the page at each call, because a page found earlier is gone after
 * a restart.
 */
const check = async () => (await app.page('/index.html')).evaluate(() => qv.update.check());
const state = async () => (await app.page('/index.html')).evaluate(() => qv.update.state());
const version = async () => (await app.page('/index.html')).evaluate(async () => (await qv.info()).version);

test('a build installs the next version when it ends, and nothing that is old, forged or damaged', async () => {
  const { privateKey: foreign } = generateKeyPairSync('ed25519');
  const bytes = readFileSync(next);
  const release = { file: basename(next), size: bytes.length, sha512: createHash('sha512').update(bytes).digest('base64') };
  // Properly signed, but older than the installed version, so the app must call itself current and
  // not go back.
  feed = feedText({ ...release, version: '0.9.0', system: THIS_SYSTEM, notes: '' }, ours);
  await app.restart();
  expect(await version()).toBe('1.0.0');
  expect(await check()).toEqual({ result: 'current', version: '1.0.0' });

  offer(next, foreign);
  expect(await check()).toMatchObject({ result: 'error', error: 'The update feed is not signed by the maker of this build.' });
  // A feed with a foreign signature must not even start a download.
  expect((await state()).status).toBe('idle');

  offer(next, ours, '<ul><li>Faster</li></ul>');
  // The first kind sends half of the build. The second flips one bit of the byte at 1,000,000, so
  // the size stays right and only the hash can tell.
  const damage: [typeof spoil, RegExp][] = [
    [build => build.subarray(0, build.length / 2), /^The update could not be downloaded: .+\.$/],
    [build => build.fill(build[1_000_000]! ^ 1, 1_000_000, 1_000_001), /^The downloaded update is damaged/],
  ];
  for (const [how, error] of damage) {
    spoil = how;
    // `check` answers when the download begins. Whether it fails is seen in the state later.
    expect(await check()).toEqual({ result: 'updating', version: '1.1.0' });
    await until('the failure', async () => (await state()).status === 'error');
    expect((await state()).error).toMatch(error);
  }
  app.process.kill();
  // Installing happens as the app ends, so the file may be compared only after that.
  await app.ended();
  expect(isNow(old)).toBe(true);

  spoil = build => build;
  await app.restart(); // it looks for updates by itself
  await until('the update', async () => (await state()).status === 'ready');
  expect(await state()).toEqual({ status: 'ready', version: '1.1.0', percent: 100, notes: '- Faster', error: null });
  // Ready means downloaded, not installed: the file changes only when the app ends.
  expect(isNow(old)).toBe(true);
  app.process.kill();
  await app.ended();
  expect(isNow(next)).toBe(true);
  // No temporary file may stay behind beside the installed one.
  expect(readdirSync(join(installed, '..'))).toEqual([basename(installed)]);

  await app.restart();
  expect(await version()).toBe('1.1.0');
  await expect.poll(() => readdirSync(join(app.folder, '.cache/quorvel'))).toHaveLength(1); // the unpacked old build was deleted

  // Some of the unpacked files are deleted, as a cache cleaner does.
  app.process.kill();
  await app.ended();
  const cache = join(app.folder, '.cache/quorvel');
  // The folder is still there but incomplete, so its mere existence must not be enough for the app
  // to use it.
  rmSync(join(cache, readdirSync(cache)[0]!, 'ui/out/index.html'));
  await app.restart();
  expect(await version()).toBe('1.1.0');
});

test('a build brings its native modules, and the licences of all that is bundled', async () => {
  // The feed outlives a test. This withdraws what the last one offered.
  feed = '';
  await app.restart();
  const page = await app.page('/index.html');
  const output = await page.evaluate(async () => {
    let text = '';
    // Both listeners are set before the terminal is created, so that neither early output nor its
    // end is missed.
    qv.terminal.onData(({ data }) => (text += data));
    const ended = new Promise(resolve => qv.terminal.onExit(resolve));
    const { id } = await qv.terminal.create({ toolId: 'bash', cols: 91, rows: 17 });
    qv.terminal.write(id, 'stty size; exit\n');
    await ended;
    return text;
  });
  // `stty size` prints rows before columns, so 91 columns and 17 rows become "17 91". This shows
  // that the size has reached a real terminal.
  expect(output).toContain('17 91');

  const cache = join(app.folder, '.cache/quorvel');
  const unpacked = join(cache, readdirSync(cache)[0]!);
  // The query makes SQLite really work, and 6 * 7 gives the 42 below. The keyring module is only
  // loaded, so no keyring is touched.
  const script = `
    const { DatabaseSync } = require('@photostructure/sqlite');
    console.log(new DatabaseSync(':memory:').prepare('SELECT 6 * 7 AS n').get().n, typeof require('@napi-rs/keyring').AsyncEntry);`;
  // Uses the Node.js that comes with the build, and its folder as the working directory, from
  // which `require` in a script given with `-e` looks for modules.
  const loaded = await run(join(unpacked, 'node'), ['--input-type=commonjs', '-e', script], { cwd: unpacked, env: app.env });
  expect(loaded.stdout.trim(), loaded.stderr).toBe('42 function');

  for (const [file, ...parts] of [
    ['LICENSE.node', 'Copyright Node.js contributors'],
    ['build/app/main/.vite/license.md', '\n## undici - '],
    ['ui/out/.vite/license.md', '\n## react - ', '\n## @fontsource-variable/inter\n\nCopyright'],
  ] as const)
    for (const part of parts) expect(readFileSync(join(unpacked, file), 'utf8')).toContain(part);
});

test('an app that runs from its sources is not mistaken for the build whose terminal it was started in', async () => {
  // `APPIMAGE` as it would be inherited from another packaged program whose terminal the app was
  // started in.
  const other = await TestApp.start({ env: { APPIMAGE: '/opt/editor.run' } });
  try {
    const entry = join(other.folder, 'share/applications/quorvel.desktop');
    await until('the desktop entry', () => existsSync(entry));
    // The entry must start the program that runs the sources, not the file named in the inherited
    // variable.
    expect(readFileSync(entry, 'utf8')).toContain(`Exec=${process.execPath} `);
  } finally {
    await other.stop();
  }
});

/** The processes that run from the unpacked builds of this test. */
const running = () =>
  readdirSync('/proc')
    .filter(entry => /^\d+$/.test(entry))
    .filter(pid => {
      try {
        // The link names the program that a process runs. Reading it throws for a process that has
        // ended since the listing.
        return readlinkSync(`/proc/${pid}/exe`).startsWith(join(app.folder, '.cache'));
      } catch {
        return false; // ended, or a part of the kernel
      }
    })
    .map(Number);

test('"Restart now" ends the app and starts the new version; links reach the file wherever it is', async () => {
  offer(next, ours);
  await app.restart();
  await until('the update', async () => (await state()).status === 'ready');
  await expect.poll(() => app.asked('xdg-mime')).toBe('default quorvel.desktop x-scheme-handler/quorvel\n');
  const entry = readFileSync(join(app.folder, 'share/applications/quorvel.desktop'), 'utf8');
  // The quotes keep the path with its space in one piece, and `%U` is where the desktop puts the
  // link.
  expect(entry).toContain(`\nExec="${installed}" %U\n`);

  // `void` keeps the test from waiting for an answer, as the app may end before it could give one.
  await (await app.page('/index.html')).evaluate(() => void qv.update.install());
  expect(await app.ended()).toBe(0);
  expect(isNow(next)).toBe(true);
  // The new version is not a child of this test. That it runs is seen by its own request for the
  // feed; `asked` was emptied before the test.
  await until('the new version', () => asked.includes('1.1.0'));
  // The app started these processes itself, so they are found by their program and ended here,
  // before the clean-up.
  for (const pid of running()) sendSignal(pid, 'SIGTERM');
  await until('its end', () => running().length === 0);
});
