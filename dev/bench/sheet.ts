// The spreadsheet with 2,000 tasks loaded: how smoothly it scrolls, how soon a typed letter shows, what memory it takes.
import type { Page } from 'playwright-core';
import { heapOf } from './heap.js';
import { timeOfKey } from './keys.js';
import { quantile, type BenchRow } from './row.js';
import { scrollingRate } from './scrolling.js';

const TASKS = 2000;
const TIMES = 5;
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

async function type(page: Page): Promise<number[]> {
  const times: number[] = [];
  await page.getByRole('button', { name: 'Edit Title' }).nth(10).click();
  await page.keyboard.press('Delete');
  for (let i = 1; i <= WORD.length; i++)
    times.push(await timeOfKey(page, WORD[i - 1]!, 'td input[aria-label="Title"]', WORD.slice(0, i)));
  await page.keyboard.press('Escape');
  return times;
}

export async function benchSheet(page: Page): Promise<BenchRow[]> {
  await page.getByRole('button', { name: 'Tasks', exact: true }).click();
  await page.getByRole('combobox', { name: 'Group by' }).click();
  await page.getByRole('option', { name: 'None' }).click();
  await wait(page, 1000);
  const before = await heapOf(page);
  await page.getByRole('radio', { name: 'Spreadsheet view' }).click();
  await page.getByRole('columnheader', { name: 'Estimate' }).waitFor();
  await loadAll(page);
  const rates: number[] = [];
  for (let i = 0; i < TIMES; i++) rates.push(await scrollingRate(areaOf(page)));
  const typing = await type(page);
  const grown = (await heapOf(page)) - before;
  return [
    { name: 'Scrolling 2,000 tasks in the spreadsheet', unit: 'frames/s', app: quantile(rates), limit: { least: 50 } },
    { name: 'A letter typed into a cell of it', unit: 'ms', app: quantile(typing), limit: { most: 50 } },
    { name: 'Memory that it takes', unit: 'MB', app: grown / MB, limit: { most: 150 } },
  ];
}
