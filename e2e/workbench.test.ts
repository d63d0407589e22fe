// The workbench around the tabs, in the running app.
import { expect, test } from 'vitest';
import { until } from '../dev/test-app.js';
import { app, desktop, v4 } from './signed-in.js';
import { reloadWith } from '../dev/stored-values.js';

/** Ends the app as a user does. Some values are stored only then. */
async function restart() {
  app.process.kill();
  await app.ended();
  await app.restart();
  return app.page('/index.html');
}

test('tabs, panes, project and theme are restored after a restart', async () => {
  let page = await app.page('/index.html');
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const openTabs = () => page.getByRole('tab').allInnerTexts();
  await button('Tasks').click();
  await button('Board').click();
  await button('Hide details pane').click();
  await page.getByRole('tab', { name: 'Tasks' }).click();
  await page.getByRole('button', { name: /^Alpha/ }).click();
  const v4Project = page.getByRole('menuitemradio').filter({ hasText: 'v4' }).first();
  const name = (await v4Project.innerText()).split('\n')[0]!;
  await v4Project.click();
  await page.evaluate(() => window.qv.storage.save({ 'qv.theme': 'dark' }));

  page = await restart();
  await button('Show details pane').waitFor();
  expect(await openTabs()).toEqual(['Home', 'Tasks', 'Board']);
  expect(await page.getByRole('tab', { selected: true }).allInnerTexts()).toEqual(['Tasks']);
  await button(`${name} v4`).waitFor();
  expect(await page.evaluate(() => document.documentElement.classList.contains('dark'))).toBe(true);

  await reloadWith(page, { 'qv.workbench': '{"state":{"tabs":{},"activeTabId":7}}' });
  await page.getByRole('tab').first().waitFor();
  expect(await openTabs()).toEqual(['Home']);
});

test('what was typed last is saved, even if the page needs seconds when the app ends', async () => {
  const page = await app.page('/index.html');
  await page.getByRole('button', { name: 'Tasks', exact: true }).click();
  await page.getByRole('row').filter({ hasText: 'Fix login' }).click();
  await page.getByRole('complementary', { name: 'Details' }).getByRole('button', { name: 'Edit Title' }).click();
  await page.keyboard.insertText('Mend the login');
  await page.evaluate(() => {
    setTimeout(() => {
      for (const end = performance.now() + 4000; performance.now() < end;);
    });
  });
  await restart();
  await expect.poll(() => desktop.world.tasks.need(4).title).toBe('Mend the login');
});

test('projects that could not be loaded at the start are loaded when the list is opened, or the user comes back to the window', async () => {
  const page = await app.page('/index.html');
  await page.getByRole('button', { name: /^Alpha/ }).waitFor(); // or a late answer would store the project again
  desktop.fail({ path: '/projects/api/projects/switcher' }, { status: 500 });
  await reloadWith(page, { 'qv.workbench': null });
  await page.getByRole('button', { name: 'Select a project' }).click();
  await page.getByText('Waiting for the desktop server.').waitFor();
  await page.keyboard.press('Escape');
  desktop.clearRules();
  await page.getByRole('button', { name: 'Select a project' }).click();
  await page.getByRole('menuitemradio', { name: 'Alpha' }).waitFor();

  v4.fail({ path: '/projects/api/projects/switcher' }, 'drop');
  v4.clearLog();
  await reloadWith(page, { 'qv.workbench': null });
  await page.getByRole('button', { name: /^Alpha/ }).click();
  await page.getByText('Waiting for v4 production.').waitFor();
  await until('the failure', async () => v4.log().some(({ path }) => path.endsWith('/switcher')));
  v4.clearRules();
  const comeBack = async () => {
    await page.evaluate(() => window.dispatchEvent(new Event('focus')));
    return page.getByRole('menuitemradio').filter({ hasText: 'v4' }).count();
  };
  await expect.poll(comeBack).toBeGreaterThan(0);
});

test('the lists of projects say that those of v4 are missing because its session has ended', async () => {
  const page = await app.page('/index.html');
  v4.fail({ path: '/projects/api/projects/switcher' }, 'login');
  await reloadWith(page, { 'qv.workbench': null });
  await page.getByRole('button', { name: /^Alpha/ }).click();
  await page.getByRole('menu').getByText('Your v4 production session ended.').waitFor();
  for (const key of ['Escape', 'Tab', 's']) await page.keyboard.press(key);
  await page.getByRole('button', { name: 'Code folders' }).click();
  await page.getByRole('region', { name: 'Code folders' }).getByText('Your v4 production session ended.').waitFor();
});
