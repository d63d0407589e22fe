// The spreadsheet and the New task dialog in the running app: what is typed there is saved on the servers.
import { beforeEach, describe, expect, test } from 'vitest';
import { app, button, desktop, goTo, hasFocus, page, reloadPage, startAnew, tabTo, v4 } from './signed-in.js';

beforeEach(async () => {
  // These are the only stored values, so nothing that an earlier test left in the page, such as
  // open tabs, has an effect here.
  await startAnew({ 'qv.taskList.view': 'spreadsheet' });
  await button('Tasks').click();
  await row(4).waitFor();
});

/**
 * A row is found by its button with the exact name, so that `#4` does not also match `#40`.
 */
const row = (key: number) => page.getByRole('row').filter({ has: page.getByRole('button', { name: `#${key}`, exact: true }) });
const field = (name: string, key = 4) => row(key).getByRole('combobox', { name, exact: true });
const pick = (name: string) => page.getByRole('option', { name, exact: true }).click();
const choose = async (name: string, option: string) => {
  await field(name).click();
  await pick(option);
};
const type = async (name: string, text: string, key = 4) => {
  await row(key)
    .getByRole('button', { name: `Edit ${name}` })
    .click();
  await page.getByRole('textbox', { name, exact: true }).fill(text);
  await page.keyboard.press('Enter');
};

describe.each(['qd', 'v4'] as const)('on %s', source => {
  // This is a function because the body of `describe` runs while tests are collected, before
  // `beforeAll` has assigned `desktop` and `v4`. A plain constant would hold `undefined`.
  const server = () => (source === 'v4' ? v4 : desktop);
  beforeEach(async () => {
    if (source === 'v4') await goTo('Vega');
    // Both servers have a task 4, so the row alone does not tell whether the project has changed.
    // The title does.
    await row(4)
      .getByText(source === 'v4' ? 'Fix parcel map' : 'Fix login')
      .waitFor();
  });

  test('each cell saves its own field', async () => {
    // The spaces around the title are there to be removed: the server is expected to get "Fix it".
    await type('Title', ' Fix it ');
    await choose('Status', 'Done');
    await choose('Priority', 'Low priority Low');
    await choose('Assignee', 'Unassigned');
    await choose('Type', 'Bug');
    await type('Story points', '5.5');
    await page.getByText('Story points must be a whole number (0 or more)').waitFor();
    // The refused 5.5 keeps its text box open, which identifies the row. `+ tr` is the row after
    // it, where the message could cover the cell.
    const below = page
      .getByRole('row')
      .filter({ has: page.getByRole('textbox', { name: 'Story points' }) })
      .locator('+ tr');
    await below.getByRole('button', { name: 'Edit Story points' }).click(); // it is below the message
    await page.keyboard.press('Escape');
    // The first editor is still open after the cell below was opened and left. An empty text is
    // accepted and saved as 0 points.
    await page.getByRole('textbox', { name: 'Story points' }).fill('');
    await page.keyboard.press('Enter');
    // The server keeps seconds: 2 hours and 30 minutes are 150 minutes, or 9000 seconds.
    await type('Estimate (HH:MM)', '2:30');
    await row(4)
      .getByRole('button', { name: /^Due date/ })
      .hover();
    await row(4).getByRole('button', { name: 'Clear due date' }).click();
    await choose('Sprint', 'Backlog');
    // Each cell saves by a request of its own, so the test polls until the last one has arrived.
    // "Unassigned" and "Backlog" are stored as null.
    await expect
      .poll(() => server().world.tasks.need(4))
      .toMatchObject({
        title: 'Fix it',
        custom_status_id: 3,
        priority: 2,
        assign_to: null,
        type_id: 1,
        story_point: 0,
        estimated_hours: 9000,
        due_date: null,
        milestone_id: null,
      });
    await expect.poll(() => field('Sprint').innerText()).toBe('Backlog');
    await expect.poll(() => field('Assignee').innerText()).toBe('Unassigned');
    await expect.poll(() => row(4).getByRole('button', { name: 'Edit Estimate (HH:MM)' }).innerText()).toBe('2:30');
  });

  test('a new task is created, and another one like it', async () => {
    // The tasks that exist before the test have ids up to 8, so the first new one is #9. As a
    // function, it reads the server's state at each call.
    const made = () => [...server().world.tasks].filter(task => task.id > 8);
    await button('New task').click();
    const dialog = page.getByRole('dialog', { name: 'New task' });
    // Enter in the empty title is refused. The typing that follows goes to the keyboard alone, so
    // the focus must still be in the title.
    await page.getByRole('textbox', { name: 'Title' }).press('Enter');
    await page.getByText('Title cannot be empty').waitFor();
    await page.keyboard.type('Water the plants');
    const due = dialog.getByLabel('Due date', { exact: true });
    await due.click();
    await page.keyboard.type('05');
    await page.keyboard.press('Enter');
    await page.getByText('Write the date like 1/15/2027').waitFor();
    // The refused "05" stays in the field with the focus, so these digits complete it: 05, 10 and
    // 27 become 5/10/2027. The check after it shows that Enter here has not created a task.
    await page.keyboard.type('1027');
    await page.keyboard.press('Enter');
    await expect.poll(() => due.inputValue()).toBe('5/10/2027');
    expect(made()).toEqual([]);
    await dialog.getByRole('combobox', { name: 'Sprint' }).click();
    await pick('S2');
    const agent = dialog.getByRole('combobox', { name: 'Agent' });
    if (source === 'v4') expect(await agent.count()).toBe(0);
    else {
      await agent.click();
      await page.getByRole('option', { name: 'Codex' }).click();
    }
    // Minutes need two digits, so "1:5" is refused. Hours may have more than two: 100:00 is saved
    // as 360,000 seconds.
    await dialog.getByRole('textbox', { name: 'Estimate' }).fill('1:5');
    await page.keyboard.press('Enter');
    await page.getByText('Use HH:MM, e.g. 2:30').waitFor();
    await dialog.getByRole('textbox', { name: 'Estimate' }).fill('100:00');

    // The failure holds for one request. The dialog must keep all its values, since the next Enter
    // sends them without filling them in again.
    server().fail({ method: 'POST', path: '/scrum/api/tasks', times: 1 }, { status: 500, error: 'The disk is full.' });
    await dialog.getByRole('checkbox', { name: 'Create another' }).click();
    await button('Create task').click();
    await page.getByText('The disk is full.').click(); // if it went by itself, the next toast would no longer stay
    expect(made()).toEqual([]);
    const title = dialog.getByRole('textbox', { name: 'Title' });
    // The delay makes sure that the next title is typed while the first task is still being saved.
    server().delay({ method: 'POST', path: '/scrum/api/tasks' }, 500);
    // End removes any selection of the text. That the title later reads only "Feed the cat" is
    // therefore the dialog's doing, as plain typing would add to the old title.
    await title.press('End');
    // The button's place is compared before and during the save, so that the layout does not jump
    // while somebody types.
    const place = await button('Create task').boundingBox();
    await title.press('Enter');
    await page.keyboard.type('Feed the cat'); // the next one already
    expect(await button('Create task').boundingBox()).toEqual(place);
    await page.getByText('Created #9 Water the plants').hover(); // a toast stays while the mouse is on it
    await expect.poll(() => title.inputValue()).toBe('Feed the cat');
    // An open dialog can hide the rest of the page from the accessibility tree, in which roles are
    // looked up. `includeHidden` finds the toast's button all the same.
    await page.getByRole('button', { name: 'Open', exact: true, includeHidden: true }).click();
    await page.getByRole('tab', { name: 'Water the plants', selected: true }).waitFor();
    await expect.poll(() => dialog.count()).toBe(0);

    await page.getByRole('tab', { name: 'Tasks' }).click();
    await button('New task').click();
    // The box was still ticked from before. This click clears it, so the dialog closes after the
    // next task is created.
    await dialog.getByRole('checkbox', { name: 'Create another' }).click();
    expect(await page.evaluate(() => String(getSelection()))).toBe('Feed the cat'); // another title would replace it
    await page.keyboard.press('Enter'); // after the click, the title still has the focus
    await dialog.waitFor({ state: 'detached' });
    await page.getByText('Created #10 Feed the cat').hover();
    // The other server has no such task.
    await button(/^(Alpha|Vega)/).press('Enter');
    await page.getByRole('menuitemradio', { name: source === 'v4' ? 'Alpha' : 'Vega' }).press('Enter');
    // The project was switched in between, so the toast must open the task from the server on
    // which it was made.
    await button('Open').click();
    await button('Edit Title').getByText('Feed the cat').waitFor();

    // The second task was given nothing but a title. Its other fields must equal those of the
    // first.
    const same = { milestone_id: 22, priority: 1, type_id: 2, estimated_hours: 360_000, due_date: '2027-05-10' };
    await expect
      .poll(made)
      .toMatchObject(
        ['Water the plants', 'Feed the cat'].map(title => ({ ...same, title, agent_profile_id: source === 'v4' ? null : 2 })),
      );
  });
});

test('agents are assigned where the user may, and v4 has none', async () => {
  desktop.refuse([5], 'You may only read this task.');
  await reloadPage();
  await choose('Dev agent', 'Codex');
  await expect.poll(() => desktop.world.tasks.need(4).agent_profile_id).toBe(2);
  await expect.poll(() => field('Dev agent').innerText()).toBe('Codex');
  await expect.poll(() => field('Dev agent', 5).isDisabled()).toBe(true);
  // The field itself is disabled, so the mouse goes to the group around it, which shows the
  // reason.
  await row(5).getByRole('group', { name: 'Dev agent' }).hover();
  await page.getByRole('tooltip').getByText('Your role cannot edit this task').waitFor();
  await goTo('Vega');
  await row(4).getByText('Fix parcel map').waitFor();
  expect(await field('Dev agent').count()).toBe(0);
});

test('with the keyboard alone, Enter leads to the cell below, and a refused text stays for another try', async () => {
  await row(4).getByRole('button', { name: '#4' }).focus();
  await tabTo(row(4).getByRole('button', { name: 'Edit Title' }));
  desktop.refuse([4], 'You may only read this task.');
  // The refusal comes 300 ms late, when the typing may already have moved on to the next row.
  desktop.delay({ path: '/scrum/api/tasks/4/title' }, 300);
  // The first letter opens the editor, and each line break is an Enter that saves and moves down.
  // So "Typed" goes to task 4 and "Below it" to task 5.
  await app.xdotool('type', 'Typed\nBelow it\n');
  await page.getByText('You may only read this task.').waitFor();
  await expect.poll(() => desktop.world.tasks.need(5).title).toBe('Below it');
  const refused = row(4).getByRole('textbox', { name: 'Title' });
  expect(await refused.inputValue()).toBe('Typed');
  desktop.world.refusals.clear();
  // The server accepts changes again, and Enter alone sends the text that had stayed in the box.
  await refused.press('Enter');
  await expect.poll(() => desktop.world.tasks.need(4).title).toBe('Typed');
  await expect.poll(() => hasFocus(row(5).getByRole('button', { name: 'Edit Title' }))).toBe(true);

  await row(4).getByRole('button', { name: '#4' }).focus();
  await tabTo(row(4).getByLabel(/^Due date/));
  // Eight digits fill a date, here May 10, 2031, and Enter leads to the row below for the second
  // one.
  await app.xdotool('type', '05102031\n05112031\n');
  await expect.poll(() => desktop.world.tasks.need(5).due_date).toBe('2031-05-11');
  // `flatMap` returns an empty array for other requests, which drops them, and leaves the dates in
  // the order in which they were sent.
  const sent = desktop
    .log()
    .flatMap(({ path, body }) => (path.endsWith('/due-date') ? [(body as { due_date: string }).due_date] : []));
  expect(sent).toEqual(['2031-05-10', '2031-05-11']); // each is sent once, without the states in between
  await tabTo(row(5).getByRole('button', { name: '#5' }), 'shift+Tab'); // the table is scrolled to the right by now
});

test('what is being typed survives scrolling, and the heading of a group stays in sight', async () => {
  const scrollDown = () => page.locator('div:has(> div > table)').evaluate(area => area.scrollTo({ top: 2000 }));
  desktop.grow('tasks', 300);
  await reloadPage();
  await row(6).getByRole('button', { name: 'Edit Title' }).click();
  await page.keyboard.type('Half a th');
  await scrollDown();
  await row(70).waitFor();
  // Row 6 is far out of sight by now. The rest of the word must still reach its editor, which
  // needs both the text and the focus to have survived.
  await page.keyboard.type('ought');
  await page.keyboard.press('Enter');
  await expect.poll(() => desktop.world.tasks.need(6).title).toBe('Half a thought');
  await scrollDown();
  await row(70).waitFor();
  // The heading belongs to the group that contains row 70. Clicking it folds the group, so the row
  // disappears.
  await button(/^Backlog/).click();
  await row(70).waitFor({ state: 'detached' });
});
