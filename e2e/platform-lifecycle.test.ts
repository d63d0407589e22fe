// How the app ends, and that it can always be started again.
import { cp, open, readFile, readlink, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test } from 'vitest';
import { portFile } from '../dev/pages.js';
import { newFolder } from '../dev/test-folder.js';
import { findBrowser } from '../src/platform/chromium/find.js';
import { run } from '../src/system/run.js';
import { TestApp, until } from '../dev/test-app.js';
import { TestPlatform } from '../dev/test-platform.js';

/**
 * The helpers below read this variable when they are called, so a test has to fill it first. It is
 * not reset between tests: those with a `TestApp` of their own leave the previous instance in it,
 * and `stop` is then called on that one again.
 */
let app: TestPlatform | undefined;
afterEach(() => app?.stop());

/** Processes that name the test's folder: the browser and all that belongs to it. */
const left = async () => (await run('pgrep', ['-af', `user-data-dir=${app!.dataDir}/browser`])).stdout.trim();
/**
 * pgrep compares the pattern with whole command lines and prints nothing when none matches, so the
 * empty text, not the exit status, is what ends the wait.
 */
const gone = () => until('the end of the browser', async () => (await left()) === '');

const openWindow = () => app!.run(async p => void (await p.windows.open({ page: '/index.html' })));

test('the main process killed: the browser ends, and the next start works, even if the programs that it asks hang', async () => {
  app = await TestPlatform.start();
  app.process.kill('SIGKILL');
  await gone();
  for (const program of ['ps', 'gtk-query-settings', 'gsettings', 'locale'])
    await writeFile(join(app.folder, 'bin', program), '#!/bin/sh\nexec sleep 300\n', { mode: 0o755 });
  // Chromium's lock is a symbolic link that points to no file: its target is the host name and the
  // process id, joined by a dash, here process 1 on the host tower. `force` covers the case that
  // the lock is already gone.
  const lock = join(app.dataDir, 'browser/SingletonLock');
  await rm(lock, { force: true });
  await symlink('tower-1', lock); // as if the browser had crashed, too
  await app.restart();
  await openWindow();
  app.process.kill('SIGKILL');
  await gone();
});

test('of several launches at once, one replaces a stale lock, and the others pass their arguments to it', async () => {
  app = await TestPlatform.start();
  app.process.kill('SIGKILL');
  await gone();
  // Otherwise the word "started" from the first start would count in the matches below.
  app.output = '';
  const launches = ['a', 'b', 'c'].map(name => app!.launch(name));
  await until('them to agree', () => /started/.test(app!.output) && app!.output.match(/has our arguments/g)?.length === 2);
  await until('two of them to end', () => launches.filter(launch => launch.exitCode === 0).length === 2);
  expect(app.output.match(/started/g)).toHaveLength(1);
  // The winner still runs, so its exit code is null. It has to become `app.process`, or `app`
  // would go on holding the process killed above and not this one.
  app.process = launches.find(l => l.exitCode === null)!;
});

test('while the app is open on another computer with the same home folder, the user is asked first', async () => {
  app = await TestPlatform.prepare({ settings: {} });
  const note = join(app.dataDir, 'instance.computer');
  await writeFile(note, '{"id":"another","name":"tower"}');
  await app.answer('zenity', 'Quit');
  expect((await app.launchAgain()).output).not.toContain('started');
  expect(await app.asked('zenity')).toContain('Quorvel is open on tower');

  await app.answer('zenity', 'Open here');
  await app.restart();
  app.process.kill();
  await app.ended();
  expect(existsSync(note)).toBe(false);
});

test('a launch that was killed while it took the lock does not block the next one', async () => {
  app = await TestPlatform.prepare({ settings: {} });
  await writeFile(join(app.dataDir, 'instance.claim'), '');
  await app.restart();
  await openWindow();
});

test('the browser killed: the app stops its child processes, offers to start again and exits with 1', async () => {
  app = await TestPlatform.start();
  await openWindow();
  // Replaced, so that no new process appears and the output shows when it would have been called:
  // the pattern below wants it right after the notice of quitting.
  await app.run(p => void (p.app.startAgain = () => console.log('starts again')));
  // zenity prints the label of an extra button but nothing for its OK button, so empty output
  // means Start again.
  await app.answer('zenity', ''); // OK
  // Host names may contain dashes, so the process id is what follows the last one: "my-pc-4711"
  // gives "4711".
  const pid = (await readlink(join(app.dataDir, 'browser/SingletonLock'))).split('-').at(-1);
  process.kill(Number(pid), 'SIGKILL');
  expect(await app.ended()).toBe(1);
  expect(app.output).toMatch(/will quit\s+starts again/);
  expect(await app.asked('zenity')).toContain('--ok-label=Start again --extra-button=Quit');
  await gone();
  await app.restart();
  await openWindow();
});

test('the first window closed while the app is still starting: the app ends without a message', async () => {
  // Opening a named pipe to read blocks until someone opens it to write. What reads the
  // certificates at this path therefore hangs, and the app stays in the middle of its start for as
  // long as the test wants.
  const slow = join(newFolder(), 'certificates');
  await run('mkfifo', [slow]);
  const whole = await TestApp.prepare({ env: { SSL_CERT_FILE: slow } });
  onTestFinished(() => whole.stop());
  await whole.restart();
  const [port] = (await readFile(portFile(whole.dataDir), 'utf8')).split('\n');
  const ask = (path: string) => fetch(`http://127.0.0.1:${port}/json/${path}`);
  const id = await until('the window', async () => {
    const targets = (await (await ask('list')).json()) as { id: string; url: string }[];
    return targets.find(({ url }) => url.endsWith('/signin.html'))?.id;
  });
  await ask(`close/${id}`);
  await until('the window to go', async () => !(await whole.windows().catch((): string[] => [])).includes('/signin.html'));
  const pipe = await open(slow, 'r+'); // opening it this way does not wait for a reader
  await rm(slow); // some builds of Node.js read the file a second time, and would wait again
  // With the last writer gone the reader meets the end of the file, and the start goes on, now
  // without its window.
  await pipe.close();
  expect(await whole.ended()).toBe(0);
  expect(whole.output).not.toContain('The browser opens no window');
  expect(await whole.asked('zenity')).toBe('');
});

test('a missing interface is reported, and shown once it is there', async () => {
  app = await TestPlatform.start(); // installs it
  app.process.kill();
  await app.ended();
  const ui = join(app.folder, 'ui');
  await app.restart(`--ui=${ui}`);
  await app.run(async (p, log) => {
    const w = await p.windows.open({ page: '/index.html' });
    w.onLoadFailed(e => e.mainFrame && !e.aborted && log.push(new URL(e.url).pathname));
  });
  // `pop` removes what it returns, so a failure is counted once, and the empty log at the end
  // proves that none came in addition.
  const failure = () => until('the failure', () => app!.run((_, log) => log.pop()));
  const reload = () => app!.run(p => p.windows.all()[0]!.reload());
  expect(await failure()).toBe('/index.html');
  void reload(); // the second load replaces the first, which is no failure
  await reload();
  expect(await failure()).toBe('/index.html');
  await cp('dev/platform-ui', ui, { recursive: true });
  await reload();
  await (await app.page('/index.html')).getByText('Help').waitFor();
  expect(await app.run((_, log) => log)).toEqual([]);
});

test('where there is no terminal, a box quotes the browser that refuses to start', async () => {
  const browser = join(newFolder(), 'browser');
  const words = '[1:1:0101/1.1:FATAL:zygote_host.cc:128] No usable sandbox!\n#0 0x55 base::debug';
  await writeFile(browser, `#!/bin/sh\necho '${words}' >&2\nexit 1\n`, { mode: 0o755 });
  const whole = await TestApp.prepare({ env: { QV_BROWSER: browser } });
  onTestFinished(() => whole.stop());
  expect((await whole.launchAgain()).code).toBe(1);
  expect((await whole.asked('zenity')).replaceAll('\n', ' ')).toContain('It said: "No usable sandbox!"'); // the box wraps its lines
});

test('a browser from a snap moves the profile to where it may write, and keeps it there and in a new home folder', async () => {
  // The loop below changes this very object before each restart, so it must stay the one that
  // `start` was given.
  const env: Record<string, string> = {};
  app = await TestPlatform.start({ env });
  const openPage = async () => {
    await openWindow();
    return app!.page('/index.html');
  };
  await (await openPage()).evaluate(() => localStorage.setItem('draft', 'kept'));

  // Behaves like a confined browser: with a profile outside `snap/chromium/common` it prints the
  // lock error and exits with 21; otherwise it becomes the real browser through `exec`, which
  // keeps the process id.
  const snap = `#!/bin/sh
case "$*" in
  *--user-data-dir=$HOME/snap/chromium/common/*) exec '${findBrowser()}' "$@" ;;
  *) echo 'Failed to create SingletonLock: Permission denied (13)' >&2; exit 21 ;;
esac
`;
  const link = join(app.folder, 'bin/chromium');
  await writeFile(join(app.folder, 'bin/snap'), snap, { mode: 0o755 });
  await symlink('snap', link);
  const profile = join(app.dataDir, 'browser');
  // Three runs: the confined browser makes the profile move, the ordinary one has to find it at
  // the new place, and the confined one comes back to a link that has been broken in between.
  for (const browser of [link, findBrowser(), link]) {
    app.process.kill();
    await app.ended();
    // True just in the third round, since `env` still holds the browser of the round before. The
    // link is bent from this home folder to `/home/before`, as if the folder had been copied from
    // there, and the data must be found again.
    if (env['QV_BROWSER'] === findBrowser()) {
      await rm(portFile(app.dataDir));
      const place = await readlink(profile);
      await rm(profile);
      await symlink(place.replace(app.folder, '/home/before'), profile);
    }
    env['QV_BROWSER'] = browser;
    await app.restart();
    const page = await openPage();
    expect(await page.evaluate(() => localStorage.getItem('draft'))).toBe('kept');
    expect(await realpath(profile)).toContain(join(app.folder, 'snap/chromium/common/'));
  }
});

test('closing the last window is reported, and the app runs on until it quits', async () => {
  app = await TestPlatform.start();
  await app.run((p, log) => void p.app.onWindowsClosed(() => log.push('closed')));
  await openWindow();
  await app.run(p => p.windows.all()[0]!.close());
  await until('the word of it', () => app!.run((_, log) => log.includes('closed')));
  await openWindow();

  // a guard may hold the app back
  await app.run(p => {
    // The guard removes itself and then answers false, so it refuses the first attempt, and the
    // second one, below, goes through.
    const off = p.app.onBeforeQuit(async () => (off(), false));
    return p.app.quit();
  });
  expect(app.process.exitCode).toBe(null);
  await app.run(p => void p.app.quit());
  expect(await app.ended()).toBe(0);
  expect(app.output).toContain('will quit');
  await gone();
});

test('a second launch passes its arguments on; one that comes while the app ends waits and starts', async () => {
  app = await TestPlatform.start();
  const second = await app.launchAgain('quorvel://task/QV-12');
  expect(second).toMatchObject({ code: 0, output: expect.stringContaining('has our arguments') });
  expect(await app.run((_, log) => JSON.stringify(log))).toContain('quorvel://task/QV-12');

  await app.run(p => {
    p.app.onWillQuit(() => new Promise(r => setTimeout(r, 1000)));
    // Started from a timer, so that this call gets its answer before the app begins to end; the
    // extra second then leaves time for `restart` to come in the middle of it.
    setTimeout(() => void p.app.quit());
  });
  await app.restart();
  await openWindow();
});

test.each([
  ['no browser', { QV_BROWSER: '/nowhere/chromium' }],
  ['a program that is none', { QV_BROWSER: '/bin/true' }],
  ['one without installed web apps', { QV_BROWSER_ARGS: '--enable-features=None' }],
])('%s: one sentence says what to install', async (_, env) => {
  app = await TestPlatform.prepare({ env });
  const { code, output } = await app.launchAgain();
  expect(code).toBe(1);
  expect(output.trim().split('\n')).toHaveLength(1);
  expect(output).toMatch(/Install|no browser at/);
  await gone();
});

test('a browser that cannot embed pages is detected with the first window', async () => {
  // These arguments replace the usual ones of the tests, so the debugging port has to be asked for
  // again; 0 lets the browser choose a free one.
  app = await TestPlatform.start({ env: { QV_BROWSER_ARGS: '--remote-debugging-port=0 --disable-features=ControlledFrame' } });
  void openWindow().catch(() => {});
  expect(await app.ended()).toBe(1);
  expect(app.output).toContain('Install a current Chromium');
});
