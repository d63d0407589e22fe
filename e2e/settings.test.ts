// What remains of the settings when something goes wrong while they are written. Uses the built module in plain Node.
import { spawn } from 'node:child_process';
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { beforeEach, expect, test } from 'vitest';
import { newFolder } from '../dev/test-folder.js';
import { sleep } from '../src/system/signal.js';
import { run } from '../src/system/run.js';
import { TestApp } from '../dev/test-app.js';

/**
 * This text comes before each script, so `settings`, `readFileSync` and `writeSync` are in scope
 * there. The module's path is resolved against the working directory, so the tests must run from
 * the folder that holds `build`.
 */
const PREPARE = `
  import { readFileSync, writeSync } from 'node:fs';
  import { openSettings } from '${pathToFileURL('build/src/main/settings.js').href}';
  const settings = openSettings(process.env.FILE);
`;
const node = (script: string) => ['--input-type=module', '--eval', PREPARE + script];

let folder: string;
beforeEach(() => {
  folder = newFolder();
});

test('after each of 100 kills while they are written, the file has the last value or the one before it', async () => {
  // The number is written synchronously before `set`, so the test knows of it even if the kill
  // comes during that call. Each child goes on from the number in the file.
  const writeForEver = node(`
    for (let n = settings.get('n') + 1; ; n++) {
      writeSync(1, n + '\\n');
      settings.set({ n, much: 'x'.repeat(100_000) });
    }`);
  // Ten lanes with ten kills each make the 100. Each lane has its own file, which its next child
  // inherits as the kill left it.
  const lane = async (name: number) => {
    const file = join(folder, `${name}.json`);
    await writeFile(file, '{"n":0}');
    for (let kill = 0; kill < 10; kill++) {
      const child = spawn(process.execPath, writeForEver, {
        env: { ...process.env, FILE: file },
        stdio: ['ignore', 'pipe', 'inherit'],
      });
      let told = '';
      child.stdout.setEncoding('utf8').on('data', (text: string) => (told += text));
      // The first output shows that the loop has begun. The random pause after it spreads the
      // kills over different moments of writing.
      await new Promise(r => child.stdout.once('data', r));
      await sleep(Math.random() * 30);
      child.kill('SIGKILL');
      // `close` comes only after the pipe has ended, so `told` is then complete.
      await new Promise(r => child.once('close', r));
      const last = Number(told.trimEnd().split('\n').at(-1));
      const { n } = JSON.parse(await readFile(file, 'utf8')) as { n: number };
      // If the child told 7 and then 8, the file may hold 8, or 7 if the kill came before 8 was in
      // place. A 6 would mean that a finished write was lost.
      expect([last, last - 1]).toContain(n);
    }
  };
  await Promise.all(Array.from({ length: 10 }, (_, i) => lane(i)));
});

// A limit on the size of files has the same effect as a full disk, and needs no special rights.
test.skipIf(process.platform === 'win32')(
  'a full disk leaves the old file intact, and the app continues with the values in memory',
  async () => {
    const file = join(folder, 'settings.json');
    await writeFile(file, '{"server":"old"}');
    const script = node(`
    settings.set({ server: 'new', much: 'x'.repeat(100_000) });
    writeSync(1, settings.get('server') + readFileSync(process.env.FILE, 'utf8'));
    settings.set({ much: undefined }); // now there is room`);
    // The limit counts small blocks, so 8 of them are far less than the 100,000 characters. It
    // survives `exec`. The second `sh` only fills `$0`, so that `"$@"` begins with Node.
    const { stdout, stderr } = await run('sh', ['-c', 'ulimit -f 8; exec "$@"', 'sh', process.execPath, ...script], {
      env: { FILE: file },
    });
    expect(stderr).toContain(`could not save ${file}`);
    expect(stdout).toBe('new{"server":"old"}');
    // The second `set` also saves the server's name, which had been only in memory since the first
    // one failed.
    expect(JSON.parse(await readFile(file, 'utf8'))).toEqual({ server: 'new' });
    expect(await readdir(folder)).toEqual(['settings.json']);
  },
);

test('a damaged file is kept under another name, and the app starts with defaults', async () => {
  const app = await TestApp.prepare();
  try {
    // The text breaks off inside a string, so it is not valid JSON. The default server on the
    // sign-in page shows that neither of its values was used.
    const half = '{ "signedIn": true, "serverUrl": "https://mine.exa';
    await mkdir(app.dataDir);
    await writeFile(join(app.dataDir, 'settings.json'), half);
    await app.restart();
    const page = await app.page('/signin.html');
    await page.getByText('cloud.quorvel.example').waitFor();
    const beside = (await readdir(app.dataDir)).find(name => name.startsWith('settings.json.unreadable'));
    await page.getByText(`The old settings are in ${join(app.dataDir, beside!)}`).waitFor();
    expect(await readFile(join(app.dataDir, beside!), 'utf8')).toBe(half);
  } finally {
    await app.stop();
  }
});
