// The app's home folder is on a file system that is really full. QV_TEST_FULL_DISK names a small one; ARCHITECTURE.md shows how.
import { appendFileSync, rmSync, statfsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import * as day from './days-work.js';
import { app, button, model, openTabs, page, startAppAgain } from './signed-in.js';
import { panes, shows } from './terminal.js';

const DISK = process.env['QV_TEST_FULL_DISK'];
if (!DISK || statfsSync(DISK).blocks * statfsSync(DISK).bsize > 2 ** 30)
  throw new Error('QV_TEST_FULL_DISK has to name a file system of at most 1 GB, which this test fills.');

day.withSampleProject();

/** Also fills whatever becomes free later. Returns a function that makes room again. */
function fillDisk(): () => void {
  const filler = join(app.folder, 'filler');
  function fill(): void {
    for (const size of [2 ** 20, 512]) {
      try {
        for (;;) appendFileSync(filler, Buffer.alloc(size, 1));
      } catch {
        // There is no room for another file of this size.
      }
    }
  }
  fill();
  const timer = setInterval(fill, 10);
  function makeRoom(): void {
    clearInterval(timer);
    rmSync(filler, { force: true });
  }
  onTestFinished(makeRoom);
  return makeRoom;
}

/** The reply is also read out to screen readers, so its text is in the page twice. */
const reply = (words: string) => page.getByRole('region', { name: 'Messages' }).getByText(`Heard: ${words}`);

async function chat(words: string): Promise<void> {
  await day.showScreen('Home');
  model.on(words, { say: `Heard: ${words}` });
  const box = page.getByRole('textbox', { name: 'Message', exact: true });
  await box.fill(words);
  await box.press('Enter');
  await reply(words).waitFor();
}

async function expectBack(words: string): Promise<void> {
  expect(await openTabs()).toContainEqual(expect.stringContaining(day.TITLE));
  await day.showScreen('Home');
  await page.getByRole('complementary', { name: 'Threads' }).getByText(day.REQUEST).click();
  await reply(words).waitFor();
}

const warning = () => page.getByText('The disk is full.');
const setNotifications = (on: boolean) => page.evaluate(value => window.qv.setNotifications(value), on);
const hasNotifications = async () => (await page.evaluate(() => window.qv.settings())).notifications;

const saveCheckpoint = () => page.evaluate(cwd => window.qv.checkpoints.create('test', cwd, ''), day.worktree().folder);
const revertToCheckpoint = () => page.evaluate(cwd => window.qv.checkpoints.revert('test', cwd, 1), day.worktree().folder);

async function failToCommit(): Promise<void> {
  await page.getByRole('tab', { name: day.TITLE }).last().click();
  await page.getByRole('tabpanel').getByRole('button', { name: 'Commit', exact: true }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByText('1 of 1 file chosen').waitFor();
  await dialog.getByRole('button', { name: 'Commit', exact: true }).click();
  await dialog.getByText('No space left on device').waitFor();
  await dialog.getByRole('button', { name: 'Cancel' }).click();
}

async function useTerminal(): Promise<void> {
  await button('New terminal').click();
  await shows(/[$#]$/);
  await panes().locator('textarea').focus();
  await page.keyboard.type('echo hello > greeting\n');
  await shows('No space left on device');
}

test('nothing that was saved is lost, and the app says what could not be saved', { timeout: 900_000 }, async () => {
  await day.askChatForTask();
  await day.startAgent();
  await saveCheckpoint();
  await day.letAgentWork();

  // Room is made while the app runs.
  let makeRoom = fillDisk();
  await chat('While the disk was full');
  await warning().waitFor();
  await setNotifications(false);
  await expect(saveCheckpoint()).rejects.toThrow(/no space left/i);
  await expect(revertToCheckpoint()).rejects.toThrow(/no space left|out of diskspace/i); // the commit below finds the agent's change
  await failToCommit();
  await useTerminal();
  makeRoom();
  await page.getByText('Your changes are saved now.').waitFor();
  await day.reviewAndCommit();
  await chat('Just before the quit');
  await day.quit();
  await startAppAgain();
  await expectBack('While the disk was full');
  await expectBack('Just before the quit');
  expect(await hasNotifications()).toBe(false);

  // The disk stays full until the app is killed, and for a start after that.
  makeRoom = fillDisk();
  await chat('Never saved');
  await setNotifications(true);
  await warning().waitFor();
  app.process.kill('SIGKILL');
  await expect.poll(() => app.processes()).toEqual([]);
  expect(await app.launchAgain()).toMatchObject({ code: 1, output: expect.stringContaining('is full. Free at least') });
  makeRoom();
  await startAppAgain();
  await expectBack('Just before the quit');
  expect(await hasNotifications()).toBe(false);
  await chat('With room again');
  await app.answer('zenity', 'Close anyway');
  await page.evaluate(() => void setTimeout(() => window.close())); // ends the app in another way than quitting
  expect(await app.ended()).toBe(0);
  await startAppAgain();
  await expectBack('With room again');
  await day.seeSessionOnBoard();
  await day.openPullRequest();
});
