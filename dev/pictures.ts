// npm run pictures: starts the demo on a display of its own, goes through the README's tour, and saves its pictures in docs/.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { sleep } from '../src/system/signal.js';
import { install } from './agents/tools.js';
import { startDisplay } from './display.js';
import { AppPages, OPEN_TO_PAGES, until } from './pages.js';

const DEMO = fileURLToPath(new URL('demo.js', import.meta.url));
const DOCS = fileURLToPath(new URL('../../docs', import.meta.url));
const BUG = 'Totals are off by a cent';
const PATIENCE_MS = 90_000;

async function takeTour(page: Page): Promise<void> {
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).filter({ visible: true }).first();
  const showScreen = (name: string) => page.getByRole('navigation').getByRole('button', { name }).first().click();
  const showTab = (name: string) => page.getByRole('tablist', { name: 'Open tabs' }).getByRole('tab', { name }).last().click();
  const terminal = page.locator('.xterm:visible');

  async function save(name: string): Promise<void> {
    await page.mouse.move(0, 0);
    await page.waitForFunction(() => !document.querySelector('[aria-busy=true], [data-sonner-toast]'));
    await page.screenshot({ path: join(DOCS, `${name}.png`), animations: 'disabled' });
    console.log(`docs/${name}.png`);
  }

  const message = page.getByRole('textbox', { name: 'Message', exact: true });
  await page.getByText(BUG).first().waitFor(); // the projects have loaded, so the chat knows where a task belongs
  await message.fill('Add a task to greet our customers, due tomorrow');
  await message.press('Enter');
  await button(/^Worked for/).waitFor();
  await page.getByRole('region', { name: 'Live changes' }).getByRole('button', { name: 'Greet our customers' }).waitFor();
  await save('chat');

  await showScreen('Board');
  await page.getByRole('tabpanel').getByText(BUG).filter({ visible: true }).first().click();
  await page.getByText('Round once, at the end').waitFor();
  await save('board');
  await button('Open').click();
  await button('More agents').waitFor(); // the task's own agent is known now, and starts with one click
  await button('Start agent').click();
  await terminal.getByText('Do you want to make this edit').waitFor();
  await save('agent');

  await until(
    'the agent to finish',
    async () => {
      await showTab('Work #'); // the preview comes to the front when the agent opens it
      const screen = (await terminal.allInnerTexts()).join().replaceAll('\u00a0', ' ');
      if (screen.includes('Do you want to')) await terminal.locator('textarea').press('Enter');
      await sleep(500);
      return screen.includes('The rest is yours');
    },
    PATIENCE_MS,
  );
  await showTab(BUG);
  // The dialog opens with the changes that the section knows at that time.
  await page.getByRole('tabpanel').getByRole('region', { name: 'Git', exact: true }).getByText('1 uncommitted').waitFor();
  await button('Changes').click();
  await page.getByRole('dialog').getByRole('region', { name: 'invoice.js' }).getByText('Math').first().waitFor();
  await save('changes');
  await button('Close').click();

  await showScreen('Agent Board');
  await page.getByRole('radio', { name: 'Tasks' }).click();
  await page.locator('[data-session]').filter({ hasText: BUG }).first().waitFor();
  await save('agent-board');
}

await install('claude'); // otherwise it would be installed during the wait for the demo's window, which has a time limit
const display = await startDisplay();
if (!display) throw new Error('The pictures need Xvfb.');
const dataDir = await mkdtemp(join(tmpdir(), 'quorvel-pictures-'));
const demo = spawn(process.execPath, [DEMO, `--user-data-dir=${dataDir}`], {
  env: { ...process.env, DISPLAY: display.name, WAYLAND_DISPLAY: undefined, QV_BROWSER_ARGS: OPEN_TO_PAGES },
  stdio: ['ignore', 'ignore', 'inherit'],
});
const ended = once(demo, 'exit');
let pages: AppPages | undefined;
try {
  pages = await AppPages.connect(dataDir, demo);
  const page = await pages.page('/index.html');
  page.setDefaultTimeout(PATIENCE_MS);
  await takeTour(page);
} finally {
  await pages?.close();
  demo.kill();
  await ended;
  display.server.kill();
  await rm(dataDir, { recursive: true, force: true, maxRetries: 5 });
}
