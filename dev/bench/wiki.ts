// How soon a very long wiki page shows its text.
import type { Page } from 'playwright-core';
import type { StandIn } from '../server/stand-in.js';
import { timeOfKey } from './keys.js';
import { quantile, type BenchRow } from './row.js';

const CHARACTERS = 200_000;
const TIMES = 5;
const CHAPTER = `<h2>Chapter</h2><p>${'Words with <b>weight</b>, a {{ variable }} and a <a data-docref="10">link</a>. '.repeat(10)}</p>
<table>${'<tr><td>One</td><td>Two</td><td>Three</td></tr>'.repeat(5)}</table>
<pre data-lang="typescript"><code>${'const total = lines.map(line => line.price);\n'.repeat(8)}</code></pre>`;

export async function benchWiki(page: Page, server: StandIn): Promise<BenchRow> {
  const long = server.world.wiki.pages.need(1);
  long.content = CHAPTER.repeat(Math.ceil(CHARACTERS / CHAPTER.length));
  await page.getByRole('button', { name: 'Wiki', exact: true }).click();
  const times: number[] = [];
  for (let i = 0; i < TIMES; i++) {
    await page.getByRole('region', { name: 'Favourites' }).getByRole('button', { name: long.title }).focus();
    times.push(await timeOfKey(page, 'Enter', '.wiki-body h2', 'Chapter'));
    await page.keyboard.press('Control+w');
    await page.locator('.wiki-body').waitFor({ state: 'detached' });
  }
  return { name: 'The text of a wiki page of 200,000 characters', unit: 'ms', app: quantile(times), limit: { most: 500 } };
}
