// The tasks tab in the running app: finding tasks, changing many at once, and a server in trouble.
import { beforeEach, describe, expect, test } from 'vitest';
import { button, desktop, goTo, hasFocus, openTabs, page, press, reloadPage, startAnew, tabTo, v4 } from './signed-in.js';

/**
 * The name must match exactly. The Assignee button has the number of chosen people in its name, so
 * `filter('Assignee')` finds it only while nobody is chosen, and `filter('Assignee 2')` only while
 * two are.
 */
const filter = (name: string) => page.getByRole('toolbar', { name: 'Tasks' }).getByRole('button', { name, exact: true });
/**
 * A click toggles the checkbox, so a second call for the same title takes the task out of the
 * selection again.
 */
const tick = (title: string) => page.getByRole('checkbox', { name: `Select ${title}`, exact: true }).click();
const row = (title: string) => page.getByRole('row').filter({ hasText: title });
const header = (name: string) => page.getByRole('columnheader', { name, exact: true });
/**
 * Skips the first column header and joins the next four, so a hidden column shows up here as its
 * successor moving into the gap.
 */
const firstHeaders = async () => (await page.getByRole('columnheader').allInnerTexts()).slice(1, 5).join(' ');
/** By their keys, from top to bottom. */
const listed = async () => (await page.locator('tbody tr').allInnerTexts()).map(text => /#(\d+)/.exec(text)![1]).join(' ');
const choose = async (name: string, option: string) => {
  await page.getByRole('combobox', { name }).click();
  await page.getByRole('option', { name: option }).click();
};

// Tests change the viewport, the stored tasks and the filters, so each one starts from the same
// size and a new start of the app. Waiting for the seven keys makes sure that the list has loaded
// before a test measures or clicks anything.
beforeEach(async () => {
  await page.setViewportSize({ width: 1360, height: 800 });
  await startAnew();
  await button('Tasks').click();
  await expect.poll(listed).toBe('1 6 8 3 4 5 7');
});

// The same steps run against both servers. In each project the three titles belong to tasks 4, 5
// and 7, in this order, which is why the checks on stored tasks can use the same numbers for both.
describe.each([
  ['qd', 'Alpha', ['Fix login', 'Test the login form on a phone', 'Check the totals on April invoices']],
  ['v4', 'Vega', ['Fix parcel map', 'Test the map on a slow connection', 'Call the depot about missing scans']],
] as const)('on %s', (source, project, [subtask, other, plain]) => {
  test('many tasks are changed at once; those that the server refuses stay selected', async () => {
    await goTo(project);
    const server = source === 'v4' ? v4 : desktop;
    const stored = (...ids: number[]) => ids.map(id => server.world.tasks.need(id));
    for (const title of [subtask, other, plain]) await tick(title);

    // The first checkbox that belongs to a single task; the pattern leaves out the "Select all"
    // ones. None of the three tasks above is first in the list, so this adds a fourth.
    const later = page.getByRole('checkbox', { name: /^Select (?!all)/ }).first();
    server.refuse([5], 'You may only read this task.');
    // Holds back the reply for half a second, so that the click on `later` falls into the time
    // when the change is still under way. A task ticked then must stay selected when the result
    // arrives.
    server.delay({ path: '/scrum/api/tasks/status', times: 1 }, 500);
    await choose('Set status for selected tasks', 'Done');
    await later.click();
    await page.getByText('1 of 3 failed: You may only read this task.').waitFor();
    // The two are task 5, which was refused, and the one ticked during the request. The next click
    // unticks the latter and leaves task 5 alone in the selection.
    await page.getByText('2 selected').waitFor();
    await later.click();
    // Tasks 4 and 7 have the new status 3, while the refused task 5 still has 1.
    expect(stored(4, 5, 7).map(task => task.custom_status_id)).toEqual([3, 1, 3]);
    await expect.poll(() => row(plain).innerText()).toContain('Done');
    // Without this, task 5 would still be refused when it is deleted at the end.
    server.world.refusals.clear();

    // Only task 5 is selected here, and it is a subtask, so there is nothing to move and the app
    // explains why. With task 7 added below, the same choice moves 7 to sprint 22 and leaves 5 in
    // 21.
    await choose('Move selected tasks to a sprint', 'S2');
    await page.getByText('Subtasks move to a sprint with their parent task. Select the parent task instead.').waitFor();
    await tick(plain);
    server.delay({ path: '/scrum/api/backlog', times: 1 }, 500);
    await choose('Move selected tasks to a sprint', 'S2');
    await page.getByText('1 subtask was left out: they move with their parent task.').waitFor();
    await page.getByText('1 task moved to the sprint').waitFor();
    expect(stored(5, 7).map(task => task.milestone_id)).toEqual([21, 22]);
    // Once task 7 has moved, S1 holds tasks 3, 4 and 5. The count must be 3 even though the reload
    // of the list is held back, and the second click must clear the selection completely.
    const all = page.getByRole('checkbox', { name: 'Select all in S1' });
    await all.click(); // the list is still loading
    await page.getByText('3 selected').waitFor();
    await all.click();
    await expect.poll(() => page.getByText(/selected$/).count()).toBe(0);

    await tick(subtask);
    await choose('Assign selected tasks', 'Unassigned');
    await page.getByText('1 task unassigned').waitFor();
    expect(stored(4)).toMatchObject([{ assign_to: null }]);

    await all.click();
    await button('Delete').click();
    await button('Delete tasks').click();
    await page.getByText('3 tasks deleted').waitFor();
    // Deleting everything in S1 removes tasks 3, 4 and 5. The server also still has task 2, which
    // this list does not show even at the start.
    await expect.poll(listed).toBe('1 6 8 7');
    expect([...server.world.tasks].map(task => task.id)).toEqual([1, 2, 6, 7, 8]);
  });
});

test('tasks are searched, filtered and grouped by the server', async () => {
  await page.getByRole('textbox', { name: 'Search tasks' }).pressSequentially('the');
  // Each step narrows the result of the one before: the search leaves 6 8 5 7, Bo Ray leaves 8 5,
  // and hiding closed tasks leaves 5.
  await expect.poll(listed).toBe('6 8 5 7');
  await filter('Assignee').click();
  await page.getByRole('checkbox', { name: 'Bo Ray' }).click();
  await expect.poll(listed).toBe('8 5');
  // Closes the list of people, so that the next click reaches the toolbar.
  await page.keyboard.press('Escape');
  await filter('Hide closed').click();
  await expect.poll(listed).toBe('5');
  await filter('Hide closed').click();
  await choose('Group by', 'Status');
  // Task 8 is closed and now comes after task 5, because the groups follow the status.
  await expect.poll(listed).toBe('5 8');
  desktop.delay({ path: '/scrum/api/backlog', times: 1 }, 30_000); // the next choice replaces this one
  await choose('Group by', 'Priority');
  // The grouping by priority is still waiting for its reply, so the groups by status are on the
  // page and must remain usable. Done holds just task 8, hence one selected.
  await page.getByRole('checkbox', { name: 'Select all in Done' }).click();
  await page.getByText('1 selected').waitFor();
  // This request must not wait for the delayed one, and the late reply must not take its place.
  await choose('Quick filter', 'Unassigned');
  await page.getByText('No tasks match the current filters.').waitFor();
});

test('unticking all tasks also unticks those that a search has hidden', async () => {
  const search = page.getByRole('textbox', { name: 'Search tasks' });
  const all = page.getByRole('checkbox', { name: 'Select all tasks' });
  await all.click();
  await page.getByText('7 selected').waitFor();
  await search.fill('login');
  // The count covers only selected tasks that the search shows, here 4 and 5. The other five are
  // hidden.
  await page.getByText('2 selected').waitFor();
  await all.click();
  await search.fill('');
  // The rows have to be back before the count is checked. If the hidden tasks had stayed selected,
  // "5 selected" would appear with them.
  await expect.poll(listed).toBe('1 6 8 3 4 5 7');
  await expect.poll(() => page.getByText(/selected$/).count()).toBe(0);
});

test('filters that the project does not have, or no longer has, are dropped', async () => {
  await filter('Assignee').click();
  await page.getByRole('checkbox', { name: 'Bo Ray' }).click();
  await page.getByRole('checkbox', { name: 'Cy Orr' }).click();
  await page.keyboard.press('Escape');
  await filter('Assignee 2').waitFor();
  await goTo('Beta');
  // Only one of the two chosen people is in the team of Beta, so the number drops from 2 to 1.
  await filter('Assignee 1').waitFor();

  const beta = desktop.world.projects.need(12);
  // The user with id 8 is the one still chosen. The team changes on the server only, and choosing
  // another quick filter then has to bring the button back to its name without a number.
  beta.team = beta.team.filter(({ id }) => id !== 8); // he leaves the project
  await choose('Quick filter', 'Starred');
  await filter('Assignee').waitFor();
});

test('a click shows a task beside the list, and a double click opens it, even if its row has moved', async () => {
  await button('Hide details pane').click();
  await page.setViewportSize({ width: 900, height: 900 });
  // The position is read anew on each call, because the first click makes the toolbar higher and
  // pushes the row down.
  const place = async () => (await page.getByText('Customer accounts').boundingBox())!;
  const { x, y } = await place();
  await page.mouse.click(x + 20, y + 5);
  // With the details pane open, the toolbar needs a second line.
  await expect.poll(async () => (await place()).y).toBeGreaterThan(y + 20);
  // The pointer has not moved since the first click, but the row has, by more than 20 pixels. The
  // click count of 2 makes the browser report a double click, which must still open the task that
  // was clicked first.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  await expect.poll(openTabs).toEqual(['Home', 'Tasks', 'Customer accounts']);
});

test('the first task stays in sight when the toolbar gets higher', async () => {
  await page.setViewportSize({ width: 1440, height: 420 });
  await page.mouse.move(0, 0);
  const top = async () => (await header('Title').boundingBox())!.y;
  const before = await top();
  // At 660 pixels the toolbar wraps and pushes the column headers down by more than 20 pixels.
  await page.setViewportSize({ width: 660, height: 420 });
  await expect.poll(top).toBeGreaterThan(before + 20);
  await page.waitForTimeout(100); // the list would move one frame later
  // In this test `row` is the box of the task and hides the helper of the same name.
  const [row, heading] = [await page.getByText('Customer accounts').boundingBox(), await header('Title').boundingBox()];
  expect(row!.y).toBeGreaterThan(heading!.y + 40); // below the heading of its group
});

test('ticking a task moves no rows, and the ticked one stays in sight', async () => {
  const { width } = page.viewportSize()!;
  const place = async (title: string) => (await row(title).boundingBox())!;
  const first = await place('Customer accounts');
  await tick('Fix login');
  const bar = page.getByRole('toolbar', { name: 'Selected tasks' });
  await bar.waitFor();
  // Compares the whole box, so neither the position nor the size of the row may change when the
  // bar appears.
  expect(await place('Customer accounts')).toEqual(first);
  await button('Clear selection').click();

  const last = await place('Fix login');
  // The window now ends about 10 pixels below the row, just where the bar will appear. The row
  // stays visible only if the list makes room for it.
  await page.setViewportSize({ width, height: Math.ceil(last.y + last.height) + 10 });
  await tick('Fix login');
  await bar.waitFor();
  const [ticked, edge] = [await place('Fix login'), (await bar.boundingBox())!.y];
  // The bottom of the row may not lie below the top of the bar; the one pixel allows for fractions
  // in the measured boxes.
  expect(ticked.y + ticked.height).toBeLessThan(edge + 1);
});

test('columns are moved, sorted by and hidden, and this is kept', async () => {
  const middle = async (name: string) => {
    const { x, y, width, height } = (await header(name).boundingBox())!;
    return [x + width / 2, y + height / 2] as const;
  };
  // Presses on one header, moves 8 pixels to get the drag going, then travels in four steps to the
  // other header. `below` shifts the drop point down from it. Waiting two frames lets the page
  // handle the last move before the button is released.
  const drag = async (from: string, to: string, below = 0) => {
    const [[x, y], [toX, toY]] = await Promise.all([middle(from), middle(to)]);
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.mouse.move(x + 8, y);
    await page.mouse.move(toX, toY + below, { steps: 4 });
    await page.evaluate(() => new Promise(r => requestAnimationFrame(() => requestAnimationFrame(r)))); // nobody is faster than this
    await page.mouse.up();
    // For 50 ms after a drag, its last click is kept from the header. This would end the protection of the next drag.
    await page.evaluate(() => new Promise(r => setTimeout(r, 50)));
  };
  await button('Hide details pane').click();
  // This drop must change nothing: the order expected below is that of a single move of Status to
  // the place of Key.
  await drag('Status', 'Key', 100); // dropped outside the header
  await drag('Status', 'Key');
  await expect.poll(firstHeaders).toBe('Status Key Title Priority');
  // Letting go of a dragged header must not count as a click on it, which would sort the list by
  // that column.
  expect(await header('Status').getAttribute('aria-sort')).toBe(null);

  await header('Title').getByRole('button').click();
  // Sorting works inside the groups: 1 6 8 still come first, although "Check the totals" (7)
  // precedes "Renew the certificate" (6) in the alphabet.
  await expect.poll(listed).toBe('1 6 8 7 4 3 5');
  await button('Choose columns').click();
  await page.getByRole('menuitemcheckbox', { name: 'Priority' }).click();
  // The arrow keys are for the open menu, and not for the list around its button.
  const activeRow = () => page.locator('[aria-label="Task list"]').getAttribute('aria-activedescendant');
  const before = await activeRow();
  await page.keyboard.press('ArrowDown');
  await expect.poll(() => hasFocus(page.getByRole('menuitemcheckbox', { name: 'Assignee' }))).toBe(true);
  expect(await activeRow()).toBe(before);
  await page.keyboard.press('Escape');
  await reloadPage();
  // After the reload the rows are back in their first order, while the moved Status column and the
  // hidden Priority column are kept. Assignee fills the gap.
  await expect.poll(listed).toBe('1 6 8 3 4 5 7');
  expect(await firstHeaders()).toBe('Status Key Title Assignee');
});

test('with the keyboard alone, through the rows into a task, and back to change it', async () => {
  const list = page.getByRole('group', { name: 'Task list' });
  // Three steps down reach task 8 and one up returns to task 6, which Return opens. Nothing is
  // focused beforehand, so the list must take the keys as soon as the tab opens.
  await press('Down', 'Down', 'Down', 'Up', 'Return');
  await expect.poll(openTabs).toContain('Renew the certificate of the mail server');
  await press('ctrl+w');
  await tabTo(page.getByRole('checkbox', { name: 'Select Renew the certificate of the mail server' }));
  await press('space');
  await page.getByText('1 selected').waitFor();
  await tabTo(page.getByRole('combobox', { name: 'Set status for selected tasks' }), 'shift+Tab');
  await press('Return');
  // Letters typed before an option has the focus would be lost. In the same way, Return has to
  // wait until the typed "don" has highlighted Done.
  await page.locator('[role=option]:focus').waitFor();
  await press('d', 'o', 'n');
  await page.locator('[role=option][data-highlighted]', { hasText: 'Done' }).waitFor();
  await press('Return');
  await expect.poll(() => desktop.world.tasks.need(6).custom_status_id).toBe(3);
  // The combobox goes away with the selection, so the focus has to move to the list for the
  // keyboard to remain useful.
  await expect.poll(() => hasFocus(list)).toBe(true);
});

test('more tasks can be loaded with the keyboard, and after the last ones the focus stays in the list', async () => {
  desktop.grow('tasks', 60);
  await reloadPage();
  const more = button('Load more');
  await more.focus();
  await press('Return');
  await page.getByRole('row').filter({ hasText: '#32' }).waitFor();
  // The first load leaves more to fetch, so the button and its focus stay. The second brings the
  // rest and removes the button, and the focus must not vanish with it.
  await expect.poll(() => hasFocus(more)).toBe(true);
  await press('Return');
  await more.waitFor({ state: 'detached' });
  await expect.poll(() => hasFocus(page.getByRole('group', { name: 'Task list' }))).toBe(true);
});

test('a server in trouble: the tab says so, keeps the filters and works again', async () => {
  // The inbox looks up every project at the start, and the result is kept.
  desktop.fail(
    { path: '/scrum/api/projects/resolve', query: { uniq_id: 'p-beta' } },
    { status: 403, error: 'You have left this project.' },
  );
  // The app was already started before this test, so it has to start again with the rule in place.
  await startAnew();
  await button('Tasks').click();
  await expect.poll(listed).toBe('1 6 8 3 4 5 7');

  // The rule matches only the search for "login" and only once, so the list loaded before is
  // unaffected and Retry succeeds.
  const backlog = { path: '/scrum/api/backlog', query: { search: 'login' }, times: 1 };
  desktop.fail(backlog, { status: 500, error: 'The database is asleep.' });
  await page.getByRole('textbox', { name: 'Search tasks' }).fill('login');
  await page.getByText('The database is asleep.').waitFor();
  await button('Retry').click();
  await expect.poll(listed).toBe('4 5');

  // The connection breaks without a reply. The task must stay selected, so that the user can try
  // the change again.
  desktop.fail({ path: '/scrum/api/tasks/status', times: 1 }, 'drop');
  await tick('Fix login');
  await choose('Set status for selected tasks', 'Done');
  await page.getByText("Can't reach the server").waitFor();
  await page.getByText('1 selected').waitFor();

  await goTo('Beta');
  await page.getByText('You have left this project.').waitFor();
  desktop.clearRules();
  await button('Retry').click();
  // Nothing in Beta matches, because the search for "login" has outlived both the change of
  // project and the refusal.
  await page.getByText('No tasks match the current filters.').waitFor();
  expect(await page.getByRole('textbox', { name: 'Search tasks' }).inputValue()).toBe('login');
});
