// How soon the workbench answers a key, in the running app and with a project of 2,000 tasks.
import type { Page } from 'playwright-core';
import { quantile, type BenchRow } from './row.js';
import { timeOfKey } from './keys.js';
import { benchSheet } from './sheet.js';
import { benchWiki } from './wiki.js';
import { withSignedInPage } from './signed-in-page.js';
import { startStandIn } from '../server/stand-in.js';

const TASKS = 2000;
const TIMES = 20;

const row = (name: string, times: number[], limit: number): BenchRow => ({
  name,
  unit: 'ms',
  app: quantile(times),
  limit: { most: limit },
});

async function timePalette(page: Page): Promise<BenchRow[]> {
  const [opening, finding]: [number[], number[]] = [[], []];
  const first = '[role="dialog"] [role="option"]';
  for (let i = 0; i < TIMES; i++) {
    opening.push(await timeOfKey(page, 'Control+k', first, 'Go to Home'));
    finding.push(await timeOfKey(page, 'k', first, 'Go to My Work'));
    await page.keyboard.press('Escape');
    await page.locator(first).first().waitFor({ state: 'detached' });
  }
  return [row('Opening the command palette', opening, 100), row('The first result of a key in it', finding, 100)];
}

async function timeTabs(page: Page): Promise<BenchRow[]> {
  const times: number[] = [];
  const shown = '[role="tab"][aria-selected="true"]';
  await page.keyboard.press('b');
  await page.locator(shown, { hasText: 'Board' }).waitFor();
  for (let i = 0; i < TIMES; i++)
    times.push(await timeOfKey(page, 't', shown, 'Tasks'), await timeOfKey(page, 'b', shown, 'Board'));
  return [row('Switching between two open tabs', times, 50)];
}

export async function benchWorkbench(): Promise<BenchRow[]> {
  const server = await startStandIn({ kind: 'desktop', sample: true });
  server.grow('tasks', TASKS);
  return withSignedInPage(server, async page => {
    await page.getByRole('textbox', { name: 'Message' }).blur();
    await page.keyboard.press('t');
    await page.getByRole('tab', { name: 'Tasks' }).waitFor();
    const rows = [...(await timePalette(page)), ...(await timeTabs(page)), ...(await benchSheet(page))];
    return [...rows, await benchWiki(page, server)];
  });
}
