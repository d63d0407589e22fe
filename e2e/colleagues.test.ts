// What others change on the servers appears in the open tabs of the running app when the user comes back.
import { expect, test } from 'vitest';
import { button, choose, desktop, openTask, page, startAnew } from './signed-in.js';

/** As if the user had been away for so long that every answer is out of date. */
const timePasses = () =>
  page.evaluate(() => {
    // Each call wraps the clock the page has at that moment, so the shifts add up: after a second
    // call `Date.now()` runs 120 seconds ahead, not 60. A reload of the page would bring the real
    // clock back.
    const { now } = Date;
    Date.now = () => now() + 60_000;
  });

const tab = (name: string) => page.getByRole('tab', { name, exact: true });
/**
 * The same text may also stand in a tab that is out of sight, so hidden matches are dropped first.
 * `first()` then picks one of the visible ones, as Playwright refuses to click a locator that
 * matches several elements.
 */
const seen = (text: string) => page.getByText(text, { exact: true }).filter({ visible: true }).first();

test('each screen shows what others have changed, and loads once when it comes back into sight', async () => {
  const { tasks, todos, wiki, projects } = desktop.world;
  // `team` keeps the full list, because `filter` makes a new array. The app starts with a team
  // that lacks person 9, and the full list is put back further down.
  const { team } = projects.need(11);
  projects.need(11).team = team.filter(({ id }) => id !== 9);
  await startAnew();
  // Maps each screen to the text it must show after the changes. The keys first open the screens
  // as tabs, and the pairs are later used to visit them again.
  const screens = { Tasks: 'New title', Board: 'New title', 'To-dos': 'New to-do by phone', Wiki: 'New name' };
  for (const name of Object.keys(screens)) await button(name).click();
  await tab('Tasks').click();
  await seen('Fix login').dblclick();
  await page.getByRole('heading', { name: 'Fix login', exact: true }).waitFor();
  // With Home in front, the task and the four screens have all loaded their old data but are out
  // of sight when the servers change.
  await tab('Home').click();

  await timePasses();
  tasks.need(4).title = 'New title';
  projects.need(11).team = team; // he joins the project, and gets the task
  tasks.need(4).assign_to = 9;
  todos.add({
    user_id: 7,
    label: 'New to-do by phone',
    position: 1,
    created: '2026-05-10T12:00:00Z',
    is_completed: false,
    completed_at: null,
  });
  wiki.spaces.need(1).name = 'New name';
  projects.need(12).name = 'New project name';
  // Forgets the requests of the first visit, so that the count of to-do requests below covers only
  // what follows the user's return.
  desktop.clearLog();
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  for (const [name, text] of Object.entries(screens)) {
    await tab(name).click();
    await seen(text).waitFor();
  }
  // One visit to the tab may cost one request: a second load, say one for the focus event and one
  // for the click, would make this 2.
  expect(desktop.counts({ path: '/scrum/api/todos' }).calls).toEqual({ 'GET /scrum/api/todos': 1 });
  // The tab is looked up by its new title, so it must have been renamed while it was still in the
  // background.
  await tab('New title').click();
  await page.getByRole('heading', { name: 'New title', exact: true }).waitFor();
  // His name can appear only if the app has read the project's team again as well as the task,
  // since he was not in the team it loaded at the start.
  await page.getByRole('combobox', { name: 'Assignee' }).getByText('Cy Orr').waitFor();

  // The active tab is updated when the user comes back from another window.
  await timePasses();
  tasks.need(4).title = 'Newer title';
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  // Nothing is clicked between the focus event and this wait, so the open tab has to refresh by
  // itself.
  await page.getByRole('heading', { name: 'Newer title', exact: true }).waitFor();
  await button(/^Alpha/).click();
  await page.getByRole('menuitemradio', { name: 'New project name' }).waitFor();
});

test("from list to list, the details pane shows the chosen task's present state, and all of its tabs have its title", async () => {
  // The saved title is out of date on purpose: the task is called "Fix login" on the server, and
  // the restored tab has to take that over.
  const tabs = [{ kind: 'tasks' }, { kind: 'board' }, { kind: 'task', title: 'Old title', params: { taskId: 4 } }];
  const state = { tabs: tabs.map(tab => ({ ...tab, id: tab.kind })), activeTabId: 'tasks' };
  await startAnew({ 'qv.workbench': JSON.stringify({ state, version: 0 }) });
  await seen('Fix login').click();
  await button('Open').click();
  // Both the restored tab and the one that "Open" adds belong to task 4, so each of them must bear
  // the current title.
  await expect.poll(() => tab('Fix login').count()).toBe(2);
  await tab('Tasks').click();
  await timePasses();
  desktop.world.tasks.need(4).title = 'New title';
  // No focus event is sent here. Changing the tab must be enough to refresh the task that was
  // chosen in the list.
  await tab('Board').click();
  await page.getByRole('complementary', { name: 'Details' }).getByRole('heading', { name: 'New title' }).waitFor();
  await expect.poll(() => tab('New title').count()).toBe(2);
});

test('a restored tab sends no requests until the user opens it', async () => {
  const tabs = [1, 3, 4, 5, 6, 7].map(taskId => ({
    id: `task-${taskId}`,
    kind: 'task',
    title: `Task ${taskId}`,
    params: { taskId },
  }));
  const state = { tabs, activeTabId: 'task-4' };
  await startAnew({ 'qv.workbench': JSON.stringify({ state, version: 0 }) });
  await page.getByRole('heading', { name: 'Fix login', exact: true }).waitFor();
  // Turns the log into the ids of the tasks whose details were requested:
  // `/scrum/api/tasks/4/detail` gives "4", and any other path gives an empty array, which
  // `flatMap` drops.
  const asked = () => desktop.log().flatMap(({ path }) => /tasks\/(\d+)\/detail$/.exec(path)?.[1] ?? []);
  // Compared as sets, because it matters which tasks were requested, not how often.
  expect(new Set(asked())).toEqual(new Set(['4']));
  await tab('Task 7').click();
  await expect.poll(() => asked().includes('7')).toBe(true);
});

test('a description that somebody else has changed is replaced only if the user chooses so', async () => {
  const stored = () => desktop.world.tasks.need(4).message;
  await openTask();
  await seen('Change the password in the profile.').hover();
  await button('Edit').click();
  await page.locator('[contenteditable=true]').press('End');
  await page.keyboard.type(' So it goes.');
  // The other person's change comes after the editor has opened, so the text being edited is based
  // on an older version than the one now stored.
  desktop.world.tasks.need(4).message = '<p>All new</p>';
  await button('Save').click();
  await page.getByText('Somebody has changed the description since you began.').waitFor();
  await seen('All new').waitFor();
  await button('Save').click();
  // `nth` counts from 0, so this waits until the sentence is on the page twice. Saving again
  // without a choice must not overwrite anything, as the next line checks.
  await page.getByText('Choose which text to keep.').nth(1).waitFor();
  expect(stored()).toBe('<p>All new</p>');
  await button('Keep mine').click();
  await page.keyboard.press('Control+Enter');
  await expect.poll(stored).toContain('So it goes.');
});

test('a new model for an agent keeps the instructions that somebody else has changed', async () => {
  const tabs = [{ id: 'settings', kind: 'settings', title: 'Settings', params: { section: 'agents' } }];
  await startAnew({ 'qv.workbench': JSON.stringify({ state: { tabs, activeTabId: 'settings' }, version: 0 }) });
  await button('Edit Claude Code').click();
  const profile = desktop.world.profiles.need(1);
  // The form is already open and still holds the old instructions. If saving sent every field, it
  // would write them over this text.
  profile.instructions = 'Never push to main.';
  await choose('Model', 'Opus 5.5');
  await button('Save').click();
  // Waiting for the model first proves that the save has arrived. Without that, the check of the
  // instructions could pass before anything was written.
  await expect.poll(() => desktop.world.profiles.need(1).model).toBe('claude-opus-5-5');
  expect(desktop.world.profiles.need(1).instructions).toBe('Never push to main.');
});
