// The workbench's page comes back when its process dies.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startStandIn } from '../dev/server/stand-in.js';
import { prepareSignedIn } from '../dev/sessions.js';
import { TestApp, until } from './app.js';

test('a crashed workbench loads again, but not over and over', async () => {
  const server = await startStandIn({ kind: 'desktop' });
  const app = await TestApp.prepare();
  try {
    await prepareSignedIn(app.dataDir, server.url);
    await app.restart();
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
    server.clearLog();
    await new Promise(r => setTimeout(r, 1000));
    expect(server.log()).toEqual([]);
  } finally {
    await app.stop();
    await server.close();
  }
});
