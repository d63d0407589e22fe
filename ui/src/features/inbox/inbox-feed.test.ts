// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SessionStatus, WorkspaceSession } from '#contract/agents.js';
import type { AutomationRun, AutomationState } from '#contract/automations.js';
import type { ActivityEntry } from '#contract/bridge.js';
import type { ApiRequest, ApiResult } from '#contract/data.js';
import type { HandoffRecord } from '#contract/handoff-text.js';
import type { NotificationInput } from '#contract/notify.js';
import type { QaStatus } from '#contract/qa.js';
import type { WorkbenchInfo } from '#contract/shell.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import type { HomeChat } from '../../stores/chat/records.js';
import { rotateWikiBatch } from './feeders/wiki-page-updates.js';

const MINUTE = 60_000;
/**
 * Reads the faked clock, so the result depends on how far a test has advanced the time.
 */
const ago = (minutes: number) => new Date(Date.now() - minutes * MINUTE).toISOString();

/** Both servers have one project with one task, with the same ids. */
function startWorld() {
  const server = (title: string) => ({
    task: { id: 4, uniq_id: title, case_no: 4, title, status_name: 'New', comment_count: 1, last_updated_at: ago(60) },
    notices: [] as object[],
    /** The end of the path for which requests fail. */
    broken: 'nothing',
    silent: false,
  });
  // The page was modified 50 hours ago, too long for the first look to report it.
  return {
    v4Connected: true,
    qd: server('Login'),
    v4: server('Map'),
    page: { id: 1, title: 'Rules', modified: ago(3000), target_ids: [4] },
    actionItems: [] as object[],
    handoffRequests: 0,
    sessions: [] as WorkspaceSession[],
    log: [] as ActivityEntry[],
    qa: { enabled: true, lastCheck: null, queued: 0, started: [], error: null } as QaStatus,
    shown: [] as NotificationInput[],
  };
}
/**
 * `answer` reads this at each request, so a test changes what the servers say by changing these
 * objects, and the next poll sees it.
 */
let world: ReturnType<typeof startWorld>;
let running: AbortController;

/**
 * The last part of the path chooses the answer, and the source chooses the server. The page and
 * the action items are shared by both servers.
 */
function answer({ path, source }: ApiRequest) {
  if (source === 'v4' && !world.v4Connected) return { ok: false, status: 0, unsent: 'not-connected' as const };
  const { task, notices, broken, silent } = source === 'v4' ? world.v4 : world.qd;
  // This promise never settles, like a server that accepts a request and does not respond.
  if (silent) return new Promise<ApiResult>(() => {});
  const name = path.split('/').at(-1)!;
  // Counted before the check for `broken`, so requests that fail count, too.
  if (name === 'my-action-items') world.handoffRequests++;
  const answers: Record<string, object> = {
    switcher: { all: [{ uniqId: `p-${source}`, name: 'Shop', shortName: source === 'v4' ? 'V' : 'D' }] },
    projects: { projects: [{ id: 11, uniqId: `p-${source}` }] },
    backlog: { tasksByGroup: { all: [task] } },
    notifications: { items: notices },
    'wiki-for-target': { documents: [world.page] },
    'my-action-items': { items: world.actionItems },
    'my-profile': { success: true, data: { email: 'ann@quorvel.test' } },
    detail: { ...task, project: { id: 11, uniq_id: `p-${source}` } },
  };
  return name === broken ? { ok: false, status: 500, data: null } : { ok: true, status: 200, data: answers[name] };
}

const saved = vi.fn();

/**
 * Starts the app's feed as after a launch. A second call in the same test is a restart: module
 * state such as maps and cursors is new, but `qvStored` is kept, because only `beforeEach` empties
 * it.
 */
async function start() {
  const { push } = fakeQv({
    'api:request': answer,
    // This answers last, and the others have to wait for it.
    'wb:info': () => new Promise<WorkbenchInfo>(done => setTimeout(done, 5, { serverOrigin: 'https://quorvel.test' })),
    'live:status': () => ({ signedIn: true }) as never,
    'agents:sessions': () => ({ tracking: true, sessions: world.sessions }),
    'bridge:activity': () => world.log,
    'qa:status': () => world.qa,
    'storage:save': saved,
    'term:create': () => ({ id: 1, pid: 10, name: 'Claude Code', cwd: '/code' }),
    'notify:show': (input: NotificationInput) => world.shown.push(input) > 0,
  });
  // The stores have to be imported after this. A module imported earlier is another instance,
  // which the feed does not use.
  vi.resetModules();
  const { useInbox } = await import('../../stores/inbox.js');
  const { useInboxSyncStatus } = await import('../../stores/inbox-sync.js');
  (await import('./inbox-feed.js')).startInboxFeed(running.signal);
  // Longer than the 5 ms that `wb:info` takes, so the first look is over when this function
  // returns.
  await vi.advanceTimersByTimeAsync(10);
  const unread = () => useInbox.getState().items.flatMap(({ read, title }) => (read ? [] : [title]));
  /** Returns the rows that become unread within this time. */
  async function newsIn(minutes: number) {
    // Rows that were unread before must not count as news. The extra 10 ms below let the answers
    // to the last poll arrive.
    useInbox.getState().markAllRead();
    await vi.advanceTimersByTimeAsync(minutes * MINUTE + 10);
    return unread().sort();
  }
  return { push, useInbox, unread, newsIn, failing: () => useInboxSyncStatus.getState().failing };
}

// This also fakes `Date`, so the times of the rows move together with the timers.
beforeEach(() => {
  vi.useFakeTimers();
  globalThis.qvStored = {};
  world = startWorld();
  running = new AbortController();
});
afterEach(() => {
  running.abort();
  vi.useRealTimers();
});

/**
 * `title` and `tokensOutput` are left undefined, not null and 0, so a finished session does not
 * look like one that was only opened.
 */
const session = (fields: Partial<WorkspaceSession>) =>
  ({ uuid: 's', cli: 'claude_code', status: 'done', lastEventAt: Date.now(), model: null, ...fields }) as WorkspaceSession;
/**
 * The summary quotes the page title, because the wiki row takes the title from the quotation
 * marks. Tests list higher ids first, as `isHandoff` expects the newest notice at the start.
 */
const notice = (id: number, fields = {}) => ({
  id,
  type: 'mention',
  summary: `Notice ${id} on "Rules"`,
  actor: 'Bo',
  document_id: 1,
  ...fields,
});
/**
 * By default this is a successful use of the preview by an agent, which goes into a shared row.
 */
const call = (minutesAgo: number, fields: Partial<ActivityEntry> = {}): ActivityEntry => ({
  at: ago(minutesAgo),
  via: 'mcp',
  tool: 'browser_click',
  kind: 'read',
  origin: 'agent',
  ok: true,
  summary: 'Clicked',
  ...fields,
});

/**
 * The app's event for a change that the user made here. Without details it concerns task 4 on the
 * desktop server, so the same task on v4 counts as changed by others.
 */
const tellOfChange = (detail = {}) =>
  window.dispatchEvent(new CustomEvent('qv:task-updated', { detail: { taskId: 4, source: 'qd', ...detail } }));

test('tasks and their pages: the last day at first, then what has changed, but not what the user changed', async () => {
  // This is 25 hours ago, so the first look leaves V-4 out and reports only D-4, which changed an
  // hour ago.
  world.v4.task.last_updated_at = ago(1500);
  const { unread, newsIn } = await start();
  expect(unread()).toEqual(['D-4 Login was updated']);

  // The count rises from 1 to 3 and the time changes as well, but new comments take precedence, so
  // there is no second row for the update.
  Object.assign(world.v4.task, { comment_count: 3, last_updated_at: ago(1) });
  world.page.modified = ago(1);
  expect(await newsIn(5)).toEqual(['2 new comments on V-4 Map', 'Wiki page updated: Rules']);

  await newsIn(4);
  world.qd.task.comment_count++;
  world.v4.task.comment_count++;
  // Both counts went up by one, but only D-4's comment is the user's. Its stored count is raised
  // along with it, so the comparison finds nothing new there.
  tellOfChange({ isComment: true });
  expect(await newsIn(1)).toEqual(['1 new comment on V-4 Map']);
  expect(await newsIn(5)).toEqual([]);

  // An agent has added a comment and continued to work, and a colleague has added one, too.
  Object.assign(world.qd.task, { comment_count: 4, last_updated_at: ago(0) });
  // The stored count goes from 2 to 3 for the agent's comment, while the server says 4. The one
  // left over is the colleague's, and it is reported although the task was just changed from here.
  tellOfChange({ isComment: true });
  expect(await newsIn(5)).toEqual(['1 new comment on D-4 Login']);
  world.qd.task.last_updated_at = ago(0);
  // No comment this time. The server's time is within two minutes of the noted change, so the
  // update counts as the user's own.
  tellOfChange();
  expect(await newsIn(5)).toEqual([]);
});

test('what the user changed right before quitting is not reported at the next start, but what others changed since is', async () => {
  const { newsIn } = await start();
  await newsIn(1);
  for (const { task } of [world.qd, world.v4]) task.last_updated_at = ago(0);
  // Only D-4 is noted as the user's change. The feed is stopped before another poll, so both
  // changes are found at the next start.
  tellOfChange();
  running.abort();
  running = new AbortController();
  // Ten hours do not matter to D-4: its update is compared with the time of the user's change, not
  // with the present.
  await vi.advanceTimersByTimeAsync(600 * MINUTE);
  expect((await start()).unread()).toEqual(['V-4 Map was updated']);
  running.abort();
  running = new AbortController();
  // Now D-4 has changed about ten hours after the user's own change, so it is reported. V-4 has
  // not changed again; its row is still unread from the start before.
  world.qd.task.last_updated_at = ago(1);
  expect((await start()).unread()).toEqual(['D-4 Login was updated', 'V-4 Map was updated']);
});

// The stored account is Bo's, but the profile that the server returns is Ann's. An empty snapshot
// would hide both tasks, since a task without an entry is only recorded. The two rows show that it
// was not used for the new person.
test('a change that one person has seen is still reported to the next one who signs in', async () => {
  qvStored['qv.inbox.account'] = 'https://quorvel.test bo@quorvel.test';
  qvStored['qv.signed-in-anew'] = '1';
  qvStored['qv.inbox.tasks'] = '{}';
  expect((await start()).unread()).toEqual(['D-4 Login was updated', 'V-4 Map was updated']);
});

test.each(['backlog', 'switcher'])('while the %s of a server fails, nothing is reported, and nothing is lost', async broken => {
  const { newsIn, failing } = await start();
  world.v4.broken = broken;
  expect([await newsIn(5), failing()]).toEqual([[], true]);
  // This comment arrives during the failure. The snapshot must still hold the count of 1
  // afterwards, or the 2 that is read then would not be seen as news.
  world.v4.task.comment_count++;
  world.v4.broken = 'nothing';
  expect([await newsIn(5), failing()]).toEqual([['1 new comment on V-4 Map'], false]);
});

test('a check without news stores nothing and notifies no subscriber', async () => {
  world.sessions = [session({ resumeId: 'r' })];
  world.qd.notices = [notice(1)];
  world.qa.error = 'No gh.';
  const { useInbox, unread } = await start();
  // The updates of both tasks, the session, the wiki notice and the QA error. The check below is
  // only worth something if every one of these is polled again.
  expect(unread()).toHaveLength(5);
  const told = vi.fn();
  // The start itself has stored things, which must not be counted.
  saved.mockClear();
  useInbox.subscribe(told);
  await vi.advanceTimersByTimeAsync(11 * MINUTE);
  expect([told.mock.calls.length, saved.mock.calls.length]).toEqual([0, 0]);
  // The counterpart: one real piece of news leads to exactly one notification and one write.
  world.qa.error = 'No network.';
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect([told.mock.calls.length, saved.mock.calls.length]).toEqual([1, 1]);
});

test('a failed QA check that was cleared comes back only with another error, or if it was fine for half an hour', async () => {
  Object.assign(world.qa, { error: 'No gh.', lastCheck: ago(1) });
  const { useInbox, newsIn } = await start();
  // Archiving and then clearing removes the row. While it exists, each repeated failure would
  // update it, so only without it does the test show what counts as news.
  useInbox.getState().archive('qa-error');
  useInbox.getState().clearArchived();
  // Moves the clock without running any timers, so no polls are counted for these ten hours.
  vi.setSystemTime(Date.now() + 600 * MINUTE); // the computer was asleep
  world.qa.lastCheck = ago(0);
  expect(await newsIn(1)).toEqual([]);
  // Between two tries of a failing start, the checks report no error.
  world.qa.error = null;
  // With the next check, this makes 15 polls since the error was last reported, which is not more
  // than 30.
  await newsIn(14);
  world.qa.error = 'No gh.';
  expect(await newsIn(1)).toEqual([]);
  world.qa.error = 'No network.';
  expect(await newsIn(1)).toEqual(['QA check failed']);
  world.qa.error = null;
  // Now 30 polls pass without an error, so the count exceeds 30 when "No gh." returns. The row of
  // the other error still exists, so it is `renotify` that makes it unread.
  await newsIn(30);
  world.qa.error = 'No gh.';
  expect(await newsIn(1)).toEqual(['QA check failed']);
});

test('a session names its task, and comes back when its status changes or it asks again', async () => {
  // Neither of these two may get a row: `old` ended 25 hours ago, and `opened` has no title, model
  // or output.
  const old = session({ uuid: 'old', lastEventAt: Date.parse(ago(1500)) });
  const opened = session({ uuid: 'opened', title: null, tokensOutput: 0 });
  // No task has this reference, so the row is named after the session's folder.
  const other = session({ uuid: 'x', taskRef: 'u1', startCwd: '/agent-tasks/X-1', repo: 'shop' });
  // The reference is in lower case, but the key is V-4. They are compared without regard to case.
  world.sessions = [session({ taskRef: 'v-4', resumeId: 'r' }), other, old, opened];
  const { useInbox, newsIn } = await start();
  const rows = () => useInbox.getState().items.filter(({ source }) => source === 'agent');
  expect(rows()).toMatchObject([
    {
      title: 'Agent finished: V-4 Map',
      task: { source: 'v4' },
      resume: { toolId: 'claude', title: 'Agent session', fork: false },
    },
    { title: 'Agent finished: X-1', body: 'Claude Code on shop' },
  ]);
  world.sessions[0]!.status = 'needs_attention';
  expect(await newsIn(0.5)).toEqual(['Agent needs you: V-4 Map']);
  expect(rows()[0]).toMatchObject({ attention: true, resume: { fork: true } });
  // Since the last check it was answered, has worked and is asking again.
  world.sessions[0]!.phaseSince = Date.now();
  expect(await newsIn(0.5)).toEqual(['Agent needs you: V-4 Map']);
  expect(await newsIn(1)).toEqual([]);
});

test.each<[string, Partial<WorkspaceSession>, isUnread: boolean]>([
  ['works on', { status: 'working' }, false],
  ['has ended its turn', { status: 'idle', pid: 10 }, false],
  ['ended with its question', { status: 'idle', pid: null }, true],
])('the question of an agent that %s', async (_, then, isUnread) => {
  // The process id matters here: an idle agent counts as answered only while it has a process.
  world.sessions = [session({ status: 'needs_attention', pid: 10 })];
  const { useInbox, unread } = await start();
  const question = 'Agent needs you: Claude Code';
  expect(unread()).toContain(question);
  Object.assign(world.sessions[0]!, then);
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(unread().includes(question)).toBe(isUnread);
  // If the user marks it as unread, it has to stay so.
  useInbox.getState().markRead('agent-s', false);
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(unread()).toContain(question);
});

test("an automation's run reports how it ended; its agent reports its questions, and what happens later", async () => {
  const { unread, newsIn } = await start();
  // Imported after `start`, which resets the modules, so that these are the same stores the feed
  // reads.
  const { useAutomationsState } = await import('../../stores/automations.js');
  const { ensureTerminalSession } = await import('../../stores/terminal-sessions.js');
  const question = 'Agent needs you: Claude Code';
  const run: Partial<AutomationRun> = { sessionUuid: 's', endedAt: null };
  const setRuns = (...runs: object[]) =>
    useAutomationsState.getState().setState({ runs: { a: runs } } as unknown as AutomationState);
  // Each call replaces the session by one whose phase starts now. Whether a run covers it depends
  // on that time compared with the end of the run.
  async function newsAfter(status: SessionStatus, facts: Partial<WorkspaceSession> = {}) {
    world.sessions = [session({ status, phaseSince: Date.now(), tokensOutput: 1, ...facts })];
    return newsIn(0.5);
  }
  // Its login has expired. The run's session is recorded a little later.
  setRuns({ ...run, sessionUuid: null, tabId: 'tab' });
  // The fake terminal has process id 10, like the session below. This is the only link to the run
  // while its `sessionUuid` is still null.
  await ensureTerminalSession('tab', { toolId: 'claude' });
  expect(await newsAfter('error', { pid: 10 })).toEqual([]);

  setRuns(run);
  // A run that is going on covers everything but a question.
  expect(await newsAfter('needs_attention')).toEqual([question]);
  // Since the last check it was answered, has finished and was closed.
  Object.assign(world.sessions[0]!, { status: 'done', asks: false });
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(unread()).not.toContain(question);

  setRuns({ ...run, endedAt: Date.now() });
  await newsIn(1);
  expect(await newsAfter('needs_attention', { uuid: 's2' })).toEqual([question]); // a session without a run
  // The phase starts about 90 seconds after the run's end, within the two minutes in which a
  // question is taken for the reminder.
  expect(await newsAfter('needs_attention')).toEqual([]); // Claude Code's reminder that it has finished
  expect(await newsIn(5)).toEqual([]);
  // By now the run ended about seven minutes ago, so the same status is a real question.
  expect(await newsAfter('needs_attention')).toEqual([question]); // the user is working with it now

  // It has failed at the user's next request, right after its run.
  setRuns({ ...run, sessionUuid: 's4', endedAt: Date.now() });
  // Half a minute after the run would still hide a question, but an error is covered only up to
  // the end of the run.
  await newsIn(0.5);
  expect(await newsAfter('error', { uuid: 's4' })).toEqual(['Agent stopped with an error: Claude Code']);

  // An hour later, the next run ends the agent. Later, the run is no longer in the list.
  setRuns({ ...run, sessionUuid: 's3', endedAt: Date.now() });
  await newsIn(60);
  expect(await newsAfter('done', { uuid: 's3' })).toEqual([]);
  // Without the run, nothing covers the session any more. It stays away because it was left out
  // before with the same id and time.
  setRuns();
  expect(await newsIn(1)).toEqual([]);
});

test('the row of a session that was continued elsewhere shows whether it works there, and stays read', async () => {
  world.sessions = [session({ resumeId: 'r' })];
  const { useInbox, newsIn } = await start();
  // A copy of the row under another id, as if another feeder had made it. The session's own feeder
  // does not write to it, so it changes only if the resume targets of all rows are renewed.
  const automation = { ...useInbox.getState().items.find(({ resume }) => resume)!, id: 'automation-1' };
  useInbox.getState().upsert(automation);
  const forks = () => useInbox.getState().items.flatMap(({ resume }) => resume?.fork ?? []);
  expect(forks()).toEqual([false, false]);
  // There is no title for a working session, so its row is not written anew, and only its resume
  // target changes.
  world.sessions[0]!.status = 'working';
  expect([await newsIn(1), forks()]).toEqual([[], [true, true]]);
  world.sessions[0]!.status = 'idle';
  expect([await newsIn(1), forks()]).toEqual([[], [false, false]]);
});

test('a session on a task that has just been created also names it, while the other server does not answer', async () => {
  const { useInbox, newsIn } = await start();
  // The load of the v4 tasks that the next event asks for never ends. The session must not wait
  // for it to get its task from the desktop server.
  world.v4.silent = true;
  tellOfChange({ source: 'v4' });
  const created = { ...world.qd.task, id: 5, uniq_id: 'new', case_no: 5, title: 'Greet' };
  // The backlog now contains only this task, which no earlier load has seen. The session refers to
  // it by its uniq id.
  world.qd.task = created;
  tellOfChange({ taskId: 5 });
  world.sessions = [session({ taskRef: 'new', status: 'needs_attention' })];
  await newsIn(0.5);
  const rows = useInbox.getState().items.filter(({ source }) => source === 'agent');
  expect(rows).toMatchObject([{ title: 'Agent needs you: D-5 Greet', body: 'Claude Code', task: { taskId: 5 } }]);
});

test('only wiki notices that come later are announced, and a handoff is not announced twice', async () => {
  // At the first answer, the unread notice gets a row but is not announced, and the one already
  // read gets none.
  world.qd.notices = [notice(2), notice(1, { is_read: true })];
  world.actionItems = [{ id: 1, document_id: 9, text: 'Handoff [Ready for QA] D-4 from Bo: Test it' }];
  const { useInbox, newsIn, failing } = await start();
  expect(useInbox.getState().items.filter(item => item.wikiNotice)).toMatchObject([
    { wiki: { title: 'Rules' }, attention: true },
  ]);
  expect(world.shown).toEqual([]);

  world.qd.broken = 'notifications';
  // The first answer of v4 was empty, so 0 is its highest known id and all four are new. The first
  // two are the mention and action item of one handoff, the third has no page, and only the last
  // remains.
  world.v4.notices = [
    notice(4, { document_id: 9 }),
    notice(3, { document_id: 9, type: 'action_item' }),
    notice(2, { document_id: null }),
    notice(1),
  ];
  expect([await newsIn(2), failing()]).toEqual([['Notice 1 on "Rules"'], true]);
  expect(world.shown).toEqual([{ title: 'Notice 1 on "Rules"', body: 'Bo', target: { view: 'inbox', itemId: 'wikinote-v4-1' } }]);
});

test('the mention of a handoff stays away, even after the next handoff, and later mentions on its page are reported', async () => {
  world.actionItems = [{ id: 1, document_id: 9, text: 'Handoff [Ready for QA] D-4 from Bo: Test it' }];
  const { useInbox, newsIn } = await start();
  const handoff = { source: 'qd', from: 'Bo', pageId: 9, itemId: 1 } as HandoffRecord;
  // The row of the handoff itself. Together with the open action items, it tells the feeder that a
  // handoff by Bo exists on page 9.
  useInbox
    .getState()
    .upsert({ id: 'handoff-qd-1', source: 'handoff', title: 'Bo handed D-4 to you', at: Date.now(), attention: true, handoff });
  // All of them may have been waiting for the app to start, and be older than its row.
  const onPage = (id: number, type = 'mention') => notice(id, { document_id: 9, type, created: ago(60) });
  // Notice 2 stands directly before the action item, so these two belong to the handoff. Notice 3
  // is followed by another mention and is a later message.
  world.qd.notices = [onPage(3), onPage(2), onPage(1, 'action_item')];
  expect(await newsIn(2)).toEqual(['Notice 3 on "Rules"']);
  // Notice 2 is now the oldest one sent, and its action item may have been cut off, so it still
  // counts as part of the handoff.
  world.qd.notices.pop(); // the server sends the newest ones
  expect(await newsIn(2)).toEqual([]);
  // Now neither an open item nor a row shows that there was a handoff. Notice 2 must stay away
  // because it was left out before.
  world.actionItems = [];
  useInbox.getState().archive('handoff-qd-1');
  useInbox.getState().clearArchived();
  expect(await newsIn(2)).toEqual([]);
  expect(world.handoffRequests, 'only for new notices').toBe(1);
});

test('the mention of a handoff to oneself stays away, too', async () => {
  const { newsIn } = await start();
  const text = 'Handoff [Ready for QA] D-4 from Ann: Test it';
  world.actionItems = [{ id: 1, document_id: 9, text, assignee: 'Ann' }];
  // There is no action item to pair Ann's mention with. It is recognised because she is both the
  // sender and the receiver of the handoff. Bo's mention on the same page is not part of it.
  world.qd.notices = [notice(2, { document_id: 9 }), notice(1, { document_id: 9, actor: 'Ann' })];
  expect(await newsIn(2)).toEqual(['Notice 2 on "Rules"']);
});

test('connecting v4 production announces none of its old notices', async () => {
  world.v4Connected = false;
  const { newsIn } = await start();
  // No highest id was recorded while the server was not connected. Its first answer is therefore a
  // first look: it gives rows, but no notifications.
  world.v4.notices = [notice(1)];
  world.v4Connected = true;
  expect([await newsIn(1), world.shown]).toEqual([['Notice 1 on "Rules"'], []]);
});

test('a wiki notice that was read on another computer leaves its row as it is', async () => {
  world.qd.notices = [notice(1)];
  const { unread } = await start();
  expect(unread()).toContain('Notice 1 on "Rules"');
  // Notices that are read are skipped, so an existing row is neither marked as read nor removed.
  world.qd.notices = [notice(1, { is_read: true })];
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(unread()).toContain('Notice 1 on "Rules"');
});

test('changes and failures of agents get a row each, their use of the preview one per stretch', async () => {
  const failed = call(2, { ok: false, summary: 'No such button' });
  // It also uses the preview, but a failed call gets its own row and does not count in the group.
  const comment = call(1, { tool: 'add_task_comment', kind: 'comment', summary: 'Commented', taskId: 4, source: 'qd' });
  const own = call(1, { origin: 'app', tool: 'create_handoff', kind: 'create', summary: 'Handed on' });
  // The calls from 11 to 15 minutes ago form one stretch. The latest is 11 minutes after it, more
  // than the gap of ten, so it starts a row of its own. The user's own action and the successful
  // `get_task` get none.
  world.log = [
    own,
    call(0),
    comment,
    failed,
    call(3, { tool: 'get_task' }),
    ...[11, 12, 13, 14, 15].map(minutes => call(minutes)),
  ];
  const { push, useInbox } = await start();
  // Every call arrives a second time, as an event. If it were counted again, the stretch would
  // show 10 instead of 5.
  for (const entry of world.log) push('bridge:activity-added', entry);
  expect(useInbox.getState().items.filter(({ source }) => source === 'activity')).toMatchObject([
    { title: 'Clicked' },
    { title: 'Commented', attention: false, task: { title: 'Task 4' } },
    { title: 'No such button', attention: true },
    { title: 'Agent used the preview 5 times' },
  ]);
});

test('a reply gets a row unless it succeeded while the user was watching, was stopped, or its thread is deleted', async () => {
  const { push, unread, newsIn } = await start();
  const { useHomeChat } = await import('../../stores/chat/home-chat.js');
  // The threads have no title, so all rows use "Home chat". Nor are they marked as side chats,
  // which would be left out.
  useHomeChat.setState({ chats: ['a', 'b', 'c', 'd'].map(id => ({ id }) as HomeChat) });
  // Marks the rows of the start as read, so that only replies are unread below.
  await newsIn(0);
  // The user is watching while "a" succeeds and "b" fails, so only "b" gets a row. After the focus
  // is lost, the success of "c" gets one, too.
  const focus = vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  push('chat:event', { chatId: 'a', type: 'done', ok: true, error: null });
  push('chat:event', { chatId: 'b', type: 'done', ok: false, error: null });
  focus.mockReturnValue(false);
  push('chat:event', { chatId: 'c', type: 'done', ok: true, error: null });
  push('chat:event', { chatId: 'd', type: 'done', ok: false, error: 'Stopped.' });
  push('chat:event', { chatId: 'deleted', type: 'done', ok: false, error: null });
  expect(unread()).toEqual(['Reply failed: Home chat', 'Reply ready: Home chat']);
  focus.mockRestore();
});

test('the pages of the newest tasks are checked every time, the others in turn', () => {
  const items = Array.from({ length: 25 }, (_, i) => i + 1);
  // Drops the ten newest, which are the same in every turn. The 15 others are taken ten at a time,
  // from positions 0, 10 and 5, so three turns check each of them twice.
  const turns = [1, 2, 3].map(() => rotateWikiBatch(items).slice(10));
  expect(turns).toEqual([
    [11, 12, 13, 14, 15, 16, 17, 18, 19, 20],
    [21, 22, 23, 24, 25, 11, 12, 13, 14, 15],
    [16, 17, 18, 19, 20, 21, 22, 23, 24, 25],
  ]);
  // Exactly 20 items still fit into one batch and are returned whole.
  expect(rotateWikiBatch(items.slice(0, 20))).toHaveLength(20);
});
