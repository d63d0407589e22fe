// The workbench's page is restored when its process dies.
import { readFile, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { run } from '../src/system/run.js';
import { until } from '../dev/test-app.js';
import { app } from './signed-in.js';

/**
 * Gives an empty text while there is no log yet, so that callers can keep asking.
 */
const log = () => readFile(join(app.dataDir, 'logs/main.log'), 'utf8').catch(() => '');

test('a crashed workbench loads again', async () => {
  const page = await app.page('/index.html');
  const target = await page.context().newCDPSession(page);
  // Not awaited, as the page that should answer is the one that dies. The `catch` keeps a failed
  // call from counting as an unhandled rejection.
  void target.send('Page.crash').catch(() => {});
  await until('the log', async () => (await log()).includes('[render-process-gone] crashed exitCode='));
  await app.forgetPages();
  await (await app.page('/index.html')).getByText('Ann Lee').first().waitFor();
});

test('the log names the crash of the graphics process, and that of the browser, which ends the app', async () => {
  // `parseInt` stops at the first line break, so of several processes the first is taken. It gives
  // NaN when `pgrep` finds none.
  const findGpu = async () => parseInt((await run('pgrep', ['-f', `type=gpu-process.*${app.dataDir}/browser`])).stdout);
  process.kill(await until('the process for graphics', findGpu), 'SIGSEGV');
  await until('the first line', async () => (await log()).includes('[child-process-gone] GPU crashed exitCode='));
  // Chromium makes this lock a symbolic link to the host name and process id. The host name may
  // contain hyphens, so only the last piece counts: `my-host-4242` gives 4242.
  const browser = (await readlink(join(app.dataDir, 'browser/SingletonLock'))).split('-').at(-1);
  process.kill(Number(browser), 'SIGKILL');
  expect(await app.ended()).toBe(1);
  expect(await log()).toContain('[child-process-gone] browser SIGKILL ');
});
