// The question before the app quits, with real windows and real running processes.
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type * as QuitGuardModule from '../src/main/lifecycle/quit-guard.js';
import type * as OneWindowModule from '../src/main/windows/one-window.js';
import type * as RunModule from '../src/system/run.js';
import { until } from '../dev/test-app.js';
import { TestPlatform } from '../dev/test-platform.js';

/**
 * Before each test, a fresh app gets the built guard, one window and three sleep processes: two
 * stand for terminals and one for a chat. The guard learns of them through callbacks over two
 * arrays, and the stop callbacks empty these while they kill. The tests then close the window or
 * quit through the platform, with a fake zenity program giving the user's answer. The outcome is
 * read from outside: how the app ended, how many questions zenity logged and which of the pids
 * still live.
 */
const MODULE = pathToFileURL('build/src/main/lifecycle/quit-guard.js').href;
const WINDOW_MODULE = pathToFileURL('build/src/main/windows/one-window.js').href;
const RUN_MODULE = pathToFileURL('build/src/system/run.js').href;
let app: TestPlatform;
let pids: number[];

beforeEach(async () => {
  app = await TestPlatform.start();
  pids = await app.run(
    async (platform, log, url, windowUrl) => {
      // Built from a string, so that the tool which transforms the test files can't rewrite this
      // import. Node's own import then loads the module where the function runs.
      const load = new Function('url', 'return import(url)') as <Module>(url: string) => Promise<Module>;
      const { installQuitGuard } = await load<typeof QuitGuardModule>(url);
      const { OneWindow } = await load<typeof OneWindowModule>(windowUrl);
      const { spawn } = process.getBuiltinModule('node:child_process');
      const start = () => spawn('sleep', ['1000']);
      const [terminals, chats] = [[start(), start()], [start()]];
      // Taken before any stop callback runs, since those callbacks empty both arrays and the tests
      // still have to look for the processes afterwards.
      const pids = [...terminals, ...chats].map(child => child.pid!);
      const workbench = new OneWindow();
      const window = await workbench.open(() => platform.windows.open({ page: '/index.html' }));
      const guard = installQuitGuard({
        app: platform.app,
        dialogs: platform.dialogs,
        getWindow: workbench.get,
        views: platform.views,
        runningChatCount: () => chats.length,
        busyTerminals: () => Promise.resolve(terminals.map(({ pid }, i) => ({ id: pid!, name: ['claude', 'npm test'][i]! }))),
        // Stays 1 even after the chats and terminals are stopped, so a guard that asked twice for
        // one close would still have a reason to do so.
        unfinishedWork: () => 1,
        // Emptying the array in the same step kills each child once and brings the count that the
        // guard reads to 0.
        stopAllChats: () => void chats.splice(0).forEach(child => child.kill()),
        killAllTerminals: () => void terminals.splice(0).forEach(child => child.kill()),
      });
      window.onClosing(() => guard.mayClose(window));
      // Closing the last window thus leads to a quit, which passes the guard a second time.
      platform.app.onWindowsClosed(() => void platform.app.quit());
      return pids;
    },
    MODULE,
    WINDOW_MODULE,
  );
});
afterEach(() => app.stop());

function alive(): number {
  return pids.filter(pid => {
    try {
      // Signal 0 sends nothing and only checks that the process exists. If it doesn't, the call
      // throws and the pid is not counted.
      return process.kill(pid, 0);
    } catch {
      return false;
    }
  }).length;
}
/**
 * The promise is dropped inside the app, so this returns while the question may still be open. The
 * same holds for close.
 */
const quit = () => app.run(platform => void platform.app.quit());
const close = () => app.run(platform => void platform.windows.all()[0]!.close());
/**
 * Splitting gives one piece more than there are matches: two logged questions make three pieces,
 * so 2.
 */
const questions = async () => (await app.asked('zenity')).split('--warning').length - 1;

/** Keeps the box open until the returned function is called with the button to press. */
async function heldBox(): Promise<(button: string) => Promise<void>> {
  const answer = join(app.folder, 'held');
  // The replaced program logs its arguments as before, then waits until the answer file has
  // content and prints it.
  await writeFile(
    join(app.folder, 'bin/zenity'),
    `#!/bin/sh\necho "$*" >> '${app.folder}/zenity.log'\nuntil [ -s '${answer}' ]; do sleep 0.02; done\ncat '${answer}'\n`,
  );
  // The file stays, so a box opened after this gets the same answer at once.
  return button => writeFile(answer, button);
}

test('a cancelled quit stops nothing, a confirmed one everything', async () => {
  await app.run(platform => platform.app.quit()); // returns once the user has answered
  const asked = await app.asked('zenity');
  // The numbers come from the callbacks given to the guard: one chat, two named terminals and the
  // fixed 1 of unfinished work.
  for (const text of [
    'Quit Quorvel?',
    'Quitting will stop:\n1 Home chat turn still answering\n2 terminals with a running process (claude, npm test)\n1 commit, push or upload not finished yet',
    '--ok-label=Cancel --extra-button=Quit anyway',
  ])
    expect(asked).toContain(text);
  expect(alive()).toBe(3);

  await app.answer('zenity', 'Quit anyway');
  await quit();
  expect(await app.ended()).toBe(0);
  expect([await questions(), alive()]).toEqual([2, 0]);
});

test('closing the window asks once, ends the work and, with the last window, the app', async () => {
  await app.run(platform => platform.windows.all()[0]!.close());
  expect(await app.asked('zenity')).toContain('Close the window?\n\nClosing the window will stop:\n1 Home');
  expect(alive()).toBe(3);
  await app.answer('zenity', 'Close anyway');
  await close();
  expect(await app.ended()).toBe(0);
  // One question for the cancelled close and one for the confirmed close. The quit that follows
  // the last window must not add a third.
  expect([await questions(), alive()]).toEqual([2, 0]);
});

test.each([
  ['Close anyway', 0],
  ['Cancel', 3],
] as const)('a second request to quit opens the question again, and the app waits for its answer: %s', async (button, left) => {
  const press = await heldBox();
  await close();
  await until('the question', async () => (await questions()) === 1);
  for (const askAgain of [close, quit]) {
    const before = await questions();
    // Every try sends the request again and then counts, until the number exceeds the one taken
    // just before. Close and quit must each bring the question back while the first is unanswered.
    await expect.poll(async () => (await askAgain(), questions())).toBeGreaterThan(before);
  }
  await press(button);
  if (left === 0) expect(await app.ended()).toBe(0);
  else expect(await app.run(platform => platform.windows.all().length)).toBe(1);
  // Even the request to quit repeats the question about the window, as that one is still open.
  expect(await app.asked('zenity')).not.toContain('Quit Quorvel?');
  expect(alive()).toBe(left);
});

test('a forced quit, as for an update, asks nothing and leaves no process running', async () => {
  await app.run(async (_platform, _log, url) => {
    const load = new Function('url', 'return import(url)') as (url: string) => Promise<typeof RunModule>;
    void (await load(url)).run('sleep', ['200']); // a program for which the app still waits, such as a hung fetch
  }, RUN_MODULE);
  // Without this wait the quit could come before the program has started, and the last check would
  // prove nothing.
  await expect.poll(() => app.processes()).toContain('sleep 200 ');
  await app.run(platform => void platform.app.quit({ force: true }));
  expect(await app.ended()).toBe(0);
  expect([await questions(), alive()]).toEqual([0, 0]);
  await expect.poll(() => app.processes()).not.toContain('sleep 200 ');
});
