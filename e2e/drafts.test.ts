// What somebody has written and not saved is there again when they come back to its record, however they left it.
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import {
  app,
  button,
  desktop,
  endSession,
  findWorkbench,
  goTo,
  openTask,
  page,
  reloadPage,
  restartApp,
  startAnew,
  startAppAgain,
} from './signed-in.js';

/**
 * Tabs out of sight may hold a text box of the same name, so only visible ones count.
 */
const textbox = (name: string) => page.getByRole('textbox', { name, exact: true }).filter({ visible: true });
const closeDialog = () => page.keyboard.press('Escape');

async function showTask(part: 'Overview' | 'Comments'): Promise<void> {
  await button('Tasks').click();
  await page.getByRole('row').filter({ hasText: 'Fix login' }).dblclick();
  // Waits until the task's own tab is in front, so that the part is not looked for on the screen
  // before it.
  await page.getByRole('tab', { name: 'Fix login', selected: true }).waitFor();
  await page.getByRole('tab', { name: part }).click();
}

async function showNewTask(): Promise<void> {
  await button('Tasks').click();
  await button('New task').click();
}

/**
 * `show` leads to the place of a text and `at` finds its field. `edit` is needed only for the
 * first writing, and `leave` closes a dialog that would cover the screen for the next entry.
 */
const FIELDS: {
  text: string;
  show: () => Promise<unknown>;
  edit?: () => Promise<unknown>;
  at: () => Locator;
  leave?: () => Promise<unknown>;
}[] = [
  { text: 'Half a comment', show: () => showTask('Comments'), at: () => textbox('Comment') },
  {
    text: 'Half a description',
    show: () => showTask('Overview'),
    // Not repeated when the text is looked for later, so an unsaved description must open its
    // editor by itself.
    edit: () => button('Edit').click(),
    at: () => textbox('Task description'),
  },
  { text: 'Half a question', show: () => button('Home').click(), at: () => textbox('Message') },
  { text: 'Half a to-do', show: () => button('To-dos').click(), at: () => textbox('New to-do') },
  { text: 'Half a task', show: showNewTask, at: () => textbox('Title'), leave: closeDialog },
  { text: 'Half its description', show: showNewTask, at: () => textbox('Description'), leave: closeDialog },
];

/**
 * Inputs and text areas have a `value`. An editable element has none, so its text content is read.
 */
const textIn = (field: Locator) => field.evaluate(element => ('value' in element ? element.value : element.textContent));

async function closeTabs(): Promise<void> {
  const tabs = page.getByRole('tablist', { name: 'Open tabs' }).getByLabel(/^Close /);
  while ((await tabs.count()) > 1) await tabs.last().click();
}

test('an unsaved text is kept, however its writer leaves it', async () => {
  await startAnew();
  for (const { text, show, edit, at, leave } of FIELDS) {
    await show();
    await edit?.();
    await at().fill(text);
    await leave?.();
  }
  // The texts are written once, before this loop, and must survive all six ways in turn. The keys
  // serve for the message of a failure, such as "Half a task, after reload".
  for (const [way, leave] of Object.entries({
    closeTabs,
    reload: startPageAgain,
    restartApp,
    killApp,
    endSession: () => endSession(),
    changeEmail,
  })) {
    await leave();
    for (const field of FIELDS) {
      await field.show();
      await expect.poll(() => textIn(field.at()), { message: `${field.text}, after ${way}` }).toBe(field.text);
      await field.leave?.();
    }
  }

  // They are cleared by a save, and in a new task also by another project, but not by Cancel.
  await showNewTask();
  await button('Cancel').click();
  await button('New task').click();
  expect(await textIn(textbox('Title'))).toBe('Half a task');
  await closeDialog();
  // Beta must not show the text written in Alpha. Back in Alpha the field is empty too, so the
  // draft is really gone and not just kept for its project.
  for (const project of ['Beta', 'Alpha'] as const) {
    await goTo(project);
    await button('New task').click();
    expect(await textIn(textbox('Title'))).toBe('');
    await closeDialog();
  }
  await showTask('Comments');
  await button('Comment').click();
  await expect.poll(() => textIn(textbox('Comment'))).toBe('');
  await showTask('Overview');
  // "Edit" is not clicked here either: the draft has opened the editor, and the shortcut saves it.
  await textbox('Task description').press('Control+Enter');
  await expect.poll(() => desktop.world.tasks.need(4).message).toContain('Half a description');
});

async function killApp(): Promise<void> {
  // SIGKILL leaves the app no time to write anything on its way out, so the texts must have been
  // stored before.
  app.process.kill('SIGKILL');
  // The next start waits until the last process of the old app is gone.
  await expect.poll(() => app.processes(), { timeout: 60_000 }).toEqual([]);
  await startAppAgain();
}

/** The page notices it when its user comes back, and recognises the user at the next sign-in. */
async function changeEmail(): Promise<void> {
  const email = 'ann@new.test';
  // Only the address changes. The person keeps id 7, and so must keep the drafts.
  desktop.world.people.need(7).email = email;
  await page.evaluate(() => {
    const { now } = Date;
    Date.now = () => now() + 60_000; // now every answer is out of date
    window.dispatchEvent(new Event('focus'));
  });
  // The page has to store the new address before the session ends, as the next sign-in uses that
  // address and must be matched to the same user.
  await expect.poll(() => page.evaluate(() => qvStored['qv.inbox.account'])).toContain(email);
  await endSession(email);
}

async function startPageAgain(): Promise<void> {
  await reloadPage();
  await findWorkbench();
}

test('a comment without an answer from the server says so before it is sent again, and shows if it was saved', async () => {
  await openTask();
  await page.getByRole('tab', { name: 'Comments' }).click();
  await textbox('Comment').fill('Once only');
  // The server carries out the request and then drops the connection, so the comment is saved
  // although the page gets no answer. It happens once.
  desktop.fail({ method: 'POST', path: '/scrum/api/tasks/4/comments', times: 1, after: true }, 'drop');
  await button('Comment').click();
  await page.getByText('may be saved already').waitFor();
  await page.getByRole('listitem').getByText('Once only').waitFor();
  // The text stays in the box although the comment is already in the list, and the writer decides
  // whether to send it again.
  expect(await textIn(textbox('Comment'))).toBe('Once only');
});
