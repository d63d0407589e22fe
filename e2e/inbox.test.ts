// The inbox in the running app: rows from both servers, what they open, and the agents that start from them.
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Qv } from '../src/contract/channels.js';
import { until } from '../dev/test-app.js';
import { app, button, desktop, model, openTabs, page, reloadPage, startAnew, v4, withAgents } from './signed-in.js';
import { shows } from './terminal.js';

/**
 * Exists only in the page. The test process has no such value, so it can be used only in functions
 * given to `page.evaluate`.
 */
declare const qv: Qv;

withAgents(['claude']);

const row = (text: string | RegExp) => page.getByRole('listitem').filter({ hasText: text });
const openInbox = () =>
  page
    .getByRole('navigation')
    .getByRole('button', { name: /^Inbox/ })
    .click();

/**
 * The entries are clicked in order, so a later one may lie in a submenu that the one before it
 * opens, as "Claude Code" does under "Start agent on task".
 */
async function choose(text: string | RegExp, ...entries: string[]): Promise<void> {
  await row(text).getByRole('button', { name: 'Row actions' }).click();
  for (const name of entries) await page.getByRole('menuitem', { name }).click();
}

async function briefOf(taskKey: string): Promise<string> {
  const folder = join(app.dataDir, 'agent-tasks', taskKey, '.quorvel');
  // Fails if there is no brief yet, so call this only after the agent has answered: its script
  // replies to a prompt that names the brief.
  const brief = (await readdir(folder)).find(name => name.startsWith('agent-brief'))!;
  return readFile(join(folder, brief), 'utf8');
}

test('a comment and a mention arrive, open their place, and stay away once they are cleared', async () => {
  await startAnew();
  // A comment is new only on a task that the inbox already knows, and either server may be the last to answer.
  await until('the tasks of v4', () => page.evaluate(() => String(qvStored['qv.inbox.tasks']).includes('"v4-4"')));
  const created = new Date().toISOString();
  v4.world.comments.add({ task_id: 4, user_id: 8, body: 'Look', created });
  // Shared by the notices on both servers. Only their summaries differ, and the tests tell the two
  // rows apart by these.
  const mention = { user_id: 7, type: 'mention', actor_id: 8, document_id: 1, is_read: false, created };
  const notice = v4.world.wiki.notices.add({ ...mention, summary: 'Bo mentioned you in "Parcels"' });
  desktop.world.wiki.notices.add({ ...mention, summary: 'Bo mentioned you in "Accounts"' });
  await reloadPage();
  await openInbox();
  await row(/1 new comment on .*-4 Fix parcel map/).waitFor();
  await row('"Parcels"').click();
  // Opening the row has to mark the notice as read on its server too, not just in the app.
  await expect.poll(() => v4.world.wiki.notices.need(notice.id).is_read).toBe(true);
  expect(await openTabs()).toHaveLength(3);

  await openInbox();
  await choose('"Accounts"', 'Archive');
  // The archived row is gone, so the focus has to move to another one, or a keyboard user would
  // lose their place.
  await expect.poll(() => page.locator('[data-row]:focus').count()).toBe(1);
  await button('Mark all read').click();
  await button('Show archived').click();
  await button('Clear archived').click();
  await page.getByText('Nothing archived.').waitFor();

  v4.fail({ path: '/scrum/api/backlog' }, { status: 500, error: 'Asleep.' });
  await reloadPage();
  await page.getByRole('status').getByText('Some updates could not be checked.').waitFor();
  // Although one server's backlog failed, the cleared rows must not come back as unread.
  expect(await page.getByRole('img', { name: 'Unread' }).count()).toBe(0);
});

test.each([
  ['desktop', 'Fix login', 'ALP-4'],
  ['v4', 'Fix parcel map', 'VEG-4'],
])('an agent starts on the task of a row from the %s server', async (kind, title, key) => {
  const { world } = kind === 'v4' ? v4 : desktop;
  // The fresh time makes the inbox report an update. The status is set to 1 so that the 2 at the
  // end can only come from starting the agent.
  Object.assign(world.tasks.need(4), { updated: new Date().toISOString(), custom_status_id: 1 });
  model.on('agent-brief', { say: `I am on the ${kind} task.` });
  await startAnew();
  await openInbox();
  await choose(`${title} was updated`, 'Start agent on task', 'Claude Code');
  await shows(`I am on the ${kind} task.`);
  expect(await briefOf(key)).toContain(`Work on Quorvel task #4 "${title}"`);
  await expect.poll(() => world.tasks.need(4).custom_status_id).toBe(2);
});

test('an agent starts on a handoff from its row', async () => {
  model.on('agent-brief', { say: 'I take it from here.' });
  const handoff = {
    task_id: '6',
    source: 'qd',
    state: 'changes_requested',
    to_user: '7',
    summary: 'Half done.',
    next_step: 'Go on',
  };
  // Created through the app before the new start, so that the inbox finds it when it loads.
  await page.evaluate(input => qv.handoff.create(input), handoff);
  await startAnew();
  await openInbox();
  await choose(/handed .*-6 to you/, 'Pick up with agent');
  await shows('I take it from here.');
  // The brief has to show the state `changes_requested` in words, and the next step as a
  // quotation.
  expect(await briefOf('ALP-6')).toContain('handed this task to you (Changes requested). Next step: "Go on"');
});
