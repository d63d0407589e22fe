// The sprint board in the running app: what it shows, how cards are moved, and a server in trouble.
import { beforeEach, describe, expect, test } from 'vitest';
import { connectAgent } from '../dev/bridge.js';
import { app, button, desktop, goTo, hasFocus, page, press, startAnew, tabTo, v4 } from './signed-in.js';

const column = (name: string) => page.getByRole('region', { name, exact: true });
/** The cards by their numbers, column by column. */
const cards = async () => {
  const columns = await page.locator('section:has(article), section:has-text("No tasks")').all();
  const texts = await Promise.all(columns.map(section => section.locator('article').allInnerTexts()));
  return texts.map(all => all.map(text => /#(\d+)/.exec(text)![1]).join(' ')).join(' | ');
};
const choose = async (name: string, option: string) => {
  await page.getByRole('combobox', { name }).click();
  await page.getByRole('option', { name: option, exact: true }).click();
};
const START = '5 7 | 3 4 | 8';

beforeEach(async () => {
  await startAnew();
  await button('Board').click();
  await expect.poll(cards).toBe(START);
});

describe.each([
  ['qd', 'Alpha', 'Fix login'],
  ['v4', 'Vega', 'Fix parcel map'],
] as const)('on %s', (source, project, title) => {
  const stored = () => (source === 'v4' ? v4 : desktop).world.tasks.need(4).custom_status_id;

  test('a card is dragged to another column, and comes back when the server refuses', async () => {
    await goTo(project);
    await button(title).waitFor();
    const browser = await page.context().newCDPSession(page);
    /** So quickly that the page renders nothing between the press and the release. */
    const drag = async (to: string) => {
      const [from, there] = [(await button(title).boundingBox())!, (await column(to).boundingBox())!];
      const mouse = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', x: number, y: number) =>
        browser.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
      await Promise.all([
        mouse('mousePressed', from.x + 5, from.y + 5),
        mouse('mouseMoved', from.x + 15, from.y + 5),
        mouse('mouseMoved', there.x + 50, there.y + 90),
        mouse('mouseReleased', there.x + 50, there.y + 90),
      ]);
      await page.getByText(`#4 is put down in ${to}.`).waitFor({ state: 'attached' });
    };
    const server = source === 'v4' ? v4 : desktop;
    server.refuse([4], 'You may only read this task.');
    await drag('New');
    await page.getByText('Could not move #4: You may only read this task.').waitFor();
    await expect.poll(cards).toBe('5 7 | 4 3 | 8'); // it is at the top until the next reload
    expect(stored()).toBe(2);

    server.world.refusals.clear();
    await drag('Done');
    await expect.poll(stored).toBe(3);
    await expect.poll(cards).toBe('5 7 | 3 | 4 8');

    await button(title).click();
    const status = page.getByRole('complementary', { name: 'Details' }).getByRole('combobox', { name: 'Status', exact: true });
    await status.waitFor();
    server.delay({ method: 'PATCH', path: '/scrum/api/tasks/4/status', times: 1 }, 1500);
    await drag('New');
    await status.click(); // the last choice is saved, however slow the server was with the one before
    await page.getByRole('option', { name: 'Doing', exact: true }).click();
    await expect.poll(cards).toBe('5 7 | 3 4 | 8');
    expect(stored()).toBe(2);
  });
});

test('with the keyboard alone, a card is picked up, moved to another column and opened', async () => {
  await tabTo(button('Fix login'));
  const over = (name: string) => page.getByText(`#4 is over ${name}.`).waitFor({ state: 'attached' });
  await press('space');
  await over('Doing');
  await press('Right');
  await over('Done');
  await press('Left');
  await over('Doing');
  await press('Left');
  await over('New');
  await press('h'); // opens no other screen now
  await press('space');
  await expect.poll(() => desktop.world.tasks.need(4).custom_status_id).toBe(1);
  await expect.poll(cards).toBe('4 5 7 | 3 | 8');
  await expect.poll(() => hasFocus(button('Fix login'))).toBe(true);

  await press('space');
  await over('New');
  await press('Right');
  await over('Doing');
  await press('Escape');
  await page.getByText('#4 stays where it was.').waitFor({ state: 'attached' });
  await button('Hide details pane').click();
  await button('Fix login').focus();
  await press('Return');
  await tabTo(button('Close quick view'));
  await press('Return');
  await expect.poll(() => hasFocus(button('Fix login'))).toBe(true);
  await press('space');
  await over('New');
  await button('My Work').click();
  await page.getByText('#4 stays where it was.').waitFor({ state: 'attached' });
  expect(desktop.world.tasks.need(4).custom_status_id).toBe(1);
});

test('a card stays where it was dropped, even when an agent has moved it meanwhile', async () => {
  const { url, headers } = await app.bridgeAddress();
  const agent = await connectAgent(url, headers);
  await button('Fix login').focus();
  await press('space');
  await page.getByText('#4 is over Doing.').waitFor({ state: 'attached' });
  await agent.call('update_task', { task_id: '4', source: 'qd', custom_status_id: 3 });
  await expect.poll(cards).toBe('5 7 | 3 | 4 8');
  await press('space');
  await expect.poll(cards).toBe('5 7 | 3 4 | 8');
  await expect.poll(() => desktop.world.tasks.need(4).custom_status_id).toBe(2);
});

test('the board is filtered by sprint, text, person and state, and the next project keeps the filters that it knows', async () => {
  const totals = page.getByRole('toolbar', { name: 'Board' }).getByText(/ · /);
  await choose('Sprint', 'S1');
  await expect.poll(cards).toBe('5 7 | 3 4 | ');
  await choose('Assignee', 'Bo Ray');
  await expect.poll(cards).toBe('5 | 3 | ');
  await expect.poll(() => totals.innerText()).toBe('2 tasks · 9 pts');
  await page.getByPlaceholder('Search tasks').fill(' phone ');
  await expect.poll(cards).toBe('5 |  | ');
  await expect.poll(() => totals.innerText()).toBe('1 task · 1 pt');
  await page.getByPlaceholder('Search tasks').fill('');
  await choose('Sprint', 'All sprints');
  await expect.poll(cards).toBe('5 | 3 | 8');
  await button('Hide closed').click();
  await expect.poll(cards).toBe('5 | 3 | ');

  await choose('Sprint', 'S1');
  await goTo('Beta');
  await expect.poll(() => page.getByRole('combobox', { name: 'Sprint' }).innerText()).toBe('All sprints');
});

test('a sprint that an agent completes is no longer offered, and no longer filters the board', async () => {
  const { url, headers } = await app.bridgeAddress();
  const agent = await connectAgent(url, headers);
  await page.getByRole('combobox', { name: 'Sprint' }).click();
  const offered = () => page.getByRole('option').allInnerTexts();
  await expect.poll(offered).toEqual(['All sprints', 'S1', 'S2']);
  await page.getByRole('option', { name: 'S1' }).click();
  await expect.poll(cards).toBe('5 7 | 3 4 | ');
  await agent.call('complete_sprint', { sprint_id: '21', source: 'qd' });
  await expect.poll(() => page.getByRole('combobox', { name: 'Sprint' }).innerText()).toBe('All sprints');
  await expect.poll(cards).toBe(' |  | 8'); // its open tasks went to the backlog
  await page.getByRole('combobox', { name: 'Sprint' }).click();
  await expect.poll(offered).toEqual(['All sprints', 'S2']);
  await page.keyboard.press('Escape');
});

test('more tasks of a group are each added once, and stay when an agent changes one', async () => {
  desktop.grow('tasks', 100);
  for (const task of desktop.world.tasks) if (task.project_id === 11) task.milestone_id ??= 21;
  await button('Hide closed').click();
  const counts = async () => (await cards()).split(' | ').map(text => text.split(' ').filter(Boolean).length);
  await expect.poll(counts).toEqual([20, 20, 0]);
  await column('New').getByRole('button', { name: 'Load more' }).click();
  await expect.poll(async () => (await counts())[0]).toBeGreaterThan(30);
  const shown = (await cards()).split(/[ |]+/).filter(Boolean);
  expect(new Set(shown).size).toBe(shown.length);
  const { url, headers } = await app.bridgeAddress();
  const agent = await connectAgent(url, headers);
  await agent.call('update_task', { task_id: '4', source: 'qd', title: 'Found by an agent' });
  await page.getByText('Found by an agent').waitFor();
  expect((await cards()).split(/[ |]+/).filter(Boolean)).toHaveLength(shown.length);
});

test('a server in trouble: the board says so, keeps the filters and works again', async () => {
  // The inbox looks up every project at the start, and the result is kept.
  desktop.fail(
    { path: '/scrum/api/projects/resolve', query: { uniq_id: 'p-beta' } },
    { status: 403, error: 'You have left this project.' },
  );
  await startAnew();
  await button('Board').click();
  await expect.poll(cards).toBe(START);

  desktop.fail({ path: '/scrum/api/sprint/board', times: 1 }, { status: 500, error: 'The database is asleep.' });
  await page.getByPlaceholder('Search tasks').fill('login');
  await page.getByText('The database is asleep.').waitFor();
  expect(await cards()).toBe(''); // other tasks would look like those that were asked for
  await button('Retry').click();
  await expect.poll(cards).toBe('5 | 4 | ');

  await goTo('Beta');
  await page.getByText('Could not load project: You have left this project.').waitFor();
  desktop.clearRules();
  await button('Retry').click();
  await column('New').waitFor();
  expect(await page.getByPlaceholder('Search tasks').inputValue()).toBe('login');
});

test('a long title takes two lines of its card, even when it is a single word', async () => {
  const words = 'One more word '.repeat(15);
  const word = 'Donaudampfschifffahrt'.repeat(10);
  desktop.world.tasks.need(4).title = words;
  desktop.world.tasks.need(7).title = word;
  await startAnew();
  await button('Board').click();
  for (const title of [words.trim(), word]) {
    const lines = await button(title).evaluate(
      element => element.clientHeight / parseFloat(getComputedStyle(element).lineHeight),
    );
    expect(Math.round(lines)).toBe(2);
  }
});
