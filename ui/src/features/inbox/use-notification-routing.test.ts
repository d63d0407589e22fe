// @vitest-environment happy-dom
import { renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { useHomeChat } from '../../stores/chat/home-chat.js';
import type { HomeChat } from '../../stores/chat/records.js';
import { useInbox, type InboxEvent } from '../../stores/inbox.js';
import { useWorkbench } from '../../stores/workbench.js';
import { useNotificationRouting } from './use-notification-routing.js';

const show = vi.fn();
const { push } = fakeQv({ 'notify:show': show });
const chat = (id: string, side = false) => ({ id, title: 'Sprint', side }) as HomeChat;
// No chat has the id 'deleted' or 'removed', so events and notifications with these ids meet a
// chat that the store doesn't know.
useHomeChat.setState({ chats: [chat('main'), chat('side', true)] });

test('a finished reply shows a notification that opens its chat, unless that is a side chat or deleted', () => {
  const { unmount } = renderHook(useNotificationRouting);
  push('chat:event', { chatId: 'deleted', type: 'done', ok: false, error: 'Stopped.' });
  push('chat:event', { chatId: 'side', type: 'done', ok: true, error: null });
  push('chat:event', { chatId: 'main', type: 'done', ok: true, error: null });
  // A failure without an error text still needs a reason in the body, so the general sentence is
  // expected below.
  push('chat:event', { chatId: 'main', type: 'done', ok: false, error: null });
  const target = { view: 'home', chatId: 'main' };
  // Each call has one argument, so flat() gives the plain list of notifications. Four replies were
  // pushed and two may appear; comparing the whole list also proves that the deleted and the side
  // chat stayed silent.
  expect(show.mock.calls.flat()).toEqual([
    { title: 'Chat reply ready', body: 'Sprint', target },
    { title: 'Chat reply failed', body: 'Sprint: It stopped with an error.', target },
  ]);
  push('notify:open', target);
  // Opening a chat that is gone must not replace the active one, so 'main' from the push before is
  // still expected.
  push('notify:open', { view: 'home', chatId: 'removed' });
  expect(useHomeChat.getState().activeId).toBe('main');
  // Unmounting runs the cleanup of both effects, so that this hook doesn't also answer the pushes
  // of the next tests.
  unmount();
});

const task = { taskId: 4, key: 'D-4', title: 'Login', source: 'v4' } as const;

test("an agent's notification opens the Agent Board", () => {
  const { unmount } = renderHook(useNotificationRouting);
  push('notify:open', { view: 'agents' });
  expect(useWorkbench.getState().activeTabId).toBe('agents');
  unmount();
});

// Each row gives the id of the inbox item, the fields that differ from a plain task row, and a
// part of the tab expected. The cases also fix the precedence: a wiki page wins over the task of
// the same row, and the source 'agent' wins over a task. The QA row has neither chat, page nor
// task, so it ends at the Agent Board.
test.each<[string, Partial<InboxEvent>, object]>([
  ['a task', { task }, { kind: 'task', title: 'Login', params: { taskId: 4, source: 'v4' } }],
  ['a handoff', { task, wiki: { docId: 9, title: 'Handoff', source: 'v4' } }, { params: { docId: 9, source: 'v4' } }],
  ['a session', { task, source: 'agent' }, { kind: 'agents' }],
  ['a removed chat', { chatId: 'removed' }, { kind: 'home' }],
  ['a QA error', { source: 'qa' }, { kind: 'agents' }],
  ['a row that is gone', { id: 'other' }, { kind: 'inbox' }],
])('the notification of %s opens its place', (id, fields, tab) => {
  const { unmount } = renderHook(useNotificationRouting);
  // The fields come last, so the final case stores its item as 'other'. The click then asks for an
  // id that isn't in the inbox, and the inbox itself opens.
  useInbox.getState().upsert({ id, source: 'task', title: id, at: 1, attention: false, ...fields });
  push('notify:open', { view: 'inbox', itemId: id });
  const { tabs, activeTabId } = useWorkbench.getState();
  expect(tabs.find(open => open.id === activeTabId)).toMatchObject(tab);
  unmount();
});
