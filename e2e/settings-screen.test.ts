// The settings in the running app: each control changes what the app does, also after a restart.
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { DEFAULT_SHELL_ID } from '../src/contract/terminal.js';
import { run } from '../src/system/run.js';
import { logIn } from './log-in.js';
import { app, button, desktop, openTabs, page, press, reloadPage, restartApp, startAnew, v4 } from './signed-in.js';
import { step } from './step.js';

/**
 * Each test begins with Settings as the only tab, set up through the stored workbench state, and
 * works the page by role and label as a user would. Results are also checked behind the page: in
 * computed styles, server data, an exported file, the window.qv calls and the log of native boxes.
 * Answers to those boxes are set through app.answer ahead of the click that needs them. The last
 * test changes settings in many sections, restarts the app and compares what was kept.
 */
const show = (section: string) =>
  page.getByRole('region', { name: 'Settings' }).getByRole('button', { name: section, exact: true }).click();
const toggle = (name: string) => page.getByRole('checkbox', { name });
/**
 * Playwright accepts part of a name unless told otherwise, so a short label such as "Name" could
 * match several fields.
 */
const field = (name: string) => page.getByRole('textbox', { name, exact: true });
/**
 * Reads custom properties such as --primary as well as ordinary ones such as color-scheme. The
 * name is passed as an argument because code run in the page can't see the test's variables.
 */
const rootStyle = (name: string) =>
  page.evaluate(variable => getComputedStyle(document.documentElement).getPropertyValue(variable), name);

async function choose(select: string, option: string): Promise<void> {
  // The list has to be opened before its options can be found. Part of an option's name is enough,
  // so "Haiku" finds a longer model name.
  await page.getByRole('combobox', { name: select }).click();
  await page.getByRole('option', { name: option }).click();
}

beforeEach(() => {
  // The active id has to equal the id of the one tab, so that the settings are in front after the
  // start.
  const state = {
    tabs: [{ id: 'settings', kind: 'settings', title: 'Settings' }],
    activeTabId: 'settings',
    rightCollapsed: true,
  };
  return startAnew({ 'qv.workbench': JSON.stringify({ state, version: 0 }) });
});

test('shortcuts are recorded without running anything, and the user settles a conflict', async () => {
  await show('Keyboard shortcuts');
  await button('Change shortcut for Tasks').click();
  await press('ctrl+r');
  await page.getByText('Ctrl+R is reserved for the system.').waitFor();
  await press('ctrl+k');
  await page.getByText('Ctrl+K is already used by Command palette').waitFor();
  // A count doesn't wait, so it is taken only once the conflict is on screen. This conflict can't
  // be settled by taking the key away from the palette.
  expect(await button('Replace').count()).toBe(0);
  await press('ctrl+w');
  await page.getByText('Ctrl+W is already used by Close the current tab.').waitFor();
  await press('b');
  await page.getByText('B is already used by Board.').waitFor();
  // Had the recorded keys also run, Ctrl+W would have closed this tab and B would have opened the
  // board.
  expect(await openTabs()).toEqual(['Settings']);
  // B moves from Board to Tasks here. Resetting Board then asks for B again and meets Tasks as its
  // owner, and Cancel leaves it there. That is why B opens Tasks at the end of the test.
  await button('Replace').click();
  expect(await button('Change shortcut for Board').innerText()).toBe('Not set');
  await button('Reset Board').click();
  await page.getByText('B is already used by Tasks.').waitFor();
  await button('Cancel').click();

  // An unfinished recording of a shortcut must not take the keys of a field or of another tab.
  await button('Change shortcut for Home').click();
  await field('Search shortcuts').click();
  await press('h', 'o');
  await expect.poll(() => field('Search shortcuts').inputValue()).toBe('ho');
  await button('Change shortcut for Home').click();
  await button('Wiki').click();
  await field('Search the wiki').waitFor();
  // The recording for Home was left open in the settings tab. B must run as a shortcut here and
  // not be recorded there.
  await press('b');
  await expect.poll(openTabs).toEqual(['Settings', 'Wiki', 'Tasks']);
});

test('a theme is exported to a file and imported again', async () => {
  await show('Theme');
  await button('Rose').click();
  await field('Text hex value').fill('#777');
  await page.getByText('has a contrast of 4.5:1').waitFor();
  // The path serves twice: as the answer to the save dialog and later as the file to import.
  const file = join(app.folder, 'theme.json');
  await app.answer('zenity', file);
  await button('Export').click();
  // While the file is missing or half written, reading or parsing it throws and the poll tries
  // again. The short #777 is stored as #777777, and only under light, while the accent of the
  // preset stands under both.
  await expect
    .poll(async () => JSON.parse(await readFile(file, 'utf8')) as unknown)
    .toEqual({ version: 1, light: { accent: '#e11d48', foreground: '#777777' }, dark: { accent: '#e11d48' } });
  expect(await app.asked('zenity')).toContain('quorvel-desktop-theme.json');

  await button('Reset').click();
  // The default colour has to be back first, or the import below could pass without changing
  // anything.
  await expect.poll(() => rootStyle('--foreground')).toBe('#0a0a0a');
  const chooser = page.locator('input[type="file"]');
  // A file cut off in the middle is refused with a message, and the same input must still accept a
  // good file afterwards.
  await chooser.setInputFiles({ name: 'cut.json', mimeType: 'application/json', buffer: Buffer.from('{"version"') });
  await page.getByText('The file is not valid JSON.').waitFor();
  await chooser.setInputFiles(file);
  await expect.poll(() => rootStyle('--foreground')).toBe('#777777');

  // The path leads through a regular file as if it were a folder, so the write fails whatever
  // rights the user has.
  await app.answer('zenity', join(file, 'not-a-folder.json'));
  await button('Export').click();
  await expect.poll(() => app.asked('zenity')).toContain('Could not save quorvel-desktop-theme.json.');
});

test('a custom agent is added, refused, offered for handoffs and removed', async () => {
  // Looks for the name without the spaces typed around it, so the agent is found only if the name
  // was trimmed.
  const stored = () => desktop.world.profiles.find(({ name }) => name === 'Night shift');
  await show('Agents');
  await button('Add agent').click();
  await field('Name').fill(' Night shift ');
  await choose('CLI', 'Claude Code');
  await choose('Model', 'Haiku');
  // The rule holds for one request. The first save is refused and the dialog keeps its values, so
  // pressing Enter in the name field saves them without typing them again.
  desktop.fail({ method: 'POST', path: '/agent-board/api/agent-profiles', times: 1 }, { status: 403, error: 'Not today.' });
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
  await page.getByText('Not today.').waitFor();
  await field('Name').press('Enter');
  await button('Edit Night shift').waitFor();
  expect(stored()).toMatchObject({ cli: 'claude', model: expect.stringContaining('haiku'), instructions: null });

  await choose('Agent that picks up work', 'Night shift');
  const picksUp = () => page.getByRole('combobox', { name: 'Agent that picks up work' }).innerText();
  const profiles = { method: 'GET', path: '/agent-board/api/agent-profiles' };
  // With no limit on its uses, this failure lasts until the rules are cleared, which has to happen
  // before Retry.
  desktop.fail(profiles, { status: 503 });
  await reloadPage();
  await page.getByText('Agents unavailable').waitFor();
  // A list that failed to load must not look like a choice that is gone. After Retry the same
  // agent is shown again.
  expect(await picksUp()).toBe('Not loaded');
  desktop.clearRules();
  await button('Retry').click();
  await expect.poll(picksUp).toBe('Night shift');
  desktop.delay(profiles, 20_000); // a row that stayed until then would be removed twice
  await button('Remove Night shift').click();
  // The limit of 10 seconds is below the 20 second delay of the list, so the row has to go without
  // waiting for a new list.
  await button('Edit Night shift').waitFor({ state: 'detached', timeout: 10_000 });
  // Removing the chosen agent also takes back the choice, which returns to the default.
  expect(await picksUp()).toBe("The task's agent");
  desktop.delay(profiles, 0);
});

test('a new report of an agent is shown when the user comes back, and the prompt keeps its placeholder', async () => {
  await show('Storage');
  await button('Check for results').waitFor();
  // The user leaves before the report is written, so only coming back to the settings can bring it
  // up.
  await button('To-dos').click();
  // The sizes are 1 to 6 KB, which add up to the 21 KB expected below. The command does nothing if
  // it is run.
  const items = [1, 2, 3, 4, 5, 6].map(n => ({ title: `Cache ${n}`, bytes: n * 1024, command: 'true', risk: 'low' }));
  await mkdir(join(app.dataDir, 'storage'), { recursive: true });
  await writeFile(join(app.dataDir, 'storage/cleanup-report.json'), JSON.stringify({ items }));
  await page.getByRole('tab', { name: 'Settings' }).click();
  await page.getByText('You can free about 21 KB').waitFor();
  // Six items with one still folded away means that five are listed at first.
  await button('Show 1 more suggestion').click();
  await page.getByText('Cache 1').waitFor();

  await button(/^Advanced/).click();
  await field('Cleanup prompt template').fill('Look around');
  // A template without the placeholder for the report's path can't be saved, as the agent would
  // not learn where to write.
  expect(await button('Save').isDisabled()).toBe(true);
  await field('Cleanup prompt template').fill('Write to {{REPORT_PATH}}');
  await button('Save').click();
  await page.getByText('Customized').waitFor();
  // The app puts the real path in place of the placeholder when it hands out the prompt.
  expect((await page.evaluate(() => window.qv.storage.cleanupPrompt())).prompt).toMatch(/^Write to .*cleanup-report\.json$/);
});

test('disconnecting v4 or reloading ends running work only if the user agrees', async () => {
  const running = () => page.evaluate(async () => (await window.qv.update.running()).terminals);
  // Expects a count of exactly 1, so no other terminal may be busy when this is called. The shell
  // needs a moment to start the command, hence the poll.
  async function startWork(): Promise<void> {
    await page.evaluate(async shell => {
      const { id } = await window.qv.terminal.create({ toolId: shell });
      window.qv.terminal.write(id, 'sleep 1000\n');
    }, DEFAULT_SHELL_ID);
    await expect.poll(running).toBe(1);
  }
  const isAsked = (question: string) => expect.poll(() => app.asked('zenity')).toContain(question);

  step('the user cancels');
  await startWork();
  await app.answer('zenity', ''); // Cancel
  await button('Disconnect').click();
  await isAsked(
    'Disconnect v4 and reload the window?\n\nReloading the window will stop:\n1 terminal with a running process (Terminal)',
  );
  await button('Disconnect').click({ trial: true }); // the question is closed, so another one can be asked
  // Counts only the plain reload question. The one for Disconnect has another first line, so it
  // doesn't match.
  const questions = async () => (await app.asked('zenity')).split('Reload the window?\n\nReloading').length - 1;
  await page.evaluate(() => window.qv.reload());
  await expect.poll(questions).toBe(1);
  // The reload key must ask just as the call from the page does, so the count goes from 1 to 2.
  await press('XF86Reload');
  await expect.poll(questions).toBe(2);
  expect(await running()).toBe(1);

  step('the user agrees, while nothing can be written');
  await app.answer('zenity', 'Reload anyway');
  // The wait for the load event is set up before the key is pressed, or a fast reload could be
  // missed.
  await Promise.all([page.waitForEvent('load'), press('ctrl+r')]);
  // The running programs have ended by then, so their page must be closed even if nothing can be written, as on a full disk.
  const limitFiles = (bytes: string) => run('prlimit', [`--pid=${app.process.pid}`, `--fsize=${bytes}:`]);
  // The colon after the number sets the soft limit alone. The hard limit stays as it was, so the
  // soft one can be raised again below.
  expect((await limitFiles('0')).ok).toBe(true);
  await Promise.all([page.waitForEvent('load'), button('Disconnect').click()]);
  await limitFiles('unlimited');
  await button('Connect').click({ trial: true });
  // The agreed reload has ended the terminal, which also lets the next startWork count from zero.
  expect(await running()).toBe(0);

  step('v4 is connected beside running work');
  // The app is connected although the user's work goes on: the v4 projects appear without a reload.
  await startWork();
  // The reload is declined this time, yet Disconnect has to appear, since the connection itself
  // does not depend on it.
  await app.answer('zenity', '');
  await button('Connect').click();
  await logIn(app, v4, 'ann.lee@quorvel.test');
  await isAsked('Reload the window to show your v4 projects?');
  await button('Disconnect').waitFor();

  step('the session on v4 ends');
  // When its session ends, the open settings show it, as the banner does. So do they when it is connected again.
  v4.endSessions();
  // A request to v4 is what meets the ended session, and the banner follows from it.
  await page.evaluate(() => window.qv.api({ path: '/settings/api/my-profile', source: 'v4' }));
  const banner = page.getByText('Your v4 production session ended.');
  await banner.waitFor();
  await button('Connect').click();
  await app.page(`${v4.url}/login`);
  await page.bringToFront(); // a click on the app hides the login page behind it, and "Connect" brings it back
  await button('Connect').click();
  await logIn(app, v4, 'ann.lee@quorvel.test');
  await button('Disconnect').waitFor();
  await banner.waitFor({ state: 'detached' });

  await button(/^Alpha/).click();
  await page.getByRole('menuitemradio', { name: 'Vega' }).waitFor();
  // The terminal started before the first login is still busy after the second one, so connecting
  // has not ended it.
  expect(await running()).toBe(1);
});

test('the settings are kept after a restart', async () => {
  await Promise.all([page.waitForEvent('load'), button('Disconnect').click()]);
  await button('Connect').click();
  await logIn(app, v4, 'bo.ray@quorvel.test');
  // The app and v4 are now signed in as different users, and the settings have to name both.
  await page.getByText('(ann.lee@quorvel.test here, bo.ray@quorvel.test on v4)').waitFor();

  await toggle('Desktop notifications').click();
  await show('Agents');
  await toggle('Track agent sessions').click();
  await toggle('Let agents run scripts in the preview').click();
  await toggle('Run QA agents on this computer').click();
  await page.getByText('0 tasks assigned to the QA Agent').waitFor();
  await choose('Tools for agents without a task', 'Always');
  await choose('When work is handed to me', 'Only notify me');
  await field('Agent wiki page limit').fill('30000');
  await field('Agent wiki page limit').press('Enter');
  await page.getByText('Agent wiki page limit saved').waitFor();
  await show('General');
  // The section was left and opened again, so the box shows the stored value and not just the last
  // click.
  await expect.poll(() => toggle('Desktop notifications').isChecked()).toBe(false);

  const folder = join(app.folder, 'code');
  await mkdir(join(folder, 'sessions'), { recursive: true });
  const answer = join(app.folder, 'zenity.answer');
  // Proves that a dialog left open doesn't block the next: the first request hangs, and the second
  // has to open its own dialog and get the folder.
  async function chooseFolder(ask: () => Promise<void>, title: string): Promise<void> {
    await rm(answer, { force: true });
    await run('mkfifo', [answer]); // keeps the first dialog open, as if it were hidden behind the window
    await ask();
    await expect.poll(() => app.asked('zenity')).toContain(title);
    // The pipe has to go before the answer is set, or the answer would be written into it and
    // reach the first dialog.
    await rm(answer);
    await app.answer('zenity', folder);
    await ask();
  }
  await show('Code folders');
  const alpha = page.getByRole('group', { name: 'Alpha' });
  await chooseFolder(() => alpha.getByRole('button', { name: 'Choose' }).click(), 'Choose the code folder for this project');
  await page.getByText(folder).waitFor();
  await show('Agent accounts');
  await field('Codex account label').fill('Work');
  await chooseFolder(() => field('Codex account label').press('Enter'), 'Choose a Codex home folder');
  await page.getByText('1 of 10 accounts used.').waitFor();

  await show('Theme');
  await page.getByRole('radiogroup', { name: 'Light or dark' }).getByRole('radio', { name: 'Dark' }).click();
  await button('Green').click();
  await show('Keyboard shortcuts');
  await button('Change shortcut for Tasks').click();
  await page.keyboard.press('j');
  // The reset button shows that the new key has been taken over, so the restart doesn't come too
  // early.
  await button('Reset Tasks').waitFor();
  // The first check after the restart looks for a switch in this section without opening it, so
  // the open section has to be kept too.
  await show('Agents');

  await restartApp();
  await expect.poll(() => toggle('Let agents run scripts in the preview').isChecked()).toBe(true);
  await button('Check now').waitFor();
  await expect.poll(() => page.getByRole('combobox', { name: 'When work is handed to me' }).innerText()).toBe('Only notify me');
  expect([await rootStyle('color-scheme'), await rootStyle('--primary')]).toEqual(['dark', '#16a34a']);
  // The results come in the order of the calls, which the list below follows. Only the keys named
  // there are compared.
  const kept = await page.evaluate(() =>
    Promise.all([window.qv.settings(), window.qv.liveStatus(), window.qv.accounts.list(), window.qv.projectFolders()]),
  );
  expect(kept).toMatchObject([
    { notifications: false, agentTracking: true, agentQuorvelTools: 'full', agentWikiPageLimit: 30_000 },
    { signedIn: true },
    { accounts: [{ label: 'Work', dir: folder }] },
    { 'p-alpha': folder },
  ]);
  // First the switch has to reach the app, then a change made outside the switch has to reach the
  // page.
  await toggle('Track agent sessions').click();
  await expect.poll(() => toggle('Track agent sessions').isChecked()).toBe(false);
  expect(await page.evaluate(() => window.qv.agentSessions())).toMatchObject({ tracking: false });
  await page.evaluate(() => window.qv.setAgentTracking(true)); // as the menu does
  await expect.poll(() => toggle('Track agent sessions').isChecked()).toBe(true);
  // The key recorded before the restart must still open Tasks.
  await press('j');
  await expect.poll(openTabs).toContain('Tasks');
});
