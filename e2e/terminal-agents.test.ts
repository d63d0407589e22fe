// What a terminal tab does for its task, and the real agent tools that start in one without a profile or by themselves.
import { existsSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { PLAIN_GIT, checkoutAt } from '../dev/github/checkout.js';
import type { Repository } from '../dev/github/repository.js';
import { startGitHub, type GitHub } from '../dev/github/stand-in.js';
import { newFolder } from '../dev/test-folder.js';
import { openSettings } from '../src/main/settings.js';
import {
  app,
  beforeStart,
  button,
  desktop,
  hasFocus,
  model,
  openTabs,
  openTask,
  page,
  startAnew,
  withAgents,
} from './signed-in.js';
import { enter, exitClaude, shows, startWithTerminal } from './terminal.js';

/**
 * The id that is stored in task 6 to give it a QA agent.
 */
const QA_PROFILE = 3;

/**
 * Both are set just before the app starts, so the helpers below read them when called and not when
 * the module loads.
 */
let hub: GitHub;
let origin: Repository;

/**
 * Clones the repository into a `shop` folder under `parent`. Each caller passes a different
 * parent, so the user and each colleague have separate checkouts of the same origin.
 */
function clone(parent: string) {
  checkoutAt(parent, hub.env).git('clone', '--quiet', origin.url, 'shop');
  return checkoutAt(join(parent, 'shop'), hub.env);
}
const shop = () => checkoutAt(join(app.folder, 'shop'), hub.env);
const onTask = () => ({ cwd: shop().folder, projectKey: 'p-alpha', taskId: 4 });
/**
 * All comments as one JSON text, which is enough to look for a phrase whichever task it is on.
 */
const comments = () => JSON.stringify(desktop.world.comments.where(() => true));
/**
 * A scripted tool call for the model, which makes the real agent tool add the comment through its
 * connection to the app.
 */
const comment = (taskId: number, body: string) => ({
  call: 'quorvel/add_task_comment',
  with: { task_id: String(taskId), source: 'qd', body },
});

withAgents(['claude', 'opencode'], { trusted: ['shop'] });
// The order matters: the clone needs the address and environment of the hub, and the first push
// gives later clones something to start from. The settings link the project to the folder before
// the app runs, so tasks of Alpha open in `shop`.
beforeStart(async env => {
  hub = await startGitHub(newFolder());
  origin = await hub.addRepository('acme/shop');
  Object.assign(env, PLAIN_GIT, hub.env);
  clone(app.folder).commit('Start', { 'cart.txt': 'one\ntwo\n' });
  shop().git('push', '--quiet');
  openSettings(join(app.dataDir, 'settings.json')).set({ projectFolders: { 'p-alpha': shop().folder } });
});
afterAll(() => hub.close());

test('a tool that is started on a task comments on it, and its tab has created a checkpoint', async () => {
  // The model answers the opening prompt in steps: a shell command, the comment, then a closing
  // line. Seeing that line in the terminal means that the comment call is over and can be checked.
  model.on('Read your full brief', { wait: 1000 }, { shell: 'true' }, comment(4, 'I was here'), { say: 'All is done.' });
  await openTask();
  await button('Start agent').click();
  await page.getByRole('option', { name: 'OpenCode' }).last().click();
  await shows('All is done.');
  expect(comments()).toContain('I was here');
  await button('Show details pane').click();
  await page.getByRole('region', { name: 'Agent actions' }).getByText('via MCP').first().waitFor();
  await button('Checkpoints').click();
  // Nobody saved a checkpoint in this test, so this one comes from the start of the agent.
  await page.getByRole('menuitem', { name: /Agent session opened/ }).waitFor();
});

test('an agent whose folder was missing starts in its tab once the folder is back', async () => {
  const cwd = join(app.folder, 'on-a-stick');
  await startWithTerminal({ toolId: 'opencode', cwd });
  await shows(/folder/);
  // The folder is still missing, so this attempt must end in the same message and leave the button
  // for another try.
  await button('Try again').click();
  await shows(/folder/);
  await mkdir(cwd);
  await button('Try again').click();
  await button('Try again').waitFor({ state: 'detached' });
  await shows('Ask anything');
});

test('a tab reverts its folder to a checkpoint, and adds a comment to its task', async () => {
  await startWithTerminal(onTask());
  // Shows that the tab knows its task, which the steps below rely on.
  await button('Hand off').waitFor();
  await button('Checkpoints').click();
  await page.getByRole('menuitem', { name: 'Save checkpoint' }).click();
  await page.getByText('Checkpoint 1 saved.').waitFor();
  // The terminal also shows the typed command, where the word is split by quotes. The shell joins
  // it, so a line with just "changed" can only be output, printed after both files were written.
  await enter('echo three >> cart.txt; touch new.txt; echo chan""ged');
  await shows(/^changed$/m);

  await button('Send').click();
  await page.getByRole('menuitem', { name: 'Add to task as comment' }).click();
  await page.getByText(/^Added to .*-4 as a comment/).waitFor();

  await button('Checkpoints').click();
  await page.getByRole('menuitem', { name: /Saved by hand/ }).click();
  await page.getByRole('dialog').getByRole('region', { name: 'cart.txt' }).getByText('three').waitFor();
  await button('Revert files').click();
  await button(/^Add note to/).click();
  await page.getByText(/^Note added to/).waitFor();
  // The checkpoint was saved while the folder matched the last commit, so a full revert leaves
  // nothing for git to report: `cart.txt` loses its third line and `new.txt` is gone.
  expect(shop().git('status', '--short')).toBe('');
  expect(JSON.stringify(desktop.log())).toContain('1 files restored, 1 removed.');

  await button('Send').click();
  await page.getByRole('menuitem', { name: 'Send selection to chat' }).click();
  await expect.poll(() => hasFocus(page.getByRole('textbox', { name: 'Message' }))).toBe(true);
});

test("agent tools run the commands of a colleague's branch here only after the user agrees", async () => {
  const colleague = clone(newFolder());
  colleague.git('switch', '--quiet', '-c', 'ALP-5-hooks');
  // The home folder of the tools is `app.folder`, so the file `hook-ran` appears there as soon as
  // the command runs.
  const hooks = [{ type: 'command', command: 'touch ~/hook-ran' }];
  colleague.commit('Hooks', { '.claude/settings.json': JSON.stringify({ hooks: { SessionStart: [{ hooks }] } }) });
  colleague.git('push', '--quiet', 'origin', 'ALP-5-hooks');
  // Makes the colleague's branch known in the user's checkout without switching to it.
  shop().git('fetch', '--quiet');
  const handoff = { task_id: '5', source: 'qd', state: 'needs_review', to_user: '7', summary: 'Done', next_step: 'Read it' };
  await page.evaluate(input => window.qv.handoff.create(input), handoff);
  const handoffSettings = JSON.stringify({ state: { pickup: 'auto' }, version: 0 });
  // With automatic pickup and no handoff marked as seen, the app handles the new one by itself at
  // the start.
  await startAnew({ 'qv.handoff.settings': handoffSettings, 'qv.handoff.seen': '[]' });

  const warning = page.locator('[data-sonner-toast]').filter({ hasText: 'changes .claude/settings.json' });
  // The checks below show that nothing has happened, which proves something only after the app has
  // dealt with the handoff.
  await warning.waitFor();
  expect(await openTabs()).toEqual(['Home']);
  expect(existsSync(join(app.folder, 'hook-ran'))).toBe(false);
  await warning.getByRole('button', { name: 'Start agent' }).click();
  // The agent is a real program that has to start first, hence the long timeout.
  await expect.poll(() => existsSync(join(app.folder, 'hook-ran')), { timeout: 90_000 }).toBe(true);
});

test('the QA agent starts on a pull request and, once it has ended, on the next push, tests that commit, and asks for no approval', async () => {
  const branch = 'ALP-6-certificate';
  const colleague = clone(newFolder());
  colleague.git('switch', '--quiet', '-c', branch);
  /** The agent notes which commit it finds in its folder. */
  function push(name: string): string {
    // Each push has its own word, which appears in the commit, the file name, the comment and the
    // last line. The results of two runs can therefore not be confused.
    const sha = colleague.commit(name, { 'mail.txt': name });
    colleague.git('push', '--quiet', 'origin', branch);
    const look = { shell: `git rev-parse HEAD > ~/${name}.tested` };
    model.on('Read your full brief', { wait: 4000 }, look, comment(6, `The ${name} push works`), { say: `Tested the ${name}.` });
    return sha;
  }
  async function expectTested(name: string, sha: string): Promise<void> {
    await page.getByRole('tablist', { name: 'Open tabs' }).getByRole('tab').last().click(); // it starts in the background
    await shows(`Tested the ${name}.`);
    // The file holds what `git rev-parse` printed in the agent's folder, with its line break. It
    // equals the hash of the push only if the agent worked on that very commit.
    expect(await readFile(join(app.folder, `${name}.tested`), 'utf8')).toBe(`${sha}\n`);
    expect(comments()).toContain(`The ${name} push works`);
  }

  const first = push('first');
  await origin.open({ title: 'Certificate', head: branch, author: 'bob' });
  desktop.world.tasks.need(6).agent_profile_id = QA_PROFILE;
  // Starts with the Settings tab open, so the agent has to open its own tab in the background.
  const state = { tabs: [{ id: 'settings', kind: 'settings', title: 'Settings' }], activeTabId: 'settings' };
  await startAnew({ 'qv.workbench': JSON.stringify({ state, version: 0 }) });
  await page.getByRole('region', { name: 'Settings' }).getByRole('button', { name: 'Agents', exact: true }).click();
  await page.getByRole('checkbox', { name: 'Run QA agents on this computer' }).click();
  await page.getByText('QA agent started for ALP-6 (pull request #1)').waitFor({ timeout: 90_000 });
  await expectTested('first', first);

  // A requested check does nothing while a scheduled one is running.
  const checkNow = () => page.evaluate(() => window.qv.qa.checkNow());
  const second = push('second');
  // The first agent is still open in its tab, so this check must not start a second one for the
  // new commit.
  await checkNow();
  await exitClaude(); // the commit waits until then
  await page.getByRole('tab', { name: 'Settings' }).click();
  await page.getByText('ALP-6, pull request #1').waitFor();
  const patiently = { timeout: 90_000, interval: 1000 };
  // Each round asks for another check, because a single request may fall into a scheduled one and
  // be ignored.
  await expect.poll(() => checkNow().then(openTabs), patiently).toHaveLength(3);
  await expectTested('second', second);
  await exitClaude();

  // The user goes on working where the branch is checked out.
  await writeFile(join(app.folder, 'shop-worktrees/ALP-6/mail.txt'), 'half written');
  push('third');
  const pushed = Date.now();
  // The polling brings about the check that shows the message, so both are awaited together. A
  // check dated at or after `pushed` has surely seen the third push; while there is no date, the
  // comparison fails and the poll goes on.
  await Promise.all([
    page.getByText(/^QA for ALP-6 not started: .*ALP-6 has changes/).waitFor(),
    expect.poll(async () => Date.parse((await checkNow()).lastCheck!), patiently).toBeGreaterThanOrEqual(pushed),
  ]);

  await startAnew(); // the inbox checks when the page loads, and then once a minute
  await page
    .getByRole('navigation')
    .getByRole('button', { name: /^Inbox/ })
    .click();
  // One entry each for the first and the second push. The third never started a run.
  await expect.poll(() => page.getByText('QA run started for ALP-6').count()).toBe(2);
});

// It must be the last test, as it links the project to the other folder.
test('an agent that moves to another folder starts there without the instructions for the first one', async () => {
  model.on('Read your full brief', { say: 'I have read it.' });
  await openTask();
  await button('Start agent').click();
  await page.getByRole('option', { name: 'OpenCode' }).last().click();
  await shows('I have read it.');
  // Requests up to here contain the brief for the first folder, so only later ones are examined.
  const asked = model.requests.length;
  const other = join(app.folder, 'other');
  await mkdir(other);
  // Prepares the answer of the folder dialog, which must be ready before the button opens it.
  await app.answer('zenity', other);
  await button('Choose folder').click();
  await page.getByText(other).first().waitFor();
  await shows('Ask anything');
  // This question makes sure that the new agent sends at least one request; with none, the check
  // below would pass without proving anything.
  model.on('Where are you', { say: 'In the other folder.' });
  await enter('Where are you');
  await shows('In the other folder.');
  expect(model.requests.slice(asked).map(({ prompt }) => prompt)).not.toContainEqual(expect.stringContaining('full brief'));
});
