// What the user has typed or moved reaches the right server, whatever happens to the screen meanwhile.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, onTestFinished, test } from 'vitest';
import { until } from '../dev/test-app.js';
import {
  app,
  button,
  desktop,
  endSession,
  goTo,
  openTask,
  page,
  press,
  reloadPage,
  restartApp,
  startAnew,
  v4,
} from './signed-in.js';

/**
 * These tests type into or drag things in the running app, take the screen away in the middle, and
 * then look at the server's own records to see what was saved. The state they share is the
 * in-memory world of the desktop server: tests change it directly to set a scene and poll it
 * afterwards, because a save ends some time after the key or click that caused it. Failure and
 * delay rules have to be set before the step that triggers the request. The board tests also look
 * at the v4 server, whose task ids overlap with those of the desktop server.
 */
const stored = (id = 4) => desktop.world.tasks.need(id);
const row = (key: number) => page.getByRole('row').filter({ has: button(`#${key}`) });
const column = (name: string) => page.getByRole('region', { name, exact: true });
/**
 * The event names task 1, while the tests that use it are about tasks 4 and 6. It only serves to
 * make the app load its lists again.
 */
const tellOfChange = () =>
  page.evaluate(() => dispatchEvent(new CustomEvent('qv:task-updated', { detail: { taskId: 1, source: 'qd' } })));

/**
 * Ends with the mouse button still down, so that the caller can change something in mid-drag; the
 * caller has to release it. A short move of 10 pixels comes before the long one, which is split
 * into 4 steps, so the page sees a gradual drag and not one jump.
 */
async function carry(title: string, to: string) {
  const [from, there] = [(await button(title).boundingBox())!, (await column(to).boundingBox())!];
  await page.mouse.move(from.x + 5, from.y + 5);
  await page.mouse.down();
  await page.mouse.move(from.x + 15, from.y + 5);
  await page.mouse.move(there.x + 50, there.y + 90, { steps: 4 });
  await page.getByText(`is over ${to}.`).waitFor({ state: 'attached' });
}

test('a due date is saved as the field last showed it', async () => {
  stored().due_date = '2031-05-10';
  await openTask();
  const due = page.getByLabel('Due date', { exact: true });
  await due.focus();
  await press('2', '5');
  // Both digits must have arrived before Ctrl+W closes the tab. The field then holds only "25",
  // and the month and year come from the old date: 2031-05-10 becomes 2031-05-25.
  await expect.poll(() => due.inputValue()).toBe('25');
  await press('ctrl+w');
  await expect.poll(() => stored().due_date).toBe('2031-05-25');

  await openTask();
  await due.focus();
  // One BackSpace is enough to empty the field after it gets the focus. An empty field has to be
  // stored as null, not as an empty text.
  await press('BackSpace', 'Tab');
  await expect.poll(() => stored().due_date).toBe(null);
});

test.each([
  ['another tab is chosen', () => page.getByRole('tab', { name: 'Home' }).click()],
  ['its tab is closed', () => page.getByRole('tablist', { name: 'Open tabs' }).getByLabel('Close Fix login').click()],
  ['Ctrl+W is pressed', () => press('ctrl+w')],
])('an open field is saved when %s', async (_, leave) => {
  await openTask();
  // Home is visited first so that there is another tab to choose, and then the task comes to the
  // front again for the edit.
  await button('Home').click();
  await page.getByRole('tab', { name: 'Fix login' }).click();
  await button('Edit Title').click();
  await page.keyboard.type('Typed');
  await leave();
  await expect.poll(() => stored().title).toBe('Typed');
  // Leaving a field can trigger a save in more than one way, so the text must have been sent
  // exactly once. Requests without a body need the fallback, as JSON.stringify(undefined) is not a
  // string.
  expect(desktop.log().filter(({ body }) => JSON.stringify(body ?? '').includes('Typed'))).toHaveLength(1);
});

test.each([
  ['its tab is closed', () => press('ctrl+w')],
  ['the page reloads', reloadPage],
])('a text that could not be saved when %s is kept until it is saved', async (_, leave) => {
  await openTask();
  await button('Edit Title').click();
  await page.keyboard.type('Typed');
  // Forty lines make the message taller than a toast should grow, which could push the user's own
  // text out of it.
  const error = 'The disk is full.\n'.repeat(40);
  desktop.fail({ method: 'PATCH', path: '/scrum/api/tasks/4/title' }, { status: 500, error });
  await leave();
  const toast = page.getByRole('listitem').filter({ hasText: 'The disk is full.' });
  // Runs inside the page. With the toast ending at 700 and the text at 660 it gives 40; a text
  // pushed down to 900 would give -200 and fail the test.
  const spaceBelow = (text: Element) => text.closest('li')!.getBoundingClientRect().bottom - text.getBoundingClientRect().bottom;
  expect(await toast.getByText('Typed').evaluate(spaceBelow), 'the text is in sight').toBeGreaterThan(0);
  expect(stored().title).toBe('Fix login');
  // The failure rule has no limit on its uses, so "Try again" would meet it again if it stayed.
  desktop.clearRules();
  await toast.getByRole('button', { name: 'Try again' }).click();
  await expect.poll(() => stored().title).toBe('Typed');
  await toast.waitFor({ state: 'detached' });
});

test.each([
  ['the sign-in ends', endSession],
  ['the app is quit behind another window', quitBehindOthers],
])('an open field is saved when %s', async (_, leave) => {
  await openTask();
  await button('Edit Title').click();
  await page.keyboard.type('Typed');
  await leave();
  await expect.poll(() => stored().title).toBe('Typed');
});

async function quitBehindOthers(): Promise<void> {
  const other = spawn('xterm', [], { env: app.env, stdio: 'ignore' });
  // Listening starts before anything can end xterm, so the exit event cannot be missed by the
  // cleanup.
  const gone = once(other, 'exit');
  onTestFinished(async () => {
    other.kill();
    await gone;
  });
  await app.xdotool('search', '--sync', '--onlyvisible', '--class', 'xterm', 'windowfocus', '--sync');
  // The quit has to happen while the app lacks the keyboard, as the field may then get no ordinary
  // blur to save on.
  await until('the keyboard to go', () => page.evaluate(() => !document.hasFocus()));
  await restartApp();
}

test('of several texts that could not be saved, only the newest is in sight until the mouse is on them', async () => {
  // Ctrl+W on task 4 brings task 6 to the front, so the loop below types "Older" into the first
  // and "Newer" into the second.
  const tabs = [4, 6].map(taskId => ({ id: `${taskId}`, kind: 'task', title: 'Task', params: { taskId, source: 'qd' } }));
  await startAnew({ 'qv.workbench': JSON.stringify({ state: { tabs, activeTabId: '4' }, version: 0 }) });
  desktop.fail({ method: 'PATCH', path: '/scrum/api/tasks/*/title' }, { status: 500, error: 'The disk is full.' });
  const held = (text: string) => page.locator('[data-sonner-toast]').getByText(text);
  for (const text of ['Older', 'Newer']) {
    await button('Edit Title').click();
    await page.keyboard.type(text);
    await press('ctrl+w');
    await held(text).waitFor();
  }
  // Playwright counts an element with opacity 0 as visible. This check does not, so it can tell a
  // toast hidden behind the newest one.
  const isSeen = (text: string) => held(text).evaluate(element => element.checkVisibility({ opacityProperty: true }));
  const seen = () => Promise.all(['Older', 'Newer'].map(isSeen));
  await expect.poll(seen).toEqual([false, true]);
  await held('Newer').hover();
  await expect.poll(seen).toEqual([true, true]);
});

test('a row of the spreadsheet stays while it is edited, although a reload would remove it', async () => {
  await startAnew({ 'qv.taskList.view': 'spreadsheet' });
  await button('Tasks').click();
  await row(6).getByRole('button', { name: 'Edit Title' }).click();
  await page.keyboard.type('Half a th');
  const empty = { tasksByGroup: null, statuses: null, sprints: null, members: null };
  desktop.reply({ path: '/scrum/api/backlog' }, 200, { success: true, data: empty });
  await tellOfChange();
  // Real key presses go to whatever has the focus, 100 ms apart, so the reload falls between them.
  // If it removed the row, "ought" would be lost.
  await app.xdotool('type', '--delay', 100, 'ought\n');
  await expect.poll(() => stored(6).title).toBe('Half a thought');
  await page.getByText('No tasks match the current filters.').waitFor();
});

test('a card that a reload removes during a drag is still moved', async () => {
  await startAnew();
  await button('Board').click();
  await carry('Fix login', 'Done');
  // Without its milestone the card drops out of the board at the next load, while the mouse still
  // holds it.
  stored().milestone_id = null;
  await tellOfChange();
  await column('Doing').getByText('Fix login').waitFor({ state: 'detached' });
  await page.mouse.up();
  await expect.poll(() => stored().custom_status_id).toBe(3);
});

test('moves of one card are saved one after the other, and in their own project', async () => {
  await startAnew();
  await button('Board').click();
  const moves = { path: '/scrum/api/tasks/4/status' };
  // Only the first move is slow. If both were sent at once, "New" (1) would be stored first and
  // "Done" (3) would overwrite it 4 seconds later.
  desktop.delay({ ...moves, times: 1 }, 4000);
  for (const to of ['Done', 'New']) {
    await carry('Fix login', to);
    await page.mouse.up();
    await column(to).getByText('Fix login').waitFor();
  }
  // The drag library ignores clicks for a moment after a drop.
  await page.evaluate(() => new Promise(resolve => setTimeout(resolve, 50)));
  // The project changes while the first save is still open and the second has to wait, so the
  // waiting one must remember where it belongs.
  await goTo('Vega');
  await column('Doing').getByText('Fix parcel map').waitFor();
  expect(await button('Fix login').count()).toBe(0);
  await expect.poll(() => stored().custom_status_id).toBe(1);
  expect(desktop.counts(moves).mostOpen).toBe(1);
  // Vega's server has a task 4 of its own, which a move sent to the wrong server would have
  // changed.
  expect(v4.world.tasks.need(4).custom_status_id).toBe(2);
});

test('hostile markup breaks no task, and an edited description keeps what is not shown', async () => {
  const hidden = [
    '<iframe src="https://example.test/"></iframe>',
    '<svg><circle r="1"></circle></svg>',
    '<input type="checkbox" checked="">',
  ];
  stored().message = `<p>Word</p><p>${hidden.join(' ')}</p>`;
  const [first, second] = desktop.world.comments.where(comment => comment.task_id === 4);
  // Controls in a form hide its properties of the same name, and an image named "body" hides
  // document.body. Code that reads these properties directly would get an element instead.
  first!.body = '<p>Still here</p><form><input name="localName"><input name="childNodes"></form><img name="body">';
  second!.body = '<br>'.repeat(70_000);
  await openTask();
  await page.getByRole('heading', { name: 'Description' }).hover();
  await button('Edit').click();
  await page.keyboard.press('Control+Home');
  await page.keyboard.type('A ');
  await page.keyboard.press('Control+Enter');
  // The comparison is exact: apart from the typed "A ", the parts that the editor does not show
  // have to come back unchanged.
  await expect.poll(() => stored().message).toBe(`<p>A Word</p><p>${hidden.join(' ')}</p>`);
  await page.getByRole('tab', { name: 'Comments' }).click();
  await page.locator('.markup > p', { hasText: 'Still here' }).waitFor();
});
