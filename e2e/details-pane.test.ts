// The pane beside the tabs, in the running app: it follows what the user selects and opens.
import { beforeEach, expect, test } from 'vitest';
import { connectAgent } from '../dev/bridge.js';
import { app, desktop, hasFocus, page, startAnew } from './signed-in.js';

beforeEach(() => startAnew());

const pane = () => page.getByRole('complementary', { name: 'Details' });
const inPane = (name: string) => pane().getByRole('button', { name, exact: true });
const row = (title: string) => page.getByRole('row').filter({ hasText: title });

test('a task that is selected in the list is read and changed beside it', async () => {
  await page.keyboard.press('t');
  // The pane is hidden first, so selecting a row also has to bring it back: the next click is
  // inside it.
  await page.getByRole('button', { name: 'Hide details pane' }).click();
  await row('Fix login').click();
  await inPane('Edit Title').click();
  // Typed without clearing the field. The title becomes exactly this text only if editing starts
  // with the old title selected.
  await page.keyboard.type('Mend the login');
  await page.keyboard.press('Enter');
  await row('Mend the login').waitFor();
  await expect.poll(() => desktop.world.tasks.need(4).title).toBe('Mend the login');

  await pane().getByRole('region', { name: 'Subtasks' }).getByRole('button').first().click();
  await pane().getByRole('heading', { name: 'Details' }).waitFor();
  await inPane('Open').click();
  expect(await page.getByRole('tab', { name: /^Test/ }).getAttribute('aria-selected')).toBe('true');
  await page.getByRole('tab', { name: 'Tasks' }).click();
  await inPane('Close quick view').click();
  await pane().getByRole('region', { name: 'Agent activity' }).waitFor();
});

test('Enter on a card moves the focus to its details, also a second time', async () => {
  await page.keyboard.press('b');
  const card = page.getByRole('article').filter({ hasText: 'Fix login' }).getByRole('button').first();
  // In the second round the pane already shows this task, so nothing in it changes, and Enter must
  // move the focus all the same.
  for (const _ of ['first', 'second']) {
    await card.focus();
    await page.keyboard.press('Enter');
    await expect.poll(() => hasFocus(pane().getByRole('group', { name: 'Details' }))).toBe(true);
  }
});

test('a task that cannot be loaded says why, and Retry loads it', async () => {
  await page.keyboard.press('t');
  // Only the first request fails, so Retry gets the real task. If the app silently asked again by
  // itself, the message might never show.
  desktop.reply({ path: '/scrum/api/tasks/4/detail', times: 1 }, 500, { success: false, error: 'The database is away.' });
  await row('Fix login').click();
  await pane().getByText('The database is away.').waitFor();
  await inPane('Retry').click();
  await inPane('Edit Title').getByText('Fix login').waitFor();
});

test('a toast stays above the buttons of the pane while a comment grows there', async () => {
  await page.keyboard.press('t');
  await row('Fix login').click();
  // Forty lines of error text would fill much of the window. The toast must stay below half of its
  // height, as checked further down.
  desktop.fail({ method: 'POST', path: '/scrum/api/tasks/4/**' }, { status: 500, error: 'The disk is full.\n'.repeat(40) });
  const comment = pane().getByPlaceholder('Add a comment');
  await comment.fill('Text');
  await inPane('Comment').click();
  const toast = page.getByRole('listitem').filter({ hasText: 'The disk is full.' });
  await toast.hover(); // it stays while the mouse is on it
  expect((await toast.boundingBox())!.height).toBeLessThan((await page.evaluate(() => innerHeight)) / 2);
  await comment.fill('Line\n'.repeat(12));
  // `| 0` cuts off the fraction, so 640.8 becomes 640.
  const bottomOf = async () => (await toast.evaluate(element => element.getBoundingClientRect().bottom)) | 0;
  // Measured after the comment has grown to twelve lines, as the limit that the toast and the
  // comment's own button must keep to.
  const buttons = (await inPane('Open').boundingBox())!;
  // Polled, because the toast may take a moment to reach its place.
  await expect.poll(bottomOf).toBeLessThan(buttons.y);
  await page.keyboard.type('The end.');
  // The "Comment" button must be more than a button's height above "Open". If "Open" is at 700 and
  // 32 high, it has to be above 668.
  await expect.poll(async () => (await inPane('Comment').boundingBox())!.y).toBeLessThan(buttons.y - buttons.height);
  // Sends the comment a second time. It fails again, which gives the second toast.
  await comment.press('Control+Enter');
  await expect.poll(() => toast.count()).toBe(2);
  await toast.first().click(); // the user clicks "Comment" again, which is below both toasts
  // A toast on its way out may still be in the page, so only those not yet marked as removed are
  // counted.
  expect(await toast.and(page.locator('[data-removed=false]')).count()).toBe(0);
  await inPane('Comment').click();
  await toast.waitFor();
});

test('an open task has its agents beside it', async () => {
  // Without `times` this answer stays in force until `desktop.reset()`, which therefore has to
  // come before Retry.
  desktop.reply({ path: '/agent-board/api/board' }, 500, { success: false, error: 'No board today.' });
  await page.keyboard.press('t');
  await row('Fix login').dblclick();
  await pane().getByText('Agent activity unavailable: No board today.').waitFor();
  desktop.reset();
  await inPane('Retry').click();
  await pane().getByText('No agent sessions for this task yet.').waitFor();

  const { url, headers } = await app.bridgeAddress();
  const agent = await connectAgent(url, headers);
  // The change comes through the app's own bridge, so the pane has to show it without a focus
  // event, a reload or a click.
  await agent.call('update_task', { task_id: '4', source: 'qd', title: 'Found by an agent' });
  await pane().getByRole('heading', { name: '#4 Found by an agent' }).waitFor();
  await pane().getByRole('region', { name: 'Agent actions' }).getByText('via MCP').waitFor();
});
