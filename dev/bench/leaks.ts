// What stays behind when many terminals, previews and task tabs have been opened and closed.
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { TestApp, until } from '../test-app.js';
import { sleep } from '../../src/system/signal.js';
import { startStandIn } from '../server/stand-in.js';
import { prepareSignedIn } from '../sessions.js';
import { heapOf, heapOfNode } from './heap.js';
import { openFilesOf, processesOf } from './processes.js';
import type { BenchRow } from './row.js';

const ROUNDS = 100;
/** The lazy code loads, and the engine compiles what runs often: about 3 MB that are no leak. */
const WARM_UP_ROUNDS = 30;
/** Idle connections to the server, and the processes of closed views, end within this time. */
const SETTLE_MS = 7000;

async function chooseInPalette(page: Page, text: string, entry: string): Promise<void> {
  await page.keyboard.press('Control+k');
  await appears(page, '[role=dialog] input:focus');
  await page.keyboard.insertText(text);
  await appears(page, `[role=option][aria-selected=true]:has-text("${entry}")`);
  await page.keyboard.press('Enter');
}

// A waiting locator leaves its element's handle behind in the page, which would count as a leak; `count` leaves none.
const appears = (page: Page, selector: string) => until(selector, () => page.locator(selector).count());

/** Uses the keyboard, because a click on the X that follows another one within half a second closes no terminal. */
const closeTab = (page: Page) => page.locator('[aria-label="Open tabs"] [aria-selected=true]').press('Delete');

export async function benchLeaks(): Promise<BenchRow[]> {
  const server = await startStandIn({ kind: 'desktop' });
  let visits = 0;
  const site = createServer(({ url }, answer) => {
    if (url === '/seen') visits++;
    answer.writeHead(200, { 'content-type': 'text/html' }).end('<h1>Shop</h1><script>fetch("/seen")</script>');
  });
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const app = await TestApp.prepare({ env: { NODE_OPTIONS: '--inspect=127.0.0.1:0' } });
  try {
    await writeFile(join(app.folder, '.profile'), "PS1='ready> '\n");
    await prepareSignedIn(app.dataDir, server.url);
    await app.restart();
    const page = await app.page('/index.html');
    await page.getByRole('button', { name: /^Alpha/ }).waitFor();
    await page.evaluate(
      url => void (qvStored['qv.preview.lastUrl'] = JSON.stringify({ 'p-alpha': url })),
      `http://127.0.0.1:${(site.address() as AddressInfo).port}/`,
    );

    async function openAndCloseEach(): Promise<void> {
      await chooseInPalette(page, 'New terminal', 'New terminal');
      await appears(page, '.xterm-rows:has-text("ready>")');
      await closeTab(page);
      const before = visits;
      await chooseInPalette(page, 'Open preview', 'Open preview');
      await until('the preview', () => visits > before);
      await closeTab(page);
      await chooseInPalette(page, 'login', 'Fix login');
      await appears(page, 'button:has-text("Start agent")');
      await closeTab(page);
    }
    async function measure() {
      await sleep(SETTLE_MS);
      const main = app.process.pid!;
      return {
        page: (await heapOf(page)) / 1e6,
        main: (await heapOfNode(/ws:\S+/.exec(app.output)![0])) / 1e6,
        files: await openFilesOf(main),
        processes: (await processesOf(main)).length,
      };
    }

    for (let round = 0; round < WARM_UP_ROUNDS; round++) await openAndCloseEach();
    const first = await measure();
    for (let round = 0; round < ROUNDS; round++) await openAndCloseEach();
    const last = await measure();
    const row = (what: string, key: keyof typeof first, unit: string, limit: BenchRow['limit']): BenchRow => ({
      name: `${what} after ${ROUNDS} × 3 closed tabs`,
      unit,
      app: last[key],
      bare: first[key],
      limit,
    });
    return [
      row("The page's heap", 'page', 'MB', { mostTimes: 1.15 }),
      row("The main process's heap", 'main', 'MB', { mostTimes: 1.15 }),
      row('Its open files', 'files', '', { more: 0 }),
      row('Processes', 'processes', '', { more: 0 }),
    ];
  } finally {
    await app.stop();
    site.close();
    await server.close();
  }
}
