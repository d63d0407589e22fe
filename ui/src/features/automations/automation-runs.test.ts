// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { WorkspaceSession } from '#contract/agents.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { localSession } from '../../../../dev/local-session.js';
import { toast } from '../../kit/toaster.js';
import { liveResumeTarget, sameFolder } from '../../shared/agents/agent-sessions.js';
import { ensureTerminalSession } from '../../stores/terminal-sessions.js';
import { resumeKey, useWorkbench } from '../../stores/workbench.js';
import { matchRunSession, openRunSession, scheduleLabel } from './automation-runs.js';

const session = (facts: Partial<WorkspaceSession>) => localSession({ uuid: 'u', resumeId: 'r', startCwd: '/code', ...facts });

test('folders are the same however they are written', () => {
  // A drive path is compared without regard to case, kind of slash or a slash at the end. Paths
  // such as `/Work` keep their case.
  expect(sameFolder('C:\\Code\\App\\', 'c:/code/app')).toBe(true);
  expect(sameFolder('/code/app/', '/code/app')).toBe(true);
  expect(sameFolder('/Work', '/work')).toBe(false);
  // Two empty paths do not match, so a missing folder never counts as a common one.
  expect(sameFolder('', '')).toBe(false);
});

test('a run belongs to the first session of its tool and folder from its start on', () => {
  const run = { sessionUuid: null, toolId: 'claude', cwd: '/code/', startedAt: 1e6, tabId: null };
  const at = (uuid: string, delay: number, facts = {}) => session({ uuid, startedAt: 1e6 + delay, ...facts });
  // Each of these fails exactly one condition: a millisecond too early, a millisecond too late,
  // another tool, another folder. The window runs from 10 s before the run's start to 600 s after
  // it.
  const others = [
    at('early', -10_001),
    at('late', 600_001),
    at('codex', 0, { cli: 'codex' }),
    at('elsewhere', 0, { startCwd: '/' }),
  ];
  expect(matchRunSession(run, others)).toBeUndefined();
  const near = [...others, at('before', -10_000), at('second', 9000), at('first', 2000)];
  // `before` lies just inside the window, but sessions from before the start rank behind all later
  // ones. Of the other two, 2 s beats 9 s.
  expect(matchRunSession(run, near)?.uuid).toBe('first');
  // A named session is found by its id alone, so being outside the window does not matter.
  expect(matchRunSession({ ...run, sessionUuid: 'late' }, near)?.uuid).toBe('late');
  // If the named session is gone, no other takes its place, even though `first` would fit.
  expect(matchRunSession({ ...run, sessionUuid: 'gone' }, near)).toBeUndefined();
});

test('a session stays that of its run when the details pane has continued it', async () => {
  fakeQv({ 'term:create': () => ({ id: 2, pid: 20, name: 'Claude Code', cwd: '/code' }) });
  // The details pane keeps its terminal under the resume key of the session, here with process 20,
  // and not under the tab of the run.
  await ensureTerminalSession(resumeKey('u'), { toolId: 'claude' });
  const run = { sessionUuid: null, toolId: 'claude', cwd: '/code', startedAt: 1e6, tabId: 'closed' };
  const continued = session({ pid: 20, startedAt: 1e6 });
  expect(matchRunSession(run, [continued])).toBe(continued);
  // The same process under another session id no longer fits the resume key, so the terminal
  // counts as a foreign one and the session is left out.
  expect(matchRunSession(run, [{ ...continued, uuid: 'fork of another' }])).toBeUndefined();
});

test('a session is continued under its title, its model or a general name, and as a fork while it runs elsewhere', () => {
  // Without an id to resume by there is no target, and the same goes for a tool that cannot be
  // resumed here.
  expect(liveResumeTarget(session({ resumeId: null }))).toBeNull();
  expect(liveResumeTarget(session({ cli: 'opencode' }))).toBeNull();
  expect(liveResumeTarget(session({}))).toMatchObject({ toolId: 'claude', title: 'Agent session', fork: false });
  // A session at work is continued as a fork, and the model gives the title when there is no
  // better one.
  expect(liveResumeTarget(session({ model: 'opus', status: 'working' }))).toMatchObject({ title: 'Opus 5.5', fork: true });
});

test("a run whose agent is idle in its tab opens that tab, as a second program in its session would not see the first one's work", async () => {
  // Process 10 is also that of the terminal created below, which is what links the session to the
  // tab.
  const resting = session({ pid: 10, status: 'idle' });
  fakeQv({
    'term:create': () => ({ id: 1, pid: 10, name: 'Claude Code', cwd: '/code' }),
    'agents:sessions': () => ({ tracking: true, sessions: [resting] }),
  });
  const tabId = useWorkbench.getState().openTab({ kind: 'terminal', title: 'Hourly report' }, { inBackground: true });
  await ensureTerminalSession(tabId, { toolId: 'claude' });
  // The run names its session, so its start time and missing tab play no part in the match.
  await openRunSession({ sessionUuid: 'u', toolId: 'claude', cwd: '/code', startedAt: 1, tabId: null });
  // openRunSession shows the Agent Board first, so the active tab proves that the terminal came to
  // the front afterwards.
  expect(useWorkbench.getState()).toMatchObject({ activeTabId: tabId, resumeTarget: null });
});

test('the Agent Board opens with a notice for a run whose session cannot be resumed', async () => {
  fakeQv({ 'agents:sessions': () => ({ tracking: true, sessions: [session({ resumeId: null })] }) });
  // A target left from another session is set first, so the null at the end shows that it was
  // cleared and the board does not present the wrong session.
  useWorkbench.getState().setResumeTarget(liveResumeTarget(session({ uuid: 'other' })));
  await openRunSession({ sessionUuid: 'u', toolId: 'claude', cwd: '/code', startedAt: 1, tabId: null });
  const title = 'The agent session for this run is not on the Agent Board yet.';
  expect(toast.getHistory()).toMatchObject([{ title }]);
  expect(useWorkbench.getState().resumeTarget).toBeNull();
});

test('schedules in words', () => {
  // One hour has its own wording, since the general form would read "Every 1 hours".
  const texts = [
    scheduleLabel({ kind: 'interval', hours: 1 }),
    scheduleLabel({ kind: 'interval', hours: 6 }),
    scheduleLabel({ kind: 'weekdays', time: '09:00' }),
    scheduleLabel({ kind: 'daily', time: '17:30' }),
  ];
  expect(texts).toEqual(['Every hour', 'Every 6 hours', 'Weekdays at 09:00', 'Every day at 17:30']);
});
