// The user's to-dos in the running app.
import { beforeEach, expect, test } from 'vitest';
import { app, button, desktop, hasFocus, page, press, reloadPage, startAnew } from './signed-in.js';

const ITEMS = { path: '/scrum/api/todos/*' };
const stored = () => [...desktop.world.todos].map(({ label, is_completed }) => (is_completed ? `${label} ✓` : label)).join(', ');
const box = () => page.getByRole('textbox', { name: 'New to-do' });
const tick = (label: string) => page.getByRole('checkbox', { name: `Mark ${label} as` });
const rows = (section: string) =>
  page
    .getByRole('region', { name: section })
    .getByRole('checkbox')
    .evaluateAll(all => all.map(({ ariaLabel }) => ariaLabel!.split(' ')[1]).join(' '));

beforeEach(async () => {
  for (const [at, label] of ['Ask', 'Buy', 'Call'].entries())
    desktop.world.todos.add({
      user_id: 7,
      label,
      position: at + 1,
      created: '2026-05-10T12:00:00Z',
      is_completed: label === 'Call',
      completed_at: label === 'Call' ? '2026-05-11T12:00:00Z' : null,
    });
  await startAnew();
  await button('To-dos').click();
  await page.getByText('1 of 3 done').waitFor();
});

test('with the keyboard alone: written, ticked off, renamed and deleted', async () => {
  await press('n'); // the focus is still on the button that opened the list
  desktop.delay({ method: 'POST', path: '/scrum/api/todos' }, 500);
  await app.xdotool('type', 'Nap');
  const place = await tick('Ask').boundingBox();
  await press('Return');
  await app.xdotool('type', 'no'); // this is already the next to-do
  expect(await tick('Ask').boundingBox()).toEqual(place);
  await expect.poll(stored).toBe('Ask, Buy, Call ✓, Nap');
  await expect.poll(() => box().inputValue()).toBe('no');
  await press('Escape');
  await expect.poll(() => box().inputValue()).toBe('');
  await press('ctrl+z');
  await expect.poll(() => box().inputValue()).toBe('no');
  await press('Escape');
  await expect.poll(() => box().inputValue()).toBe('');

  await press('Tab', 'space'); // the first item
  await expect.poll(stored).toBe('Ask ✓, Buy, Call ✓, Nap');
  await expect.poll(() => rows('Open')).toBe('Buy Nap');
  await press('Tab', 'Tab', 'Return', 'ctrl+a');
  desktop.delay({ ...ITEMS, times: 1 }, 2000);
  await app.xdotool('type', 'Bake');
  await press('Return', 'n'); // typed after Enter by mistake, and not used as a shortcut
  await expect.poll(stored).toBe('Ask ✓, Bake, Call ✓, Nap');
  await press('Tab');
  await page.keyboard.down('Enter');
  await expect.poll(stored).toBe('Ask ✓, Call ✓, Nap');
  await expect.poll(() => hasFocus(page.getByRole('listitem').filter({ hasText: 'Nap' }))).toBe(true);
  for (let i = 0; i < 5; i++) await page.keyboard.down('Enter'); // a held key must not press the next row's buttons
  await page.keyboard.up('Enter');
  expect(stored()).toBe('Ask ✓, Call ✓, Nap');
  await press('Tab', 'space');
  await expect.poll(stored).toBe('Ask ✓, Call ✓, Nap ✓');
  await expect.poll(() => hasFocus(page.getByRole('heading', { name: 'Open 0' }))).toBe(true);
  await press('N');
  await expect.poll(() => hasFocus(box())).toBe(true);
});

test('a finger closes and deletes nothing that only the mouse shows, until it has seen the button', async () => {
  const touch = await page.context().newCDPSession(page);
  async function tap(name: string): Promise<void> {
    const { x, y, width, height } = (await page.getByRole('button', { name, exact: true }).first().boundingBox())!;
    const touchPoints = [{ x: x + width / 2, y: y + height / 2 }];
    await touch.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints });
    await touch.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  }
  const tab = page.getByRole('tab', { name: 'To-dos' });
  await page.getByRole('tab', { name: 'Home' }).click();
  await tap('Close To-dos');
  await expect.poll(() => tab.getAttribute('aria-selected')).toBe('true');

  const remove = button('Delete Ask');
  await tap('Delete Ask');
  await expect.poll(() => remove.evaluate(element => getComputedStyle(element).opacity)).toBe('1');
  expect(stored()).toBe('Ask, Buy, Call ✓');
  const tapAgain = async () => ((await remove.count()) > 0 ? tap('Delete Ask') : undefined);
  await expect.poll(() => tapAgain().then(stored), { interval: 1000 }).toBe('Buy, Call ✓'); // a double tap does not count
});

test('in a newly opened list, typing writes a to-do, and goes on after a look at the menu of a tab', async () => {
  await app.xdotool('type', 'Bat');
  await page.getByRole('tab', { name: 'Home' }).click({ button: 'right' });
  await page.getByRole('menu').waitFor();
  await press('Escape');
  await expect.poll(() => hasFocus(box())).toBe(true);
  await app.xdotool('type', 'he');
  await press('Return');
  await expect.poll(stored).toBe('Ask, Buy, Call ✓, Bathe');
});

test('a pasted text over the limit stays whole, and is not sent until it is shorter', async () => {
  const long = 'Call everybody. '.repeat(40).trim();
  await box().click();
  await page.keyboard.insertText(long);
  await page.getByText('Keep the to-do under 500 characters.').waitFor();
  await press('Return');
  await press('BackSpace');
  await expect.poll(() => box().inputValue()).toBe(long.slice(0, -1));
  await box().fill('Call Bo');
  await press('Return');
  await expect.poll(stored).toBe('Ask, Buy, Call ✓, Call Bo');
});

test('a refused change is undone, and the reason is shown', async () => {
  desktop.fail({ ...ITEMS, times: 1 }, { status: 403, error: 'This list is closed.' });
  await tick('Ask').click();
  await page.getByText('This list is closed.').waitFor();
  await expect.poll(() => rows('Open')).toBe('Ask Buy');
  expect(await tick('Ask').isChecked()).toBe(false);

  desktop.fail({ ...ITEMS, times: 1 }, { status: 500, error: 'Asleep.' });
  await page.getByRole('button', { name: 'Delete Buy' }).click();
  await page.getByText('Asleep.').waitFor();
  await expect.poll(() => rows('Open')).toBe('Ask Buy');

  await tick('Buy').click();
  await page.getByRole('button', { name: /^Completed/ }).click();
  await expect.poll(() => rows('Completed')).toBe('Buy Call');
  desktop.fail({ ...ITEMS, times: 1 }, { status: 500, error: 'Asleep again.' });
  await page.getByRole('button', { name: 'Clear all' }).click();
  await page.getByText('Asleep again.').waitFor();
  await expect.poll(() => rows('Completed')).toBe('Buy'); // the one that failed
  expect(stored()).toBe('Ask, Buy ✓');
});

test('a list that does not load says why, still accepts a new item, and loads on Retry', async () => {
  const list = { method: 'GET', path: '/scrum/api/todos' };
  desktop.fail(list, { status: 500, error: 'Asleep.' });
  await reloadPage();
  await page.getByText('Could not load your to-dos: Asleep.').waitFor();
  await box().fill('Dig');
  await box().press('Enter');
  await expect.poll(stored).toBe('Ask, Buy, Call ✓, Dig');
  expect(await page.getByText(/ done$/).count()).toBe(0); // it is not the only one
  desktop.fail({ path: '/scrum/api/todos', times: 1, method: 'POST' }, { status: 500, error: 'No room.' });
  await box().fill('Eat');
  await box().press('Enter');
  await page.getByText('No room.').waitFor();
  await expect.poll(() => box().inputValue()).toBe('Eat');
  desktop.reply(list, 200, { success: true, data: [] });
  await page.getByRole('button', { name: 'Retry' }).click();
  await page.getByText('Nothing on your list').waitFor();
});

test('a click after a long text was typed hits its target, as the open field is as high as the closed one', async () => {
  await button('Edit To-do').first().click();
  const field = page.getByRole('textbox', { name: 'To-do', exact: true });
  await field.fill('Ask for a longer text '.repeat(20));
  const below = (await tick('Buy').boundingBox())!;
  await page.mouse.move(below.x + 5, below.y + 5);
  await page.mouse.down(); // this closes the field
  await field.waitFor({ state: 'detached' });
  await page.mouse.up();
  await expect.poll(stored).toContain('Buy ✓');
});
