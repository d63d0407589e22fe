// The workbench's page comes back when its process dies.
import { readFile, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { run } from '../src/system/run.js';
import { sleep } from '../src/system/signal.js';
import { until } from './app.js';
import { app, desktop } from './signed-in.js';

const log = () => readFile(join(app.dataDir, 'logs/main.log'), 'utf8').catch(() => '');

const serverIsLeftAlone = () =>
  until('the calls of the start to end', async () => {
    desktop.clearLog();
    await sleep(1500);
    return desktop.log().length === 0;
  });

test('a crashed workbench loads again, but not over and over', async () => {
  const crash = async (times: number) => {
    const page = await app.page('/index.html');
    await page.getByText('Ann Lee').first().waitFor();
    await serverIsLeftAlone(); // or a last call of this page would pass for one of the next
    const target = await page.context().newCDPSession(page);
    void target.send('Page.crash').catch(() => {});
    await until('the log', async () => (await log()).match(/\[render-process-gone\] crashed exitCode=/g)?.length === times);
    await app.forgetPages();
  };
  await crash(1);
  await crash(2); // so it had come back
  desktop.clearLog();
  await sleep(1000); // a page that came back would call the server
  expect(desktop.log()).toEqual([]);
});

test('the log tells of the process for graphics, and of the browser, with which the app ends', async () => {
  const findGpu = async () => parseInt((await run('pgrep', ['-f', `type=gpu-process.*${app.dataDir}/browser`])).out);
  process.kill(await until('the process for graphics', findGpu), 'SIGSEGV');
  await until('the first line', async () => (await log()).includes('[child-process-gone] GPU crashed exitCode='));
  const browser = (await readlink(join(app.dataDir, 'browser/SingletonLock'))).split('-').at(-1);
  process.kill(Number(browser), 'SIGKILL');
  expect(await app.ended()).toBe(1);
  expect(await log()).toContain('[child-process-gone] browser SIGKILL ');
});
