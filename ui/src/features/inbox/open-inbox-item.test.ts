// @vitest-environment happy-dom
import { beforeAll, expect, test } from 'vitest';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { localSession } from '../../../../dev/local-session.js';
import { liveResumeTarget, resumeSession } from '../../shared/agents/agent-sessions.js';
import type { InboxItem } from '../../stores/inbox.js';
import { ensureTerminalSession } from '../../stores/terminal-sessions.js';
import { useWorkbench } from '../../stores/workbench.js';
import { openInboxItem } from './open-inbox-item.js';

let tabId: string;
// The fake terminal gets pid 10, so a session with pid 10 belongs to this tab and one with pid 11
// has no tab to show.
beforeAll(async () => {
  fakeQv({ 'term:create': () => ({ id: 1, pid: 10, name: 'Claude Code', cwd: '/code' }) });
  tabId = useWorkbench.getState().openTab({ kind: 'terminal', title: 'Work #4' });
  await ensureTerminalSession(tabId, { toolId: 'claude' });
});

/**
 * The facts are spread last, so each case can override the defaults, while uuid and resumeId stay
 * the same.
 */
const session = (facts: object) => localSession({ uuid: 'a', resumeId: 'r', ...facts });

/** The tab that a click opens, and whether the details pane forks the session. */
function ledTo(click: () => void) {
  // Both fields are reset before the click, or a case that sets no resume target would still see
  // the one left by the case before it. So an undefined fork means that the click set no target.
  useWorkbench.setState({ activeTabId: 'home', resumeTarget: null });
  click();
  const { activeTabId, resumeTarget } = useWorkbench.getState();
  return [activeTabId, resumeTarget?.fork];
}

test('the row of an agent opens the terminal tab with its session, or else its session beside the Agent Board', () => {
  const row = { id: 'agent-a', source: 'agent', title: '', at: 0, attention: true, read: false, archived: false } as InboxItem;
  const opened = (facts: object) => ledTo(() => openInboxItem({ ...row, resume: liveResumeTarget(session(facts))! }));
  expect(opened({ status: 'needs_attention', pid: 10 })).toEqual([tabId, undefined]);
  expect(opened({ status: 'idle', pid: 10 })).toEqual([tabId, undefined]);
  // No tab runs pid 11, so the live session goes to the details pane as a fork. An ended one, as
  // in the next case, is resumed itself.
  expect(opened({ status: 'needs_attention', pid: 11 })).toEqual(['agents', true]);
  expect(opened({ status: 'done' })).toEqual(['agents', false]);
  // Without a resume target there is no pid to look up, so the row's own tabId decides, provided
  // that tab is still open.
  expect(ledTo(() => openInboxItem({ ...row, tabId }))).toEqual([tabId, undefined]); // for a run that is not tracked
  openInboxItem({ ...row, tabId: 'closed' });
  expect(useWorkbench.getState().resumeTarget).toBeNull(); // otherwise another agent's session would be taken for this one
});

test('the session of an agent that waits for the user opens there too', () => {
  const resumed = (status: string, pid: number, cli = 'claude_code') => ledTo(() => resumeSession(session({ status, pid, cli })));
  expect(resumed('needs_attention', 10)).toEqual([tabId, undefined]);
  expect(resumed('idle', 10)).toEqual([tabId, undefined]);
  // Unlike a click on an inbox row, this leaves the active tab alone and only sets the resume
  // target, hence 'home' instead of 'agents'.
  expect(resumed('needs_attention', 11)).toEqual(['home', true]);
  // Here the status decides, not the pid: the tab with pid 10 exists, yet a working session is
  // forked.
  expect(resumed('working', 10)).toEqual(['home', true]);
  expect(resumed('working', 10, 'codex'), 'Codex cannot fork').toEqual([tabId, undefined]);
});
