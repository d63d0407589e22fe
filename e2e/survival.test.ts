// One failure after the other in the middle of a day's work: nothing that was saved is lost, and no program runs on unnoticed.
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { run } from '../src/system/run.js';
import { sleep } from '../src/system/signal.js';
import { clickAway } from '../dev/test-app.js';
import * as day from './days-work.js';
import { logIn } from './log-in.js';
import { app, button, desktop, findWorkbench, model, openTabs, page, startAppAgain } from './signed-in.js';
import { panes, shows } from './terminal.js';

/** How long the server is unreachable. */
const OUTAGE_MS = Number(process.env['QV_TEST_OUTAGE_MS'] ?? 3000);
const SLOW = { timeout: 60_000 };

day.withSampleProject();

/** Agents, in a terminal or behind the chat, and the programs that they or the user have started. */
const workers = async () => (await app.processes()).filter(command => /claude |sleep 7001|npm run dev/.test(command));
const savedSettings = () => readFile(join(app.dataDir, 'settings.json'), 'utf8');

/** Starts a command in a terminal that keeps running, and a chat turn that waits for the model. */
async function getBusy(words: string): Promise<void> {
  await button('New terminal').click();
  await shows(/[$#]$/);
  await panes().locator('textarea').focus();
  await page.keyboard.type('sleep 7001\n');
  await day.showScreen('Home');
  model.on(words, { say: `Busy with: ${words}` }, { wait: 600_000 });
  const box = page.getByRole('textbox', { name: 'Message', exact: true });
  await box.fill(words);
  await box.press('Enter');
  await page.getByText(`Busy with: ${words}`).waitFor(SLOW);
  await expect.poll(workers).toContain('sleep 7001 ');
}

async function expectWorkIsBack(): Promise<void> {
  expect(await openTabs()).toContainEqual(expect.stringContaining(day.TITLE));
  await day.showScreen('Home');
  await page.getByRole('complementary', { name: 'Threads' }).getByText(day.REQUEST).waitFor();
}

async function crashPage(): Promise<void> {
  await getBusy('Think until the crash');
  const before = await workers();
  const target = await page.context().newCDPSession(page);
  void target.send('Page.crash').catch(() => {});
  await expect.poll(async () => (await workers()).filter(command => before.includes(command)), SLOW).toEqual([]);
  await app.forgetPages();
  await findWorkbench();
}

async function killMainProcess(): Promise<void> {
  await getBusy('Think until the kill');
  app.process.kill('SIGKILL');
  await expect.poll(() => app.processes(), SLOW).toEqual([]);
  await startAppAgain();
}

async function loseServer(): Promise<void> {
  desktop.fail({ path: '/**' }, 'drop');
  await day.showScreen('Tasks');
  await page
    .getByRole('button', { name: /^(Try again|Retry)$/ })
    .first()
    .waitFor(SLOW);
  await sleep(OUTAGE_MS);
  desktop.clearRules();
  await page
    .getByRole('button', { name: /^(Try again|Retry)$/ })
    .first()
    .click();
  await page.getByRole('tabpanel').getByText(day.TITLE).filter({ visible: true }).last().waitFor();
}

async function endSession(): Promise<void> {
  await getBusy('Think until the sign-in ends');
  const answer = join(app.folder, 'zenity.answer');
  await rm(answer, { force: true });
  await run('mkfifo', [answer]); // the question stays open until something is written there
  desktop.endSessions();
  await page.evaluate(() => void window.qv.api({ path: '/settings/api/my-profile', source: 'qd' }));
  await expect.poll(() => app.asked('zenity')).toContain('Your session ended. Sign in again now?');
  expect(await workers(), 'the work goes on until the user has answered').toContain('sleep 7001 ');
  await writeFile(answer, 'Sign in now');
  await rm(answer);
  const signIn = await app.page('/signin.html');
  await signIn.getByText('Your session ended. Please sign in again.').waitFor();
  await expect.poll(workers, SLOW).toEqual([]);
  await clickAway(signIn.getByRole('button', { name: 'Trouble signing in?' }));
  await logIn(app, desktop, 'ann.lee@quorvel.test');
  await findWorkbench();
}

/** With a file size limit of 0, the main process can create files but write nothing into them, as on a full disk. */
async function fillDisk(): Promise<void> {
  const limit = await run('prlimit', [`--pid=${app.process.pid}`, '--fsize=0:']);
  expect(limit.ok).toBe(true);
  const saved = await savedSettings();
  await page.evaluate(() => window.qv.setNotifications(false));
  await page.getByText('Your latest changes are not saved.').waitFor();
  await button('Dismiss').click();
  await day.handToSelfForQa();
  await day.quit();
  expect(await savedSettings()).toBe(saved);
  await startAppAgain();
}

test('the work survives a crash, a kill, an outage, the end of the sign-in and a full disk', { timeout: 600_000 }, async () => {
  await day.askChatForTask();
  await day.startAgent();
  await day.letAgentWork();
  await crashPage();
  await expectWorkIsBack();
  await day.reviewAndCommit();
  await killMainProcess();
  await expectWorkIsBack();
  await loseServer();
  await day.openPullRequest();
  await endSession();
  await expectWorkIsBack();
  await fillDisk();
  await expectWorkIsBack();
  await day.merge();
});
