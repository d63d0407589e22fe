// The disk report of a data folder that has grown too big to be measured whole.
import { linkSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Qv } from '../src/contract/channels.js';
import { TestApp } from './app.js';

declare const qv: Qv;

/** Each group is one file under a thousand names, which is quicker to write. */
function addFiles(folder: string, groups: number): void {
  for (let group = 0; group < groups; group++) {
    const at = join(folder, String(group));
    mkdirSync(at, { recursive: true });
    writeFileSync(join(at, '0'), 'x');
    for (let i = 1; i < 1000; i++) linkSync(join(at, '0'), join(at, String(i)));
  }
}

let app: TestApp;
beforeAll(async () => {
  app = await TestApp.prepare({ settings: { signedIn: true, serverUrl: 'http://127.0.0.1:9' } });
  addFiles(join(app.dataDir, 'agent-tasks'), 300);
  await app.restart();
});
afterAll(() => app?.stop());

test('the report of 300,000 files ends at its limit, and the app answers meanwhile', async () => {
  const page = await app.page('/index.html');
  const report = page.evaluate(async () => {
    const started = performance.now();
    const { userData } = (await qv.storage.usage(true)).app;
    return { partial: userData.partial, took: performance.now() - started };
  });
  let worst = 0;
  let ended = false;
  void report.finally(() => (ended = true));
  for (const view of ['Inbox', 'Wiki', 'Inbox', 'Wiki']) {
    await page.getByRole('navigation').getByRole('button', { name: view }).click();
    await page.getByRole('tab', { name: view, selected: true }).waitFor();
    worst = Math.max(
      worst,
      await page.evaluate(async () => {
        const asked = performance.now();
        await qv.info();
        return performance.now() - asked;
      }),
    );
  }
  expect(ended).toBe(false);
  expect(worst).toBeLessThan(1000);
  const { partial, took } = await report;
  expect(partial).toBe(true);
  expect(took).toBeLessThan(15_000);
});
