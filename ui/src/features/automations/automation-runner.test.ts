// @vitest-environment happy-dom
import { cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WorkspaceSession } from '#contract/agents.js';
import type { AutomationFire, AutomationRun, AutomationState, RunReport } from '#contract/automations.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { toast } from '../../kit/toaster.js';
import { useInbox } from '../../stores/inbox.js';
import { ensureTerminalSession } from '../../stores/terminal-sessions.js';
import { useWorkbench } from '../../stores/workbench.js';
import { runAutomationNow, useAutomationRunner } from './automation-runner.js';
import { AUTOMATION_RECONCILE_MS } from './automation-runs.js';

/**
 * The fake clock starts here. Runs and sessions start at the same moment unless a test says
 * otherwise, which puts them inside the time window of matchRunSession.
 */
const NOW = Date.UTC(2026, 0, 5);
const HOUR = 3_600_000;
const AUTOMATION = { id: 'a1', name: 'Standup', projectName: 'Alpha', toolId: 'claude', projectKey: 'p-alpha' };

/**
 * By default a live run in the tab `home`, which exists from the start, and without a session of
 * its own yet. The runner therefore watches it and looks for a session.
 */
const run = (id: string, facts: Partial<AutomationRun> = {}) =>
  ({ id, status: 'running', tabId: 'home', toolId: 'claude', cwd: '/code', startedAt: NOW, ...facts }) as AutomationRun;
/**
 * Matches the default run in tool, folder and start time. All token counts are 0, so an idle
 * session counts as one that still waits for its first prompt.
 */
const session = (uuid: string, facts: Partial<WorkspaceSession> = {}) =>
  ({
    uuid,
    resumeId: uuid,
    cli: 'claude_code',
    cwd: '/code',
    startCwd: '/code',
    status: 'working',
    startedAt: NOW,
    lastEventAt: NOW,
    tokensInput: 0,
    tokensOutput: 0,
    tokensCacheRead: 0,
    tokensCacheWrite: 0,
    ...facts,
  }) as WorkspaceSession;

beforeEach(() => void vi.useFakeTimers({ now: NOW }));
// Unmounting comes first, so that the hook's cleanup stops its poll while the fake timers are
// still in place.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/**
 * Mounts the hook on a fake bridge and lets one poll interval pass. `sessions`, `reports` and
 * `killed` are shared by reference: a test can push sessions later, and sees reports and kills
 * that come after this returns.
 */
async function mount(runs: AutomationRun[], sessions: WorkspaceSession[] = []) {
  const state = { automations: [AUTOMATION], runs: { a1: runs } } as unknown as AutomationState;
  const reports: Record<string, RunReport> = {};
  const killed: number[] = [];
  const { push } = fakeQv({
    'automations:list': () => state,
    'agents:sessions': () => ({ tracking: true, sessions }),
    'term:create'({ cols, toolId }) {
      // The tool `ended` makes a terminal that fails to start, which gives it an end without any
      // process.
      if (toolId === 'ended') throw new Error('It is gone.');
      // The column count doubles as terminal id and process id, so a test picks both by the `cols`
      // it passes.
      return { id: cols!, pid: cols!, name: 'Claude Code', cwd: '/code' };
    },
    'term:kill': id => void killed.push(id),
    'automations:run-now': () => ({ ok: true, note: null, state }),
    'automations:report'(id, report) {
      // Keeps only the last report of each run. The listed state stays as it was, so the runner
      // sends the same report again on later polls.
      reports[id] = report;
      return null;
    },
  });
  renderHook(useAutomationRunner);
  await vi.advanceTimersByTimeAsync(AUTOMATION_RECONCILE_MS);
  return { state, reports, killed, push };
}

// The check comes 15 s after NOW. An idle session without tokens whose last event was at NOW is 15
// s old, within the 60 s for a first prompt, so no status is sent; with an event 50 s earlier it
// is 65 s old and counts as finished. `midTurn` outweighs `idle` and means running, which the run
// already is.
test.each<[Partial<WorkspaceSession>, RunReport['status']]>([
  [{ status: 'working' }, undefined],
  [{ status: 'needs_attention' }, 'attention'],
  [{ status: 'error' }, 'failed'],
  [{ status: 'idle', tokensOutput: 1 }, 'finished'],
  [{ status: 'idle', tokensOutput: 1, midTurn: true }, undefined],
  [{ status: 'idle' }, undefined],
  [{ status: 'idle', lastEventAt: NOW - 50_000 }, 'finished'],
])('a running run whose session is %j becomes %s', async (facts, status) => {
  const { reports } = await mount([run('r1')], [session('s1', facts)]);
  // toEqual ignores keys that are undefined, so an undefined status in the table means that none
  // was reported.
  expect(reports).toEqual({ r1: { sessionUuid: 's1', status } });
});

test('runs in one folder each get a session of their own, and a run without its tab is closed', async () => {
  // r3 has named s3, so s3 is taken before r1 and r2 choose. The session `sub` has a parent and is
  // never matched. r1 then takes s1, which leaves s2 for r2.
  const runs = [run('r1'), run('r2'), run('r3', { sessionUuid: 's3' }), run('r4', { tabId: 'gone' })];
  const { reports } = await mount(runs, [session('s3'), session('sub', { parentUuid: 's3' }), session('s1'), session('s2')]);
  // r3 is missing because its session is known and still working, which makes an empty patch, and
  // empty patches are not sent.
  expect(reports).toEqual({ r1: { sessionUuid: 's1' }, r2: { sessionUuid: 's2' }, r4: { status: 'closed' } });
});

test('a run waits for its own session if the only one in the folder belongs to another terminal, unless that is a guess', async () => {
  const sessions: WorkspaceSession[] = [];
  const { reports } = await mount([run('r1'), run('r2', { toolId: 'codex' })], sessions);
  // The run's own tab gets process 7, and the other terminal gets process 8.
  await ensureTerminalSession('home', { toolId: 'claude', cols: 7 });
  await ensureTerminalSession('other', { toolId: 'claude', cols: 8 });
  // Both sessions carry process 8. For Claude Code that places the session in the other tab, so r1
  // must not take it. For Codex the process is not looked up, so r2 gets its session all the same.
  sessions.push(session('of the other', { pid: 8 }), session('guessed', { cli: 'codex', pid: 8 }));
  await vi.advanceTimersByTimeAsync(AUTOMATION_RECONCILE_MS);
  expect(reports).toEqual({ r2: { sessionUuid: 'guessed' } });
  // Process 7 belongs to the tab `home`, so this one passes the check that kept r1 waiting.
  sessions.push(session('its own', { pid: 7, startedAt: NOW + 1 }));
  await vi.advanceTimersByTimeAsync(AUTOMATION_RECONCILE_MS);
  expect(reports).toMatchObject({ r1: { sessionUuid: 'its own' } });
});

test('without a session, a terminal without output ends the run', async () => {
  const { reports } = await mount([run('r1')]);
  void ensureTerminalSession('home', { toolId: 'cursor' });
  // The terminal has now gone 299 s without output, which is not yet silence. One more interval
  // makes it 314 s, and a poll in between ends the run.
  await vi.advanceTimersByTimeAsync(299_000);
  expect(reports).toEqual({});
  await vi.advanceTimersByTimeAsync(AUTOMATION_RECONCILE_MS);
  expect(reports).toEqual({ r1: { status: 'finished', note: 'Done, or stopped at a question.' } });
});

test('only a run that the user has started and waits for comes to the front', async () => {
  const { push, reports } = await mount([]);
  // The run's id is its trigger, so the reports can be looked up by trigger.
  const fire = (trigger: AutomationRun['trigger']) =>
    push('automations:fire', {
      run: run(trigger, { trigger }),
      automation: AUTOMATION,
      cwd: '/code',
      prompt: 'Go',
    } as AutomationFire);
  // A run that nobody asked for opens in the background, and without a toast, as the single toast
  // expected below shows.
  fire('catchup');
  expect(useWorkbench.getState().activeTabId).toBe('home');
  void runAutomationNow('a1');
  // A key press after the request means that the user has gone on to something else, so the run
  // must not take the front.
  window.dispatchEvent(new KeyboardEvent('keydown', { key: 'n' }));
  fire('manual');
  expect(useWorkbench.getState().activeTabId).toBe('home');
  expect(toast.getToasts()).toMatchObject([{ title: 'Standup opened in the background.' }]);
  void runAutomationNow('a1');
  fire('manual');
  // Nothing is awaited before this, because openAutomationRun opens the tab and calls the report
  // before its first pause.
  expect(reports['manual']).toEqual({ status: 'running', tabId: useWorkbench.getState().activeTabId });
});

test("a run ends the agents of its automation's earlier runs, but not one that is at work or that the user has looked at", async () => {
  const over = { status: 'finished', endedAt: 1 } as const;
  // These runs have ended, so their agents may be stopped. `silent` has no session in the list
  // below, and only its terminal can tell whether it rests.
  const runs = ['idle', 'at-work', 'seen', 'silent'].map(id => run(id, { ...over, tabId: id, sessionUuid: id }));
  const sessions = [session('idle'), session('at-work', { midTurn: true }), session('seen')];
  const { push, killed } = await mount(
    [...runs, run('live', { tabId: 'live', sessionUuid: 'live' })],
    [...sessions, session('live')],
  );
  const opened: string[] = [];
  function open(unseenRun: string | undefined, ...ids: string[]): void {
    for (const id of ids) {
      useWorkbench.getState().openTab({ id, kind: 'terminal', title: id, params: { startHidden: 1, unseenRun } });
      // The column count is the index in `opened`, and the fake bridge uses it as terminal id.
      // This is how the killed ids turn back into names.
      void ensureTerminalSession(id, { toolId: 'claude', cols: opened.push(id) - 1 });
    }
  }
  open('a1', 'idle', 'at-work', 'live', 'silent', 'silent, no longer listed');
  open('a0', "silent, another automation's");
  // Without `unseenRun` a tab counts as looked at, and its agent stays even when it is idle or its
  // run has left the list.
  open(undefined, 'seen', 'seen, no longer listed');
  // Long enough for all terminals opened so far to count as silent. The one opened next has only
  // just started and must survive.
  await vi.advanceTimersByTimeAsync(300_000);
  open('a1', 'drawing, no longer listed');
  const fire = { run: run('r7', { trigger: 'schedule' }), automation: AUTOMATION, cwd: '/code', prompt: 'Go' };
  push('automations:fire', fire as AutomationFire);
  await vi.advanceTimersByTimeAsync(0);
  // `live` stays because its run is still live, and `at-work` because its session is in the middle
  // of a turn, although both terminals are silent.
  expect(killed.map(i => opened[i])).toEqual(['idle', 'silent', 'silent, no longer listed']);
  const titles = useWorkbench.getState().tabs.map(({ title }) => title);
  // The fake kill only records the id, so no terminal has an end and every tab stays open.
  expect(titles.slice(-opened.length - 1)).toEqual([...opened, 'Standup']);
});

test('the tab of a run closes once the run is no longer listed, unless its agent still runs or somebody has looked at it', async () => {
  const { push } = await mount([run('listed', { status: 'finished', endedAt: 1, tabId: 'listed' })]);
  // Each tab but `old` misses one condition for closing: the agent has ended, the run is not
  // listed, nobody has looked at it, and it belongs to the automation that fires.
  const tabs = { old: 'a1', running: 'a1', listed: 'a1', 'looked at': undefined, 'of a deleted automation': 'a0' };
  for (const [id, unseenRun] of Object.entries(tabs)) {
    useWorkbench.getState().openTab({ id, kind: 'terminal', title: id, params: { startHidden: 1, unseenRun } });
    await ensureTerminalSession(id, { toolId: id === 'running' ? 'claude' : 'ended' });
  }
  const fire = { run: run('r7', { trigger: 'schedule' }), automation: AUTOMATION, cwd: '/code', prompt: 'Go' };
  push('automations:fire', fire as AutomationFire);
  await vi.advanceTimersByTimeAsync(0);
  const titles = useWorkbench.getState().tabs.map(({ title }) => title);
  expect(titles).not.toContain('old');
  expect(titles.slice(-5)).toEqual(['running', 'listed', 'looked at', 'of a deleted automation', 'Standup']);
});

test("the last day's ended runs are inbox rows, which stay read", async () => {
  const { state, push } = await mount(
    [
      run('r1', { status: 'finished', endedAt: NOW, sessionUuid: 's1' }),
      run('r2', { status: 'skipped', endedAt: NOW }),
      run('r3', { status: 'failed', endedAt: NOW - 23 * HOUR, note: 'No.' }),
      run('r4', { status: 'failed', endedAt: NOW - 25 * HOUR }),
    ],
    [session('s1')],
  );
  // The second delivery of the same state writes the row again under the same id, and it has to
  // stay read.
  useInbox.getState().markRead('automation-r3');
  push('automations:changed', state);
  await vi.advanceTimersByTimeAsync(0);
  // r2 was skipped, which the inbox does not report, and r4 ended 25 hours ago, while r3 with 23
  // hours is still recent. Only r1 has a session that can be resumed.
  expect(useInbox.getState().items).toMatchObject([
    { title: 'Finished: Standup', body: 'Alpha', attention: false, read: false, resume: { resumeId: 's1' } },
    { title: 'Failed: Standup', body: 'Alpha - No.', attention: true, read: true },
  ]);
});
