// My Work in the running app: the user's tasks of both servers in one list.
import { beforeEach, expect, test } from 'vitest';
import { beforeStart, button, desktop, openTabs, page, press, reloadPage, startAnew, v4 } from './signed-in.js';

// "Today" must not become yesterday in the middle of a test, so servers and app are in a time zone where it is about noon.
beforeStart(env => {
  // German order, day before month, for the test of typed dates at the end.
  env['LC_TIME'] = 'de_DE.UTF-8';
  // The names of these zones count hours west of Greenwich as positive. At 20:00 UTC this gives 8
  // and `Etc/GMT+8`, where it is 12:00; at 03:00 UTC it gives -9 and `Etc/GMT-9`, where it is
  // 12:00 as well. The result lies between -12 and 11.
  const hoursWest = new Date().getUTCHours() - 12;
  process.env['TZ'] = `Etc/GMT${hoursWest < 0 ? '' : '+'}${hoursWest}`;
});

/** "Group: keys with their projects" */
const listed = () =>
  page.locator('section:has(button[aria-expanded])').evaluateAll(groups =>
    groups.map(group => {
      const rows = [...group.querySelectorAll('tbody tr')].map(row => [...row.children].map(cell => cell.textContent));
      // The fourth cell holds the project and the second the key, so a row reads "Alpha#6". The
      // project is needed because both servers use the same numbers.
      return `${group.ariaLabel}: ${rows.map(cells => `${cells[3]}${cells[1]}`).join(' ')}`;
    }),
  );
beforeEach(async () => {
  await startAnew();
  await button('My Work').click();
  // Three tasks from each server, so this also waits until both have answered.
  await page.getByText('6 open tasks assigned to you').waitFor();
});

test('the tasks of both servers are searched, and grouped as chosen, also after a restart', async () => {
  const choose = async (option: string) => {
    await page.getByRole('combobox', { name: 'Group by' }).click();
    await page.getByRole('option', { name: option }).click();
  };
  // The remaining task of each server, #4, is in a later group.
  expect((await listed()).slice(0, 2)).toEqual(['Overdue: Alpha#6 Vega#6', 'Today: Alpha#7 Vega#7']);
  await choose('Project');
  expect(await listed()).toEqual(['Alpha: Alpha#6 Alpha#7 Alpha#4', 'Vega: Vega#6 Vega#7 Vega#4']);
  await choose('Priority');
  const byPriority = ['High priority: Alpha#6 Vega#6 Alpha#4 Vega#4', 'Medium priority: Alpha#7 Vega#7'];
  expect(await listed()).toEqual(byPriority);
  await reloadPage();
  // Polled, as the list loads again after the reload. The grouping must have been stored to come
  // back.
  await expect.poll(listed).toEqual(byPriority);

  // Spaces around the words and the case of letters do not matter, and the name of a project is
  // searched too.
  await page.getByPlaceholder('Search my tasks').fill(' VEGA ');
  await expect.poll(listed).toEqual(['High priority: Vega#6 Vega#4', 'Medium priority: Vega#7']);
  await page.getByPlaceholder('Search my tasks').fill('nothing like it');
  await page.getByText('No tasks match your search.').waitFor();
});

test('a click shows a task beside the list; a double click or Enter opens it; a finished task leaves the list', async () => {
  // With the pane closed, the wait for this button further down can only succeed if a pane has
  // opened again.
  await button('Hide details pane').click();
  await button('Call the depot about missing scans').dblclick();
  await expect.poll(openTabs).toEqual(['Home', 'My Work', 'Call the depot about missing scans']);
  await button('Hide details pane').waitFor();

  await page.getByRole('combobox', { name: 'Status' }).last().click();
  await page.getByRole('option', { name: 'Done' }).click();
  // The server stores "Done" as status 3. Polled, because the change is saved after the click.
  await expect.poll(() => v4.world.tasks.need(7).custom_status_id).toBe(3);
  await button('My Work').click();
  // Only the task of the v4 server has gone. The one with the same number on the other server
  // stays.
  await expect.poll(async () => (await listed())[1]).toBe('Today: Alpha#7');

  await button('Check the totals on April invoices').focus();
  await press('Return');
  await expect.poll(async () => (await openTabs())[3]).toBe('Check the totals on April invoices');
});

test('a server in trouble: the list says what could not be loaded, and offers Retry', async () => {
  const retry = () => page.getByRole('alert').getByRole('button', { name: 'Retry' }).click();
  // Each server has two projects, so four fail here and two once `desktop` is reset. Without
  // `times`, a failure lasts until `reset`.
  for (const server of [desktop, v4]) server.fail({ path: '/scrum/api/backlog' }, { status: 500, error: 'Asleep.' });
  await reloadPage();
  await page.getByText('Could not load 4 projects: ').waitFor();
  // While no project has loaded, neither a total nor "Nothing assigned" may be claimed.
  expect(await page.getByText(/Nothing assigned|open tasks? assigned/).count()).toBe(0);
  desktop.reset();
  await retry();
  await page.getByText('Could not load 2 projects: ').waitFor();
  await page.getByText('3 open tasks assigned to you').waitFor();
  v4.reset();

  // Fails a single request, so the next Retry succeeds without a reset.
  desktop.fail({ path: '/projects/api/projects/switcher', times: 1 }, 'drop');
  await retry();
  await page.getByText("Can't reach the server").waitFor();
  // Alpha#7 was loaded before the connection failed and stays in the list; Vega#7 has just been
  // added.
  await expect.poll(async () => (await listed())[1]).toBe('Today: Alpha#7 Vega#7'); // the other server has answered
  await retry();
  await page.getByText('6 open tasks assigned to you').waitFor();
  await expect.poll(() => page.getByRole('alert').count()).toBe(0);

  v4.fail({ path: '/projects/api/projects/switcher', times: 1 }, { status: 500, error: 'Asleep.' });
  await button('Refresh').click();
  // Here the request for the projects themselves fails, so the message names the server and not a
  // number of projects.
  await page.getByText('Could not load v4 production: Asleep.').waitFor();
  expect((await listed())[1]).toBe('Today: Alpha#7 Vega#7'); // nobody has done them
  await retry();
  await expect.poll(() => page.getByRole('alert').count()).toBe(0);
});

test("Home shows what is overdue in the user's time zone, whatever the date on the servers is", async () => {
  // One day in milliseconds. By the servers' date, #7 would now be overdue as well, but for the
  // user it is still due today.
  for (const server of [desktop, v4]) server.clock({ advance: 86_400_000 });
  await startAnew();
  const keys = (widget: string) =>
    page
      .getByRole('region', { name: widget })
      .getByText(/^#\d+$/)
      .allInnerTexts();
  await expect.poll(() => keys('Upcoming')).toEqual(['#7', '#7', '#4', '#4']);
  expect(await keys('Overdue')).toEqual(['#6', '#6']);
});

test('dates are shown and typed as the system writes them', async () => {
  await button('Fix login').click();
  const due = page.getByLabel('Due date', { exact: true });
  await due.focus();
  // Read as 03, 04 and 2027 in the German order, so 3 April. In the American order the same keys
  // would mean 4 March.
  await page.keyboard.type('03042027');
  // Leaving the field completes the entry.
  await press('Tab');
  await expect.poll(() => desktop.world.tasks.need(4).due_date).toBe('2027-04-03');
  await page.getByText('3. Apr. 2027').first().waitFor();
});
