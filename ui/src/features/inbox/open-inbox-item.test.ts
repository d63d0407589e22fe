// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { localSession } from '../../../../dev/local-session.js';
import { liveResumeTarget } from '../../shared/agents/agent-sessions.js';
import type { InboxItem } from '../../stores/inbox.js';
import { ensureTerminalSession } from '../../stores/terminal-sessions.js';
import { useWorkbench } from '../../stores/workbench.js';
import { openInboxItem } from './open-inbox-item.js';

test('the row of an agent leads to the terminal tab that has its session open, and else to its session beside the Agent Board', async () => {
  fakeQv({ 'term:create': () => ({ id: 1, pid: 10, name: 'Claude Code', cwd: '/code' }) });
  const tabId = useWorkbench.getState().openTab({ kind: 'terminal', title: 'Work #4' });
  await ensureTerminalSession(tabId, { toolId: 'claude' });
  const opened = (facts: object) => {
    useWorkbench.setState({ activeTabId: 'home', resumeTarget: null });
    const resume = liveResumeTarget(localSession({ uuid: 'a', resumeId: 'r', ...facts }))!;
    openInboxItem({
      id: 'agent-a',
      source: 'agent',
      title: '',
      at: 0,
      attention: true,
      read: false,
      archived: false,
      resume,
    } as InboxItem);
    const { activeTabId, resumeTarget } = useWorkbench.getState();
    return [activeTabId, resumeTarget?.fork];
  };
  expect(opened({ status: 'needs_attention', pid: 10 })).toEqual([tabId, undefined]);
  expect(opened({ status: 'idle', pid: 10 })).toEqual([tabId, undefined]);
  expect(opened({ status: 'needs_attention', pid: 11 })).toEqual(['agents', true]);
  expect(opened({ status: 'done' })).toEqual(['agents', false]);
});
