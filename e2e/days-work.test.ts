// The whole app at once: from a request in the chat to a merged pull request, and the next morning.
import { expect, test } from 'vitest';
import { DAYS_WORK, REQUEST, TITLE, handoffRow, quit, showScreen, withSampleProject } from './days-work.js';
import { app, button, openTabs, page, startAppAgain } from './signed-in.js';
import { step } from './step.js';

withSampleProject();

test("a day's work leaves no process running, and everything is there at the next start", { timeout: 600_000 }, async () => {
  for (const act of DAYS_WORK) {
    step(act.name);
    await act();
  }

  step('quit');
  // Noted before the app quits, to be compared with the tabs of the next start.
  const tabs = await openTabs();
  // The project's server must still be running here, otherwise the empty process list that `quit`
  // waits for would prove little.
  expect(await app.processes()).toContainEqual(expect.stringContaining('node server.js'));
  await quit();
  expect(await app.asked('zenity')).toContain('2 terminals with a running process');

  step('the next morning');
  await startAppAgain();
  expect(await openTabs()).toEqual(tabs);
  await showScreen('Home');
  await button(REQUEST).click();
  await page.getByText('It is on your list').waitFor();
  await showScreen('Inbox');
  await handoffRow().waitFor();
  await showScreen('Agent Board');
  // One session is from the agent that did the work, the other from the QA agent that was started
  // from the inbox.
  await expect.poll(() => page.locator('[data-session]').filter({ hasText: TITLE }).count()).toBe(2);
});
