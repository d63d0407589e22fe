// A page of the server with a text that is not saved, such as the web wiki's editor.
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { run } from '../src/system/run.js';
import { until } from '../dev/test-app.js';
import { app, button, desktop, openTabs, page, press, startAnew } from './signed-in.js';
import { type } from './terminal.js';

/**
 * These tests open a page that objects to being left while its textarea holds text, and check that
 * the app asks first and loses nothing. Both tabs show this page, but only the first gets a text,
 * so only that one objects. The app asks through zenity, and the tests count its questions in a
 * log that keeps growing, so they compare with an earlier count. The reply comes from the file
 * zenity.answer; a named pipe in its place keeps the question open until a test writes to it.
 */
const EDITOR = `<!doctype html><title>Editor</title><textarea style="width: 90%; height: 200px"></textarea>
  <a href="/next">Next</a> <a href="/redirect">Redirect</a> <a href="/file" download>File</a>
  <script>addEventListener('beforeunload', event => document.querySelector('textarea').value && event.preventDefault())</script>`;

/**
 * Splitting gives one piece more than there are matches: two questions make three pieces, and an
 * empty log gives 0. The longer question about an ended session contains the same words and counts
 * too.
 */
const questions = async () => (await app.asked('zenity')).split('Leave "Editor"?').length - 1;
const close = () => page.getByRole('tab', { name: 'Editor 1' }).getByRole('button', { name: 'Close Editor 1' }).click();

/**
 * The rules answer with status 200, so here they serve pages and no errors. It returns the page
 * inside the first tab, which is separate from the app's own page, and only once the typed text
 * has arrived there.
 */
async function openEditors() {
  desktop.fail({ path: '/editor/*' }, { status: 200, text: EDITOR });
  desktop.fail({ path: '/next' }, { status: 200, text: '<title>Next</title>Next page' });
  desktop.fail({ path: '/redirect' }, { redirect: '/next' });
  const tabs = [1, 2].map(n => ({ id: `web-${n}`, kind: 'web', title: `Editor ${n}`, params: { path: `/editor/${n}` } }));
  await startAnew({ 'qv.workbench': JSON.stringify({ state: { tabs, activeTabId: 'web-1' }, version: 0 }) });
  const editor = await app.page(`${desktop.url}/editor/1`);
  await editor.locator('textarea').click();
  await type('half a page');
  await until('the text', async () => (await editor.locator('textarea').inputValue()) === 'half a page');
  return editor;
}

test('it stays open until its user agrees to close it, whatever would close it', async () => {
  const editor = await openEditors();
  const ways: Record<string, () => Promise<unknown>> = {
    close,
    'middle click': () => page.getByRole('tab', { name: 'Editor 1' }).click({ button: 'middle' }),
    reload: () => button('Reload').click(),
    // The question holds up the navigation, so a click that waited for it would hang.
    link: () => editor.getByText('Next').click({ noWaitAfter: true }),
    redirect: () => editor.getByText('Redirect').click({ noWaitAfter: true }),
    quit: () => press('ctrl+q'),
    'reload the window': () => press('ctrl+shift+r'),
    'sign out': () => page.evaluate(() => window.qv.signOut()),
    update: () => page.evaluate(() => window.qv.update.install()),
  };
  let asked = 0;
  for (const [name, leave] of Object.entries(ways)) {
    await leave();
    asked++;
    // Equality also catches a way that asks twice. After the third way, for instance, the log must
    // hold exactly three questions.
    await until(`the question: ${name}`, async () => (await questions()) === asked);
    expect(await editor.locator('textarea').inputValue(), name).toBe('half a page');
    // The next attempt would not ask again while this question is open.
    await until('its end', async () => !(await app.processes()).some(command => command.includes('zenity')));
  }
  expect(await openTabs()).toEqual(['Editor 1', 'Editor 2']);

  await app.answer('zenity', 'Leave');
  await editor.getByText('Redirect').click({ noWaitAfter: true });
  await editor.getByText('Next page').waitFor();
  // By now the tab shows the "Next" page, which does not object, so closing it adds no question to
  // the one for the redirect.
  await close();
  await expect.poll(openTabs).toEqual(['Editor 2']);
  expect(await questions()).toBe(asked + 1);
});

test('it stays open until its user has answered, however often they try to leave it', async () => {
  const editor = await openEditors();
  const answer = join(app.folder, 'zenity.answer');
  // mkfifo fails if something exists at that path, so an earlier answer has to go first.
  await rm(answer, { force: true });
  await run('mkfifo', [answer]); // keeps the question open until something is written there
  let asked = await questions();
  await press('ctrl+w', 'ctrl+w', 'ctrl+w'); // while the page has the focus
  await until('the question', async () => (await questions()) === asked + 1);
  await editor.evaluate(async () => {
    for (let i = 0; i < 15; i++) {
      // Fifteen attempts, 100 ms apart, keep trying to leave for about 1.5 seconds. They must not
      // add a question to the one already open.
      location.href = `/next?${i}`; // as pages do whose session has ended
      await new Promise(r => setTimeout(r, 100));
    }
  });
  expect(await questions()).toBe(asked + 1);
  // Later, a click on the app may have hidden the question.
  for (const way of ['Ctrl+W', 'Reload', 'Back', 'Forward']) {
    asked = await questions();
    const leave = () => (way === 'Ctrl+W' ? press('ctrl+w') : button(way).click());
    // Each round tries to leave again before it counts, so several questions may be added. That is
    // why this asks for more than before, not for exactly one more.
    await until(`the question once more: ${way}`, async () => (await leave(), (await questions()) > asked));
  }
  asked = await questions();
  // Opening and closing the pipe without a word ends the wait of its reader, which then has an
  // empty answer.
  await writeFile(answer, ''); // Cancel
  await close();
  await until('the next question', async () => (await questions()) === asked + 1);
  expect(await editor.locator('textarea').inputValue()).toBe('half a page');
  await writeFile(answer, 'Leave');
  await expect.poll(openTabs).toEqual(['Editor 2']);
});

test('after coming back to it, the user can go on typing', async () => {
  const editor = await openEditors();
  // Nothing clicks into the textarea after the return, so the typing below arrives only if the tab
  // gives the focus back with the caret at the end.
  for (const name of ['Editor 2', 'Editor 1']) await page.getByRole('tab', { name }).click();
  await type(' and more');
  await until('the rest', async () => (await editor.locator('textarea').inputValue()) === 'half a page and more');
});

test('disconnecting v4 asks about it once', async () => {
  await openEditors();
  await rm(join(app.folder, 'zenity.answer'), { force: true });
  await app.answer('zenity', 'Leave');
  const asked = await questions();
  // The wait for the load event starts before the call, or a quick reload could be missed. The
  // void keeps evaluate from waiting for a promise of a page that is about to go.
  await Promise.all([page.waitForEvent('load'), page.evaluate(() => void window.qv.liveSignOut())]);
  expect(await questions()).toBe(asked + 1);
});

test('it stays open when the server ends the session, and its user learns why it is about to close', async () => {
  const editor = await openEditors();
  const answer = join(app.folder, 'zenity.answer');
  await rm(answer, { force: true });
  await run('mkfifo', [answer]);
  const asked = await questions();
  await press('ctrl+q');
  await until('the question before the quit', async () => (await questions()) === asked + 1);
  desktop.endSessions();
  const load = () => page.evaluate(() => window.qv.api({ path: '/settings/api/my-profile', source: 'qd' }));
  await load(); // the next question has to wait
  await writeFile(answer, ''); // Cancel
  // With the pipe gone, the next question is not held open. The old zenity must also have ended
  // before the second request, or that question would have to wait again.
  await rm(answer);
  await until('its end', async () => !(await app.processes()).some(command => command.includes('zenity')));
  await load();
  const question = 'Your session ended, and you need to sign in again. Leave "Editor"?';
  await until('the question', async () => (await app.asked('zenity')).includes(question));
  expect(await editor.locator('textarea').inputValue()).toBe('half a page');
  // The app's own window is still the only one, so no sign-in has begun while the text is unsaved.
  expect(await app.windows()).toEqual(['/index.html']);
});
