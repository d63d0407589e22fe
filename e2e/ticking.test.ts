// Ticking off one item after the other, as people do: they aim at the next one while the last is still being saved.
import type { Locator } from 'playwright-core';
import { beforeEach, expect, test } from 'vitest';
import { button, desktop, openTabs, page, startAnew } from './signed-in.js';

/** The time between two clicks. If a target moves in this time, the click misses it. */
const PACE_MS = 1000;
/** The user reads a row first, with the pointer where the last click was. */
const READ_MS = 3500;
const NAMES = ['One', 'Two', 'Three', 'Four', 'Five', 'Six'];

/** If the computer is blocked for two seconds, the app takes the user for done. A failure then proves nothing. */
let wasBlocked = false;
const UNLESS_BLOCKED = { retry: { count: 3, condition: () => wasBlocked } };

/** Clicks where the target was when the user began to aim. */
async function clickAsAimed(target: Locator, pace = PACE_MS): Promise<void> {
  const begun = performance.now();
  const { x, y, width, height } = (await target.boundingBox())!;
  await page.waitForTimeout(pace);
  await page.mouse.click(x + width / 2, y + height / 2);
  wasBlocked ||= performance.now() - begun > pace + 1000;
}

/** The same with the pointer on its way all the time, as a hand moves it. */
async function moveAndClick(target: Locator): Promise<void> {
  const begun = performance.now();
  const { x, y, width, height } = (await target.boundingBox())!;
  for (let away = 20; away > 0; away--) {
    await page.mouse.move(x + width / 2 + away, y + height / 2);
    await page.waitForTimeout(PACE_MS / 20);
  }
  await page.mouse.click(x + width / 2, y + height / 2);
  wasBlocked ||= performance.now() - begun > PACE_MS + 1000;
}

const checkbox = (name: string) => page.locator('li, [data-row]').filter({ hasText: name }).getByRole('checkbox');
const tick = (name: string, pace?: number) => clickAsAimed(checkbox(name), pace);

const rowOf = (key: number) => page.getByRole('row').filter({ has: page.getByRole('button', { name: `#${key}`, exact: true }) });

beforeEach(() => {
  wasBlocked = false;
  desktop.delay({ path: '/**' }, 100);
});

async function openTodos() {
  for (const [position, label] of NAMES.entries())
    desktop.world.todos.add({
      user_id: 7,
      label,
      position,
      created: '2026-05-10T12:00:00Z',
      is_completed: false,
      completed_at: null,
    });
  await startAnew();
  await button('To-dos').click();
}

const startWith = (...tabs: object[]) =>
  startAnew({ 'qv.workbench': JSON.stringify({ state: { tabs, activeTabId: 'tab', rightCollapsed: true }, version: 0 }) });

async function openWiki(...tabs: object[]) {
  for (const text of NAMES)
    desktop.world.wiki.actions.add({ document_id: 1, text, assignee_id: 7, due_date: null, is_done: false });
  await startWith(...tabs);
}

async function openPage() {
  await openWiki({ id: 'tab', kind: 'wiki-page', title: 'Page', params: { docId: 1, source: 'qd' } });
  await page.getByRole('complementary', { name: 'Page details' }).getByRole('tab', { name: 'Actions' }).click();
}

async function openChecklist() {
  for (const label of NAMES) desktop.world.checklistItems.add({ group_id: 1, label, is_checked: false });
  await startWith({ id: 'tab', kind: 'task', title: 'Task', params: { taskId: 4 } });
}

async function openLinkedPages() {
  const { wiki } = desktop.world;
  wiki.links.removeWhere(() => true);
  // At the end of a scrolled screen, a removed row would not move those below it.
  for (const title of [...NAMES, ...Array<string>(20).fill('Another')]) {
    const { id } = wiki.pages.add({ ...wiki.pages.need(1), title });
    wiki.links.add({ document_id: id, target_type: 'task', target_id: 4 });
  }
  await startWith({ id: 'tab', kind: 'task', title: 'Task', params: { taskId: 4 } });
  await page.getByText('1 open / 1').waitFor(); // the defects above the pages have loaded
}

const linkedPages = () =>
  [...desktop.world.wiki.links].slice(0, 3).map(link => desktop.world.wiki.pages.need(link.document_id).title);
const doneTodos = () => [...desktop.world.todos].flatMap(({ label, is_completed }) => (is_completed ? [label] : []));
const closed = () => [...desktop.world.tasks].flatMap(({ id, custom_status_id }) => (custom_status_id === 3 ? [id] : []));
const doneActions = () => [...desktop.world.wiki.actions].flatMap(({ text, is_done }) => (is_done ? [text] : []));

test.each([
  ['to-dos', openTodos, doneTodos],
  ["the wiki's home", () => openWiki({ id: 'tab', kind: 'wiki', title: 'Wiki', params: {} }), doneActions],
  ['a wiki page', openPage, doneActions],
])('%s: each click hits its target, and can be undone', UNLESS_BLOCKED, async (_, open, done) => {
  await open();
  await checkbox('Six').waitFor();
  for (const name of ['One', 'Two', 'Three']) await tick(name);
  await tick('Four', READ_MS);
  await expect.poll(done).toEqual(['One', 'Two', 'Three', 'Four']);
  await tick('Four');
  await expect.poll(done).toEqual(['One', 'Two', 'Three']);
});

test.each([
  ['a wiki page', openPage, 'Remove action item', () => [...desktop.world.wiki.actions].map(({ text }) => text)],
  ["a task's wiki pages", openLinkedPages, 'Unlink page', linkedPages],
  ["a task's checklist", openChecklist, /^Delete/, () => [...desktop.world.checklistItems].slice(3).map(({ label }) => label)],
])('%s: each click removes its target', UNLESS_BLOCKED, async (_, open, name, left) => {
  await open();
  const item = (text: string) => page.getByRole('listitem').filter({ hasText: text });
  await item('Six').scrollIntoViewIfNeeded();
  for (const text of ['One', 'Two', 'Three']) await clickAsAimed(item(text).getByRole('button', { name }));
  await expect.poll(left).toEqual(['Four', 'Five', 'Six']);
  await item('Three').waitFor({ state: 'detached' });
});

test('the spreadsheet: tasks that are closed one after the other stay until the user is done', UNLESS_BLOCKED, async () => {
  await startAnew({ 'qv.taskList.view': 'spreadsheet' });
  await button('Tasks').click();
  await button('Hide closed').click();
  await rowOf(8).waitFor({ state: 'detached' });
  for (const key of [1, 3, 4]) {
    await clickAsAimed(rowOf(key).getByRole('combobox', { name: 'Status', exact: true }));
    await page.getByRole('option', { name: 'Done', exact: true }).click();
  }
  await expect.poll(closed).toEqual([1, 3, 4, 8]);
  await rowOf(4).waitFor({ state: 'detached' });
});

test('the list: while tasks are ticked for a common change, none moves when an agent changes it', UNLESS_BLOCKED, async () => {
  const box = (title: string) => page.getByRole('checkbox', { name: `Select ${title}`, exact: true });
  await startAnew();
  await button('Tasks').click();
  await clickAsAimed(box('Customer accounts'));
  desktop.world.tasks.need(6).milestone_id = 21;
  await page.evaluate(() => dispatchEvent(new CustomEvent('qv:task-updated', { detail: { taskId: 6, source: 'qd' } })));
  await clickAsAimed(box('Fix login'));
  const ticked = page.getByRole('checkbox', { name: /^Select (?!all)/, checked: true });
  const labels = await ticked.evaluateAll(all => all.map(({ ariaLabel }) => ariaLabel));
  expect(labels).toEqual(['Select Customer accounts', 'Select Fix login']);
});

test('the list: tasks that are closed in the pane beside it stay until the user is done', UNLESS_BLOCKED, async () => {
  const listed = (title: string) => page.getByRole('row').filter({ hasText: title });
  const pane = page.getByRole('complementary', { name: 'Details' });
  await startAnew();
  await button('Tasks').click();
  await button('Hide closed').click();
  await listed('Remove the old pricing page').waitFor({ state: 'detached' });
  for (const title of ['Customer accounts', 'Sign in with a work account', 'Fix login']) {
    await clickAsAimed(listed(title));
    await pane.getByRole('button', { name: 'Edit Title' }).getByText(title).waitFor();
    await pane.getByRole('combobox', { name: 'Status', exact: true }).click();
    await page.getByRole('option', { name: 'Done', exact: true }).click();
  }
  await expect.poll(closed).toEqual([1, 3, 4, 8]);
  await listed('Fix login').waitFor({ state: 'detached' });
});

test('My Work: a click shows its task while the projects are still answering', UNLESS_BLOCKED, async () => {
  const task = page.getByRole('row').filter({ hasText: 'Fix login' });
  await startAnew();
  await button('My Work').click();
  await task.waitFor();
  for (const id of [1, 3, 8]) Object.assign(desktop.world.tasks.need(id), { assign_to: 7, due_date: '2020-01-01' });
  desktop.delay({ path: '/scrum/api/backlog' }, PACE_MS / 2);
  await button('Refresh').click();
  await moveAndClick(task);
  await page.getByRole('row', { selected: true }).filter({ hasText: 'Fix login' }).waitFor({ timeout: 5000 });
  await page.getByRole('row').filter({ hasText: 'Customer accounts' }).waitFor();
});

test('the wiki: who comes back from a page opens the next one that was viewed', UNLESS_BLOCKED, async () => {
  const { pages, visits } = desktop.world.wiki;
  visits.set(
    7,
    NAMES.map(title => `page:${pages.add({ ...pages.need(1), title }).id}`),
  );
  const wiki = { id: 'tab', kind: 'wiki', title: 'Wiki', params: {} };
  const recent = page.getByRole('region', { name: 'Recently viewed' }).getByRole('button');
  await startWith(wiki);
  await recent.getByText('Three').click();
  await button('Add to favourites').click();
  await button('Remove from favourites').waitFor();
  desktop.delay({ path: '/wiki/docs/api/**' }, PACE_MS / 2);
  await page.getByRole('tab', { name: 'Wiki' }).click();
  await moveAndClick(recent.getByText('Two'));
  await expect.poll(openTabs).toEqual(['Wiki', 'Three', 'Two']);
});
