// The spreadsheet with 2,000 tasks loaded: how smoothly it scrolls, how soon a typed letter shows, what memory it takes.
import type { Page } from 'playwright-core';
import { timeOfKey } from './keys.js';
import { quantile, type BenchRow } from './row.js';

const TASKS = 2000;
const TIMES = 5;
/** Pixels a second, a wheel turned fast: about a hundred new rows. */
const SPEED = 3000;
const SECONDS = 3;
const WORD = 'spreadsheet';
const MB = 1e6;

const areaOf = (page: Page) => page.locator('div:has(> div > table)');
const wait = (page: Page, ms: number) => page.evaluate(time => new Promise(r => setTimeout(r, time)), ms);

/** All tasks, as a user gets them. */
async function loadAll(page: Page): Promise<void> {
  const more = page.getByRole('button', { name: 'Load more' });
  const rows = async () => Number(await page.getByRole('table').getAttribute('aria-rowcount'));
  for (let loaded = await rows(); loaded < TASKS;) {
    await areaOf(page).evaluate(area => area.scrollTo({ top: area.scrollHeight }));
    await more.click();
    while ((await rows()) === loaded) await wait(page, 10);
    loaded = await rows();
  }
}

/** Frames a second. The page gets to draw one only when the last is on its way to the screen, so none is counted that nobody sees. */
async function scroll(page: Page): Promise<number> {
  await areaOf(page).evaluate(area => area.scrollTo({ top: 0 }));
  await wait(page, 300);
  const { x, y, width, height } = (await areaOf(page).boundingBox())!;
  const counter = await page.evaluateHandle(() => {
    const from = performance.now();
    const count = { frames: 0, stop: () => (count.frames / (performance.now() - from)) * 1000 };
    const next = () => {
      count.frames++;
      requestAnimationFrame(next);
    };
    requestAnimationFrame(next);
    return count;
  });
  const session = await page.context().newCDPSession(page);
  await session.send('Input.synthesizeScrollGesture', {
    x: x + width / 2,
    y: y + height / 2,
    yDistance: -SPEED * SECONDS,
    speed: SPEED,
    gestureSourceType: 'mouse',
    preventFling: true,
  });
  const rate = await counter.evaluate(count => count.stop());
  await session.detach();
  return rate;
}

async function type(page: Page): Promise<number[]> {
  const times: number[] = [];
  await page.getByRole('button', { name: 'Edit Title' }).nth(10).click();
  await page.keyboard.press('Delete');
  for (let i = 1; i <= WORD.length; i++)
    times.push(await timeOfKey(page, WORD[i - 1]!, 'td input[aria-label="Title"]', WORD.slice(0, i)));
  await page.keyboard.press('Escape');
  return times;
}

/** In the running app, whose memory `memory` tells in bytes. */
export async function benchSheet(page: Page, memory: () => Promise<number>): Promise<BenchRow[]> {
  const session = await page.context().newCDPSession(page);
  const held = async () => {
    await session.send('HeapProfiler.collectGarbage'); // else it depends on when the browser does so
    await wait(page, 500);
    return memory();
  };
  await page.getByRole('button', { name: 'Tasks', exact: true }).click();
  await page.getByRole('combobox', { name: 'Group by' }).click();
  await page.getByRole('option', { name: 'None' }).click();
  await wait(page, 1000);
  const before = await held();
  await page.getByRole('radio', { name: 'Spreadsheet view' }).click();
  await page.getByRole('columnheader', { name: 'Estimate' }).waitFor();
  await loadAll(page);
  const rates: number[] = [];
  for (let i = 0; i < TIMES; i++) rates.push(await scroll(page));
  const typing = await type(page);
  const grown = (await held()) - before;
  return [
    { name: 'Scrolling 2,000 tasks in the spreadsheet', unit: 'frames/s', app: quantile(rates), limit: { least: 50 } },
    { name: 'A letter typed into a cell of it', unit: 'ms', app: quantile(typing), limit: { most: 50 } },
    { name: 'Memory that it takes', unit: 'MB', app: grown / MB, limit: { most: 150 } },
  ];
}
