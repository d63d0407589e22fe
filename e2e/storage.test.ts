// The report on the disk space of a data folder that is too big to be measured completely.
import { linkSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Qv } from '../src/contract/channels.js';
import { TestApp } from '../dev/test-app.js';

declare const qv: Qv;

/** Each group is one file with a thousand names, which is faster to write. */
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

test('the report on 300,000 files ends at its time limit, and the app answers meanwhile', async () => {
  const page = await app.page('/index.html');
  await page.getByRole('navigation', { name: 'Views' }).waitFor();
  const { partial, took, longestWait } = await page.evaluate(async () => {
    const started = performance.now();
    const report = qv.storage.usage(true);
    const walk = { ended: false };
    void report.finally(() => (walk.ended = true));
    let longest = 0;
    while (!walk.ended) {
      const asked = performance.now();
      await qv.info();
      longest = Math.max(longest, performance.now() - asked);
    }
    return { partial: (await report).app.userData.partial, took: performance.now() - started, longestWait: longest };
  });
  expect(partial).toBe(true);
  // If measuring blocked the app, one question would wait for nearly all of that time, however fast the computer is.
  expect(longestWait).toBeLessThan(took / 2);
});
