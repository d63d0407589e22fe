// Real agent tools started on a task: the brief, the worktree, the session in the task's AI work, and handoffs.
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { withShop } from './shop.js';
import { app, button, choose, desktop, model, openTabs, openTask, page, press, v4, withAgents } from './signed-in.js';
import { step } from './step.js';
import { approveUntil, panes, screenOf, shows } from './terminal.js';

const SLOW = { timeout: 480_000 };
const SOON = { timeout: 90_000 };
const aiWork = () => page.getByRole('region', { name: 'AI work' });
const showTask = () => page.getByRole('tab', { name: 'Fix login' }).click();

async function newestBrief(): Promise<string> {
  const folder = join(app.folder, 'shop-worktrees/ALP-4/.quorvel');
  const briefs = (await readdir(folder)).filter(name => name.startsWith('agent-brief'));
  return readFile(join(folder, briefs.sort().at(-1)!), 'utf8');
}

const approveUntilSaid = (text: string) => approveUntil(async () => (await screenOf()).includes(text));

async function askForHandoff(): Promise<void> {
  await button('Hand off').filter({ visible: true }).click();
  await choose('Next person', 'Ann Lee');
  await page.getByRole('dialog').getByRole('button', { name: 'Ask the agent' }).click();
}

withAgents(['claude', 'codex'], { trusted: ['shop'] });
withShop();

// One test, since the stand-in forgets the device's token between tests.
test('an agent works on a task from its brief, a second one is spun off, and the first hands the task on', SLOW, async () => {
  step('an agent works from its brief');
  const work = (body: string) => [
    { wait: 1000 },
    { shell: 'cat .quorvel/agent-brief-*.md' },
    { call: 'quorvel/add_task_comment', with: { task_id: '4', source: 'qd', body } },
    { say: `${body}.` },
  ];
  model.on('Read your full brief', ...work('The login is mended'));
  desktop.world.tasks.need(4).agent_profile_id = 1;
  await openTask();
  await button('More agents').waitFor();
  await button('Start agent').evaluate((start: HTMLElement) => [start.click(), start.click()]);
  await approveUntilSaid('The login is mended.');
  expect(await openTabs()).toEqual(['Fix login', 'Work #4']);
  expect(model.requests.at(-1)!.body).toContain('Task ALP-4: ');

  await showTask();
  await page.getByRole('region', { name: 'Git' }).getByText('ALP-4-fix-login').first().waitFor();
  await aiWork()
    .getByText(/tokens · ALP-4-fix-login/)
    .waitFor({ timeout: 90_000 });
  expect(await aiWork().innerText()).not.toContain('waiting for its session');

  step("the task lists a subtask's session, too");
  // The newest session of the thread is a subtask's, whose folder holds another branch.
  const sessions = desktop.world.agentSessions;
  const last_event_at = new Date(Date.now() + 3_600_000).toISOString();
  const other = sessions.add({ ...[...sessions][0]!, uuid: 'other', task_id: 5, last_event_at });
  await aiWork().getByRole('button', { name: 'Refresh' }).click();
  await aiWork().getByText('2 sessions').waitFor();

  step('a second agent is spun off as a reviewer');
  model.on('Read your full brief', ...work('The review is done'));
  await button('Spin off').click();
  await choose('Hand off from', 'No session, start from the task only');
  await press('Escape'); // the next agent also begins from the task's last session
  await button('Spin off').click();
  await choose('Purpose', 'Review');
  await choose('Agent', 'Codex');
  await button('Start').click();
  await shows(/Allow the quorvel/);
  await expect.poll(() => [...desktop.world.agentSessions].map(({ status }) => status), SOON).toContain('needs_attention');
  await askForHandoff();
  // Pressing Enter now would allow what Codex asks to do.
  await page.getByText('The agent is waiting for your answer.').waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  await approveUntilSaid('The review is done.');
  expect(await newestBrief()).toMatch(/^You are the code reviewer[^]*Its latest report:\n"The login is mended\."/);
  await showTask();
  await aiWork().getByText('3 sessions').waitFor({ timeout: 90_000 });
  sessions.remove(other.id);
  expect(await aiWork().innerText()).toMatch(/Codex[^]*Review[^]*Claude Code[^]*Work/);
  expect(JSON.stringify(desktop.log())).toMatch(/The login is mended.*The review is done/);

  step('the first agent hands the task on');
  const handoff = {
    task_id: '4',
    source: 'qd',
    state: 'ready_for_qa',
    to_user: '7',
    summary: 'Mended',
    next_step: 'Test it',
    agent: 'Dev',
  };
  model.on('Hand this task off now', { call: 'quorvel/create_handoff', with: handoff }, { say: 'It is handed on.' });
  await page.getByRole('tab', { name: 'Work #4' }).click();
  await askForHandoff();
  await page.getByText('Asked the agent to write the handoff.').waitFor();
  await approveUntilSaid('It is handed on.');

  await page.getByText('Ann Lee @ Dev handed ALP-4 to you: Ready for QA').waitFor({ timeout: 90_000 });
  model.on('Read your full brief', { say: 'I am the tester.' });
  await page.locator('[data-sonner-toast]').getByRole('button', { name: 'Start agent' }).click();
  await page.getByText('QA Agent started on ALP-4').waitFor();
  await shows('I am the tester.');
  expect(await newestBrief()).toMatch(/^You are the QA agent[^]*handed this task to you \(Ready for QA\)\. Next step: "Test it"/);

  step('the Agent Board and the Board lead to the agents');
  // The team sees the work on the Agent Board, and it can be continued from there on this computer.
  await button('Agent Board').click();
  await page.getByRole('radio', { name: 'Reports' }).click();
  await page.getByRole('region', { name: 'By agent' }).getByText('Codex').waitFor();
  await page.getByRole('radio', { name: 'Tasks' }).click();
  await page.getByRole('region', { name: 'Who has the work' }).getByText('Ready for QA').waitFor();
  await button(/^ALP-4 Fix login, Codex/).click();
  await button('Open in side pane').click(); // a second program in the session would not see its work
  await page.getByRole('tab', { name: 'Review #4', selected: true }).waitFor();
  await button('Split right').click();
  const hasKeyboard = (pane: number) => panes().nth(pane).locator(':focus').waitFor({ state: 'attached' });
  await hasKeyboard(1);
  sessions.add({ ...[...sessions][0]!, uuid: 'theirs', user_id: 8 });
  await button('Board').click();
  await button(/^Agents on this task/).click();
  await page.getByRole('listitem').filter({ hasText: 'Bo Ray' }).getByText('on their machine').waitFor(); // it has no tab here
  await page.getByRole('listitem').filter({ hasText: '· Codex' }).getByRole('button', { name: 'Open CLI' }).click();
  await page.getByRole('tab', { name: 'Review #4', selected: true }).waitFor();
  await hasKeyboard(0); // an answer must not reach the shell
});

test('a person writes a handoff, and a failure loses nothing of what was typed', async () => {
  await openTask('v4');
  await button('Hand off').click();
  const dialog = page.getByRole('dialog');
  await choose('Handoff state', 'Needs review');
  await choose('Next person', 'Bo Ray');
  await dialog.getByLabel('What was done').fill('All of it');
  await dialog.getByLabel('Next step').fill('Read it');
  v4.reply({ path: '/scrum/api/tasks/4/detail', times: 1 }, 503, { success: false, error: 'Come back later.' });
  await dialog.getByRole('button', { name: 'Hand off' }).click();
  await page.getByText('Come back later.').waitFor();
  v4.fail({ path: '/wiki/docs/api/comments/*/add', after: true, times: 1 }, 'drop');
  await dialog.getByRole('button', { name: 'Hand off' }).click();
  await page.getByText('the handoff may be saved already').waitFor();
  await page.getByText(/^Handoff: /).waitFor(); // behind the dialog, the task already shows the page
  await dialog.getByRole('button', { name: 'Hand off' }).click();
  await page.getByText(/^Handed .*-4 to Bo Ray\.$/).waitFor();
  await button('Open page').click();
  await page.getByText('All of it').first().waitFor();
  expect(JSON.stringify(desktop.log())).not.toContain('All of it');
});
