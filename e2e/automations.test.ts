// Automations with the real Claude Code, in a folder that it has never been asked to trust.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newFolder } from '../dev/test-folder.js';
import { openSettings } from '../src/main/settings.js';
import { app, beforeStart, button, model, openTabs, page, withAgents } from './signed-in.js';

const HOUR = 3_600_000;
/** The scheduler checks every 30 seconds, and the page every 15. */
const SLOW = { timeout: 150_000 };
/** A prompt of several lines reaches the agent as a file. */
const BRIEF = 'Read your full brief';
const folder = newFolder();

withAgents(['claude']);
beforeStart(() => {
  // The agent ends in another folder than the one it began in, and its session still belongs to the run.
  model.on(BRIEF, { shell: 'cp .quorvel/*.md report.txt && mkdir notes && cd notes' }, { say: 'Written.' });
  const hourly = {
    id: 'a1',
    name: 'Hourly report',
    prompt: 'Write the report.',
    toolId: 'claude',
    projectKey: 'p-alpha',
    projectName: 'Alpha',
    runWithoutAsking: true,
    schedule: { kind: 'interval', hours: 1 },
    enabled: true,
    armedAt: Date.now() - HOUR,
  };
  const settings = { agentTracking: true, projectFolders: { 'p-alpha': folder }, automations: [hourly] };
  openSettings(join(app.dataDir, 'settings.json')).set(settings);
});

const card = (name: string, on = page) => on.getByRole('region', { name, exact: true });

test('a due automation runs its agent in a background tab, and finishes', async () => {
  await button('Automations').click();
  await card('Hourly report').getByRole('button', { name: 'Last 1 run' }).click(SLOW);
  await expect.poll(() => card('Hourly report').getByRole('listitem').innerText(), SLOW).toMatch(/Scheduled.*Finished/s);
  expect(readFileSync(join(folder, 'report.txt'), 'utf8')).toMatch(/^Write the report\..*started by its schedule/s);
  expect(await openTabs()).toHaveLength(3);
  expect(await page.locator('.xterm:visible').count()).toBe(0);
});

test("the next run ends the last run's agent, but its output stays and its session can be resumed", async () => {
  await card('Hourly report').getByRole('button', { name: 'Run now' }).click();
  await page.locator('.xterm:visible').waitFor();
  expect(await openTabs()).toHaveLength(4);
  await page.getByRole('tab', { name: 'Automations' }).click();
  const runs = card('Hourly report').getByRole('listitem');
  await expect.poll(() => runs.first().innerText(), SLOW).toMatch(/By hand.*Finished.*Terminal/s);
  await runs.last().getByRole('button', { name: 'Terminal' }).click();
  await page.getByText('Exited (').waitFor();
  await page.getByText('Written.').filter({ visible: true }).waitFor(); // the other run's hidden terminal may contain it, too
  await page.getByRole('tab', { name: 'Automations' }).click();
  await runs.last().getByRole('button', { name: 'Agent Board' }).click();
  await page.getByRole('button', { name: 'Stop and close' }).waitFor();
  await page.getByTestId('context').getByText('Written.').waitFor();
  await page.getByRole('button', { name: 'Stop and close' }).click();
  await button('Automations').click();
});

test('an automation is created from a template and started by hand, and quitting interrupts its run', async () => {
  model.on(BRIEF, { wait: 600_000 });
  await button('New automation').click();
  await page.getByRole('menuitem', { name: /^Daily standup summary/ }).click();
  await page.getByLabel('Time of day').fill('');
  await page.getByText('Pick a time between 00:00 and 23:59.').waitFor();
  expect(await button('Save').isDisabled()).toBe(true);
  await page.getByRole('combobox', { name: 'Schedule' }).click();
  await page.getByRole('option', { name: 'Every few hours' }).click();
  await page.getByRole('combobox', { name: 'Model' }).click();
  await page.getByRole('option', { name: 'Haiku 4.5' }).click();
  await page.getByLabel('Instructions').fill('Tell what was done.');
  await page.mouse.click(5, 5); // a click beside the dialog closes it, and keeps what was written
  await button('New automation').click();
  await page.getByRole('menuitem', { name: /^Daily standup summary/ }).click();
  await button('Save').click();
  await card('Daily standup summary').getByText('Every 4 hours in Alpha. Next:').waitFor();

  await card('Daily standup summary').getByRole('button', { name: 'Run now' }).click();
  await page.locator('.xterm:visible').waitFor();
  await expect.poll(() => model.requests.findLast(({ side }) => !side)?.model, SLOW).toBe('claude-haiku-4-5-20251001');

  app.process.kill();
  await app.ended();
  await app.restart();
  const next = await app.page('/index.html');
  await next.getByRole('button', { name: 'Automations', exact: true }).click();
  await card('Daily standup summary', next).getByRole('button', { name: 'Last 1 run' }).click();
  await card('Daily standup summary', next).getByText('The app closed while this run was going.').waitFor();

  await card('Daily standup summary', next).getByRole('button', { name: 'Delete' }).click();
  await next.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await card('Daily standup summary', next).waitFor({ state: 'detached' });
});
