// The command palette in the running app, with real key presses, as the browser itself uses most of these keys.
import { beforeEach, expect, test } from 'vitest';
import { desktop, app, page, press, startAnew } from './signed-in.js';

const type = (text: string) => app.xdotool('type', text);
const palette = () => page.getByRole('dialog', { name: 'Command palette' });
/**
 * The texts come as an array, so comparing with one title also proves that no second tab counts as
 * selected.
 */
const selected = () => page.getByRole('tablist', { name: 'Open tabs' }).getByRole('tab', { selected: true }).allInnerTexts();
const isDark = () => page.evaluate(() => document.documentElement.classList.contains('dark'));

/**
 * Return runs whatever entry is selected at that moment, so the wanted one must be selected before
 * the key is pressed. Waiting for the palette to go lets the next call open it again instead of
 * closing it with the same key.
 */
async function choose(text: string, entry: string) {
  await press('ctrl+k');
  await palette().waitFor();
  await type(text);
  await palette().getByRole('option', { name: entry, selected: true }).waitFor();
  await press('Return');
  await palette().waitFor({ state: 'detached' });
}

beforeEach(() => startAnew());

test('a task is found on the server and opens in a tab', async () => {
  await choose('login', 'ALP-4 Fix login');
  await expect.poll(() => selected()).toEqual(['Fix login']);
  const stored = await page.evaluate(() => qvStored['qv.workbench']);
  // This compares raw JSON text, so the order of the keys counts as well as their values.
  expect(stored).toContain('"params":{"taskId":4,"source":"qd"}');
  await choose('open hom', 'Go to Home');
  await expect.poll(() => selected()).toEqual(['Home']);
});

test('beside the first results, it says that tasks are still being searched, and why none were found', async () => {
  const path = '/scrum/api/backlog';
  // The request stays open, which keeps the search in its waiting state for as long as the test
  // needs to see it.
  desktop.fail({ path }, 'hang');
  await press('ctrl+k');
  await type('open hom');
  await palette().getByRole('option', { name: 'Go to Home' }).waitFor();
  await palette().getByRole('status').getByText('Searching tasks...').waitFor();
  desktop.fail({ path }, { status: 503, error: 'Asleep.' });
  // The new failure applies to a new request, so one more letter is typed to start another search,
  // now for "open home".
  await type('e');
  await palette().getByRole('status').getByText('Asleep.').waitFor();
  await press('Escape');
});

test('it closes with its own key and returns the focus', async () => {
  await page.getByRole('button', { name: 'Wiki', exact: true }).focus();
  await press('ctrl+k');
  await palette().waitFor();
  await press('ctrl+k');
  await palette().waitFor({ state: 'detached' });
  // Polled, since the focus may come back a moment after the palette has left the page.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe('Wiki');
});

test('the entry that Enter runs is in sight, even when a search begins at the end of the list', async () => {
  await press('ctrl+k');
  // The filter on the selected state makes each wait for an entry also a check that this entry is
  // the one Enter would run.
  const entry = (name: string) => palette().getByRole('option', { name, selected: true });
  await entry('Go to Home').waitFor();
  // This scrolls the list to its end. Typing then selects an entry near the top, which would stay
  // out of view if the list kept its old position.
  await press('End');
  await entry('Home').getByText('Current tab').waitFor();
  await type('e');
  const isInSight = () =>
    entry('Go to Home').evaluate(option => {
      const { top, bottom } = option.getBoundingClientRect();
      const list = option.closest('[role="listbox"]')!.getBoundingClientRect();
      // Both edges must lie within the list, so an entry that is cut off halfway does not count.
      return top >= list.top && bottom <= list.bottom;
    });
  await expect.poll(isInSight).toBe(true);
});

test('it opens the New tab menu, but does not open over it, and closes any other menu', async () => {
  await choose('launcher', 'New tab menu');
  const search = page.getByPlaceholder('Search tabs, terminals, agents...');
  // The menu must have the focus before the next keys, or they would go to the page and prove
  // nothing about the open menu.
  await expect.poll(() => search.evaluate(field => field === document.activeElement)).toBe(true);
  // Escape follows at once and closes the menu. Had the first key opened the palette over it, the
  // two checks below would notice one or the other still there.
  await press('ctrl+k', 'Escape');
  await search.waitFor({ state: 'detached' });
  expect(await palette().count()).toBe(0);

  await page.getByRole('button', { name: /ann.lee@/ }).press('Enter');
  await page.getByRole('menu').waitFor();
  await press('ctrl+k');
  await palette().waitFor();
  await press('Escape');
  await palette().waitFor({ state: 'detached' });
  expect(await page.getByRole('menu').count()).toBe(0);
});

test('it switches the theme, even after the theme was chosen elsewhere', async () => {
  const before = await isDark();
  // Starting from light, this goes to dark, the menu sets light again, and the second turn must
  // give dark. A toggle that went by its own last choice, rather than by the current theme, would
  // fail at that last step.
  const turn = () => choose('appearance', 'Toggle light and dark theme');
  await turn();
  await expect.poll(isDark).toBe(!before);
  await page.getByRole('button', { name: /ann.lee@/ }).press('Enter');
  await page.getByRole('menuitem', { name: 'Theme' }).press('ArrowRight');
  await page.getByRole('menuitemradio', { name: before ? 'Dark' : 'Light' }).press('Enter');
  await expect.poll(isDark).toBe(before);
  await turn();
  await expect.poll(isDark).toBe(!before);
});
