// The workbench's page comes back when its process dies.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sleep } from '../src/system/signal.js';
import { until } from './app.js';
import { app, desktop } from './signed-in.js';

test('a crashed workbench loads again, but not over and over', async () => {
  const log = () => readFile(join(app.dataDir, 'logs/main.log'), 'utf8').catch(() => '');
  const crash = async (times: number) => {
    const page = await app.page('/index.html');
    await page.getByText('Ann Lee').first().waitFor();
    const target = await page.context().newCDPSession(page);
    void target.send('Page.crash').catch(() => {});
    await until('the log', async () => (await log()).match(/\[render-process-gone\] crashed exitCode=/g)?.length === times);
    await app.forgetPages();
  };
  await crash(1);
  await crash(2); // so it had come back
  desktop.clearLog();
  await sleep(1000);
  expect(desktop.log()).toEqual([]);
});
