// From a project without a folder to a merged pull request, with the real git and gh. Each test continues the one before it.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { PLAIN_GIT, checkoutAt, type Checkout } from '../dev/github/checkout.js';
import type { Repository } from '../dev/github/repository.js';
import { startGitHub, type GitHub } from '../dev/github/stand-in.js';
import { newFolder } from '../dev/test-folder.js';
import { app, beforeStart, button, desktop, hasFocus, openTask, page, press, withAgents } from './signed-in.js';
import { panes } from './terminal.js';

const cart = (total: string) =>
  `import { round } from './money.js';\n\nexport function total(items: Item[]): number {\n  return ${total};\n}\n`;
/**
 * A leading blank, quotes, a line break, a letter beyond ASCII and an asterisk: git escapes such
 * names in its normal output and reads an asterisk in a path argument as a pattern. The file has
 * to pass through the diff and the commit all the same.
 */
const ODD_NAME = ' a "quoted"\nnäme*.txt';

/**
 * Shared by the tests in order. The hook before the start fills the first three; the first test
 * sets the worktree and the branch, so a later test cannot run without it.
 */
let hub: GitHub;
let origin: Repository;
let repo: Checkout;
let worktree: Checkout;
let branch: string;

withAgents(['claude']);
beforeStart(async env => {
  hub = await startGitHub(newFolder());
  origin = await hub.addRepository('acme/shop');
  Object.assign(env, PLAIN_GIT, hub.env);
  const parent = newFolder();
  checkoutAt(parent, hub.env).git('clone', '--quiet', origin.url, 'shop');
  repo = checkoutAt(join(parent, 'shop'), hub.env);
  repo.commit('Add the cart', { 'src/cart.ts': cart('items.length'), 'README.md': '# Shop\n' });
  repo.git('push', '--quiet');
});
afterAll(() => hub.close());

const section = () => page.getByRole('region', { name: 'Git', exact: true });
const dialog = () => page.getByRole('dialog');
const click = (within: () => Locator, name: string) => within().getByRole('button', { name, exact: true }).click();
const comments = () => JSON.stringify(desktop.world.comments.where(() => true));

/** What Git Sync says about the task's branch after a Refresh. */
async function expectInGitSync(...texts: string[]): Promise<void> {
  await button('Git Sync').first().click();
  const refresh = button('Refresh').filter({ hasText: 'Refresh' });
  await page.getByRole('region', { name: 'Current branch' }).waitFor();
  await refresh.click();
  await expect.poll(() => refresh.getAttribute('aria-busy')).toBeNull();
  for (const text of texts) await expect.poll(() => page.getByRole('row', { name: branch }).ariaSnapshot()).toContain(text);
  // Leads back to the task. Playwright refuses a click that matches several elements, so just one
  // tab besides Home and Git Sync may be open when this is called.
  await page
    .getByRole('tablist', { name: 'Open tabs' })
    .getByRole('tab')
    .filter({ hasNotText: /Home|Git Sync/ })
    .click();
}

test('a linked folder gives the task its branch and worktree', async () => {
  await openTask();
  await app.answer('zenity', repo.folder);
  await click(section, 'Link code folder');
  const create = section().getByRole('button', { name: 'Create branch' });
  await create.focus();
  await page.keyboard.down('Enter');
  await expect.poll(() => hasFocus(section().getByLabel('Branch name'))).toBe(true);
  await page.keyboard.down('Enter'); // a held key must not send the form that it has opened
  await page.keyboard.up('Enter');
  expect(await create.getAttribute('aria-busy')).toBeNull();
  branch = await section().getByLabel('Branch name').inputValue();
  await click(section, 'Create branch');
  await section().getByText('local only').waitFor();
  // The folder is named after the start of the branch name: a branch such as ALP-4-fix-login gives
  // ALP-4, and so shop-worktrees/ALP-4 beside the repository. With no such start the match is null
  // and the test stops here.
  worktree = checkoutAt(join(`${repo.folder}-worktrees`, /^\w+-4/.exec(branch)![0]), hub.env);
  expect(worktree.git('branch', '--show-current')).toBe(branch);
  await expectInGitSync('In sync with origin/main');
});

test('the changes are shown in both layouts, and a note on a line is added to the task', async () => {
  worktree.write({ 'src/cart.ts': cart('round(items.length)'), 'README.md': '# Shop\n\nLater.\n', [ODD_NAME]: 'odd\n' });
  await click(section, 'Changes');
  await dialog().getByRole('radio', { name: 'Uncommitted' }).click(); // the section does not know the new changes yet
  const card = dialog().getByRole('region', { name: 'src/cart.ts' });
  // The old line and the new one both contain this text. Unified, they are two rows; split, they
  // stand side by side in one.
  const changedRows = () => card.locator('tr', { hasText: 'items.length' }).count();
  await expect.poll(changedRows).toBe(2);
  await dialog().getByText('odd', { exact: true }).waitFor();
  await dialog().getByRole('radio', { name: 'Split' }).click();
  await expect.poll(changedRows).toBe(1);

  const editor = dialog().getByRole('textbox', { name: 'Review note' });
  await card.getByRole('button', { name: 'Add a note on deleted line 4' }).click();
  await editor.press('Escape'); // this closes the editor, and not the dialog
  await editor.waitFor({ state: 'detached' });
  const line = (name: string) => card.getByRole('button', { name: `Add a note on ${name}`, exact: true });
  await line('line 3').press('ArrowDown');
  await page.keyboard.press('ArrowDown');
  await expect.poll(() => hasFocus(line('added line 4'))).toBe(true);
  await page.keyboard.press('Enter');
  await editor.fill('Sum the prices.');
  await editor.press('Control+Enter');
  await editor.waitFor({ state: 'detached' });
  await page.keyboard.press('ArrowDown'); // the focus continues from where the note was written
  await expect.poll(() => hasFocus(line('line 5'))).toBe(true);
  await page.keyboard.press('Tab'); // Tab reaches all lines as one
  expect(await card.locator(':focus').count()).toBe(0);
  await click(dialog, 'Add as task comment');
  // The quoted line has lost its indentation of two blanks. It follows the number of the note, the
  // path and the line, and its ">" is escaped because comments are stored as HTML.
  await expect.poll(comments).toContain('1. src/cart.ts:4</p><p>&nbsp;&nbsp;&nbsp;&gt; return round(items.length);</p>');

  worktree.write({ 'README.md': `# Shop\n${'Later.\n'.repeat(200)}` });
  await click(dialog, 'Refresh changes');
  const added = (line: number) => dialog().getByRole('button', { name: `Add a note on added line ${line}`, exact: true });
  await added(9).press('End');
  await added(201).waitFor();
  await page.keyboard.press('ArrowDown'); // the line that is scrolled out of sight has kept the focus
  await expect.poll(() => hasFocus(added(10))).toBe(true);
  const pane = page.locator('[data-tab-layer]:not([data-unseen]) [data-scroller]');
  await pane.evaluate(element => {
    element.style.height = '60px';
    element.scrollTop = 0; // the button "Changes", which gets the focus back, is out of sight
  });
  await click(dialog, 'Close');
  await expect.poll(() => hasFocus(section().getByRole('button', { name: 'Changes' }))).toBe(true);
  // Giving focus to an element normally scrolls it into view. A position that is still 0 shows
  // that the focus came back without moving the pane.
  expect(await pane.evaluate(element => element.scrollTop)).toBe(0);
  await pane.evaluate(element => (element.style.height = ''));
  await click(section, 'Refresh');
  await section().getByText('3 uncommitted').waitFor();
});

test('a shell in the worktree, and an agent that gets a review note, get all keys at once', async () => {
  async function closeTerminal(): Promise<void> {
    await expect.poll(() => hasFocus(panes().locator('textarea'))).toBe(true);
    await press('ctrl+alt+w');
    await panes().waitFor({ state: 'detached' });
    await page.getByRole('tab', { name: 'Fix login' }).click();
  }
  await click(section, 'Terminal');
  await closeTerminal();
  await click(section, 'Changes');
  await dialog().getByRole('button', { name: 'Add a note on added line 4', exact: true }).first().click();
  await dialog().getByRole('textbox', { name: 'Review note' }).fill('Sum the prices.');
  await page.keyboard.press('Control+Enter');
  await dialog().getByRole('radio', { name: 'Unified' }).click();
  await click(dialog, 'Send to agent terminal');
  await page.getByRole('menuitem', { name: 'Claude Code' }).click();
  await dialog().waitFor({ state: 'detached' });
  await closeTerminal();
});

test('only the chosen files are committed and pushed', async () => {
  await click(section, 'Commit');
  await dialog().getByText('unstaged M').first().dblclick(); // these are two clicks, and leave the file ticked
  await dialog().getByRole('checkbox', { name: 'README.md' }).click();
  await dialog().getByText('2 of 3 files chosen').waitFor();
  await click(dialog, 'Commit');
  await section().getByText('1 uncommitted').waitFor();
  // The blank before M means that the change is not staged. As this is all that git reports, the
  // file with the odd name went into the commit.
  expect(worktree.git('status', '--porcelain')).toBe(' M README.md');
  await expectInGitSync('1 commit ahead of origin/main');

  // When a button appears, the user may be about to click what was there before.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const push = section().getByRole('button', { name: 'Push' });
  // Hiding and showing the button starts its CSS animation again. Measuring it in between makes
  // the browser take note of the hidden state, without which the two changes would cancel out. The
  // style is then read at the very start, in the same step of the script.
  const clicksAtFirst = await push.evaluate((button: HTMLElement) => {
    button.style.display = 'none';
    button.getBoundingClientRect();
    button.style.display = '';
    return getComputedStyle(button).pointerEvents;
  });
  expect(clicksAtFirst).toBe('none');
  await click(section, 'Push');
  await section().getByText('local only').waitFor({ state: 'detached' });
  expect(await origin.git('rev-parse', branch)).toBe(worktree.git('rev-parse', 'HEAD'));
  await expectInGitSync(`In sync with origin/${branch}`);
});

test('the pull request is opened, its failing check becomes a subtask, and it is merged', async () => {
  await click(section, 'Create pull request');
  await expect.poll(() => dialog().getByLabel('Description').inputValue()).toContain(`${desktop.url}/view/task/`);
  await click(dialog, 'Create pull request');
  await section().getByText('No checks').waitFor();
  await expect.poll(comments).toContain('Opened pull request #1: https://github.com/acme/shop/pull/1');

  // Set on the hub and not through the app, so they show after a Refresh. The tags in a check's
  // name must come out as plain text: unchanged in the title of the follow-up, escaped in its
  // message, which is HTML.
  origin.pulls[0]!.checks = [
    { name: 'lint', workflow: 'CI', conclusion: 'SUCCESS' },
    { name: '<b>unit</b>', workflow: 'CI', conclusion: 'FAILURE', link: 'https://github.com/acme/shop/runs/1' },
  ];
  await click(section, 'Refresh');
  await click(section, 'Create follow-up task');
  await section().getByText('Follow-up #').waitFor();
  expect(desktop.world.tasks.find(task => task.title.startsWith('Fix failing'))).toMatchObject({
    title: 'Fix failing check: CI / <b>unit</b>',
    message: expect.stringContaining('The check &quot;&lt;b&gt;unit&lt;/b&gt;&quot; fails on pull request #1 (<a href="https://'),
  });
  await expectInGitSync('Checks: 1 failing, 1 passing', '#1');

  await click(section, 'Merge');
  await dialog().getByText('1 check failing. GitHub may refuse the merge.').waitFor();
  hub.failures.set('PullRequestMerge', 'Not today.');
  await click(dialog, 'Merge');
  await dialog().getByText('Not today.').waitFor();
  hub.failures.clear();
  await click(dialog, 'Merge');
  await page.getByText('Merged #1').waitFor();
  await section().getByText('Merged', { exact: true }).waitFor();
  await section().getByText('Follow-up #').waitFor();
  expect(await origin.git('show', 'main:src/cart.ts')).toContain('round(items.length)');
  await expectInGitSync('Merged', 'Gone');
});

test('quitting while files are checked out for an agent stops all git processes, which undo what they have created', async () => {
  // The merge has moved main on the hub. Without the pull, the push below would be refused, as
  // this checkout lacks that commit.
  repo.git('pull', '--quiet');
  repo.commit('Add a scan', { '.gitattributes': '*.png filter=slow\n', 'scan.png': 'scan' });
  repo.git('push', '--quiet');
  // A smudge filter runs when git writes a file to a working folder. The next checkout of scan.png
  // thus hangs in sleep, which leaves time to quit in the middle. The setting is in the
  // repository's own config, which its worktrees share.
  repo.git('config', 'filter.slow.smudge', 'sleep 99');
  const task = { taskUniqId: 'qd-task-90', taskKey: 'ALP-90', title: '' };
  // Not awaited, since it cannot end while the filter sleeps. The page goes away with the app, and
  // the catch takes the error which that causes.
  void page.evaluate(task => window.qv.taskGit.ensureWorktree('p-alpha', task), task).catch(() => {});
  await expect.poll(() => app.processes()).toContain('sleep 99 ');
  // The app is gone after this, so the test has to stay the last one.
  app.process.kill();
  await expect.poll(() => app.processes()).toEqual([]);
  expect(existsSync(join(`${repo.folder}-worktrees`, 'ALP-90'))).toBe(false);
});
