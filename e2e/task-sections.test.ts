// Defects and wiki pages of a task in the running app.
import { expect, test } from 'vitest';
import { connectAgent } from '../dev/bridge.js';
import { app, button, desktop, hasFocus, openTabs, openTask, page, v4 } from './signed-in.js';

test('a defect opens on its own server', async () => {
  await openTask('qd');
  await page.getByText('1 open / 1').waitFor();
  await button('Open defect').click();
  await expect.poll(openTabs).toEqual(['Fix login', 'BUG-1']);
  await openTask('v4');
  await page.getByText('QA and fix agents for v4 tasks arrive with the Agent Board link to v4.').waitFor();
  await button('Open defect').click();
  // A v4 defect is handed to the browser of the system instead of a tab, so the list of tabs below
  // has nothing but the task.
  await expect.poll(() => app.asked('xdg-open')).toContain(`${v4.url}/test-lab#/defects/${[...v4.world.defects][0]!.id}`);
  expect(await openTabs()).toEqual(['Fix parcel map']);
});

test('what an agent adds is shown at once, and stays when the server is in trouble', async () => {
  await openTask('qd');
  const { url, headers } = await app.bridgeAddress();
  const agent = await connectAgent(url, headers);
  await agent.call('create_defect', {
    project_id: '11',
    task_id: '4',
    source: 'qd',
    title: 'No error for a wrong password',
    severity: 'minor',
  });
  await page.getByText('2 open / 2').waitFor();
  const defects = page.getByRole('listitem').filter({ has: button('Open defect') });
  // Each row's text has the number, title and severity on its first three lines, and what follows
  // is cut off. The defect added last comes first.
  expect((await defects.allInnerTexts()).map(text => text.split('\n').slice(0, 3).join(' '))).toEqual([
    'BUG-2 No error for a wrong password Minor',
    'BUG-1 Login keeps failing after a password change Critical',
  ]);
  // Fails once, so that the Retry below gets through. The two rows must stay on the page beside
  // the error.
  desktop.fail({ path: '/test-lab/**', times: 1 }, { status: 500, error: 'Asleep.' });
  await button('Refresh defects').click();
  await page.getByText('Defects unavailable: Asleep.').waitFor();
  expect(await defects.count()).toBe(2);
  await button('Retry').click();
  await page.getByText('Defects unavailable').waitFor({ state: 'detached' });
});

test('wiki pages are unlinked, and found and linked', async () => {
  const links = () => [...desktop.world.wiki.links].map(({ document_id, target_id }) => [document_id, target_id]);
  await openTask('qd');
  await button('Unlink page').click();
  await page.getByText('No wiki pages linked.').waitFor();
  expect(links()).toEqual([]);
  await page.getByRole('checkbox').first().hover(); // as if to tick it, for which other lists would wait
  await button('Link page').press('Enter');
  const search = { path: '/wiki/docs/api/search' };
  // The first search gets no answer, so the page stays at "Searching..." until the next letter
  // starts a second one, which must show its own error all the same.
  desktop.fail(search, 'hang');
  await page.keyboard.type('zebra');
  await page.getByText('Searching...').waitFor();
  desktop.fail(search, { status: 500, error: 'Asleep.' });
  await page.keyboard.type('s');
  await page.getByText('Asleep.').waitFor();
  desktop.clearRules();
  await page.keyboard.type('!');
  await page.getByText('No pages match.').waitFor();
  await page.keyboard.press('Control+a');
  await page.keyboard.type(' sign ');
  await page.getByRole('option', { name: 'How signing in works' }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByText('Linked "How signing in works"').waitFor();
  await button('How signing in works').waitFor({ timeout: 3000 });
  expect(links()).toEqual([[1, 4]]);
});

test('a new page that could not be linked at first is not created twice, nor is its space', async () => {
  const { wiki } = v4.world;
  // With no space left that belongs to the project, the form offers to create one, shown as "New
  // space: Vega".
  wiki.spaces.need(1).project_id = null;
  await openTask('v4');
  v4.delay({ path: '/wiki/docs/api/spaces', times: 1 }, 1000);
  await button('New page').click();
  await page.keyboard.type(' Scan order '); // while the spaces load
  await page.getByRole('combobox', { name: 'Wiki space' }).filter({ hasText: 'New space: Vega' }).waitFor();
  // One step fails per round: saving the space, creating the page, linking it. Each rule counts
  // once, so the next Enter gets past that step and on to the next. What was already made has to
  // be used again, or the counts below would exceed two spaces and two pages.
  for (const [path, error, after] of [
    ['spaces/save', 'The answer is lost.', true],
    ['doc-create', 'No pages today.', false],
    ['link-task', 'No links today.', false],
  ] as const) {
    v4.fail({ path: `/wiki/docs/api/${path}`, times: 1, after }, { status: 500, error });
    await page.keyboard.press('Enter');
    await page.getByText(error).waitFor();
  }
  // The form is closed and opened again, and Enter is pressed without typing a title, so the title
  // and the page already made must outlast the form.
  await button('Cancel').click();
  await button('New page').click();
  await page.getByRole('combobox', { name: 'Wiki space' }).waitFor();
  await page.getByRole('textbox', { name: 'New page title' }).press('Enter');
  await button('Scan order').waitFor();
  expect([[...wiki.spaces].length, [...wiki.pages].map(({ title }) => title)]).toEqual([
    2,
    ['How the map finds a van', 'Scan order'],
  ]);
  await expect.poll(() => app.asked('xdg-open')).toContain(`${v4.url}/wiki/docs#/doc/2?edit=1`);
});

test('the next title can be typed while a page is created, which then does not come to the front', async () => {
  await openTask('qd');
  await button('New page').click();
  const title = page.getByRole('textbox', { name: 'New page title' });
  async function typeNext(): Promise<void> {
    await button('Creating').waitFor();
    await page.keyboard.press('Control+a');
    await page.keyboard.type('Van order');
  }
  // The typing waits for the button "Creating", and its promise is given to the server's delay, so
  // the answer comes after the next title is written. Both must be in place before Enter sends the
  // request.
  const typed = typeNext();
  desktop.delay({ path: '/wiki/docs/api/doc-create', times: 1 }, typed);
  await title.fill('Scan order');
  await title.press('Enter');
  await typed;
  await page.getByText('Created the wiki page "Scan order".').waitFor();
  expect([await openTabs(), await title.inputValue(), await hasFocus(title)]).toEqual([['Fix login'], 'Van order', true]);
  // Nothing is typed during this second request, so its page does come to the front, unlike the
  // first.
  await title.press('Enter');
  await expect.poll(openTabs).toEqual(['Fix login', 'Van order']);
});
