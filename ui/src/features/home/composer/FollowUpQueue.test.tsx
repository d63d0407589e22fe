// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { ChatRequest } from '#contract/chat.js';
import { fakeQv } from '../../../../../dev/fake-qv.js';
import { KitProvider } from '../../../kit/provider.js';
import { useHomeChat } from '../../../stores/chat/home-chat.js';
import { Composer } from './Composer.js';
import { FollowUpQueue } from './FollowUpQueue.js';

/**
 * Reads the chat from the store, so changes to the queue appear as in the app. A chat must exist
 * before this is rendered.
 */
const Queue = () => <FollowUpQueue chat={useHomeChat(({ chats }) => chats[0]!)} />;
afterEach(cleanup);

test('a follow-up is not sent while the user edits it, and then with its new text', () => {
  const sent: ChatRequest[] = [];
  fakeQv({ 'chat:send': request => (sent.push(request), { ok: true }) });
  const { send, enqueue, apply } = useHomeChat.getState();
  // Reports the end of the reply in the active chat, which is the moment when the next follow-up
  // may go out.
  const finishReply = () => act(() => apply({ chatId: useHomeChat.getState().activeId!, type: 'done', ok: true, error: null }));
  send('first', null);
  for (const text of ['second', 'third']) enqueue(text);
  render(<Queue />, { wrapper: KitProvider });

  fireEvent.click(screen.getAllByRole('button', { name: 'Edit queued message' })[0]!);
  // The reply ends while "second" is open for editing, so just "first" has been sent so far.
  finishReply();
  const editor = screen.getByRole('textbox', { name: 'Queued message' });
  fireEvent.change(editor, { target: { value: 'better' } });
  expect(sent).toHaveLength(1);
  fireEvent.keyDown(editor, { key: 'Enter' });
  // Saving has released "better", which went out without waiting for another reply. The end of its
  // reply now lets "third" follow.
  finishReply();
  expect(sent.map(({ text }) => text)).toEqual(['first', 'better', 'third']);
});

test('a follow-up that is open for editing is sent once the user switches to another thread, unless its text was changed', () => {
  const sent: ChatRequest[] = [];
  fakeQv({ 'chat:send': request => (sent.push(request), { ok: true }) });
  const { newChat, send, enqueue, apply } = useHomeChat.getState();
  const Open = () => <Composer chat={useHomeChat(({ chats, activeId }) => chats.find(({ id }) => id === activeId)!)} />;
  // The store still holds the chat of the test before, so this one starts with a new chat.
  newChat();
  send('other', null);
  const other = useHomeChat.getState().activeId!;
  newChat();
  send('first', null);
  const chatId = useHomeChat.getState().activeId!;
  enqueue('second');
  render(<Open />, { wrapper: KitProvider });

  fireEvent.click(screen.getByRole('button', { name: 'Edit queued message' }));
  act(() => useHomeChat.getState().select(other));
  // The thread is out of sight when its reply ends. Its editor was opened but not changed, so
  // nothing holds "second" back.
  act(() => apply({ chatId, type: 'done', ok: true, error: null }));
  expect(sent.map(({ text }) => text)).toEqual(['other', 'first', 'second']);

  act(() => useHomeChat.getState().select(chatId));
  act(() => void enqueue('third'));
  fireEvent.click(screen.getByRole('button', { name: 'Edit queued message' }));
  fireEvent.change(screen.getByRole('textbox', { name: 'Queued message' }), { target: { value: 'half a th' } });
  act(() => useHomeChat.getState().select(other));
  // This time a changed text exists as a draft, so "third" stays in the queue although its editor
  // is not on the screen.
  act(() => apply({ chatId, type: 'done', ok: true, error: null }));
  act(() => useHomeChat.getState().select(chatId));
  const editor = screen.getByRole<HTMLInputElement>('textbox', { name: 'Queued message' });
  // Three messages are still the sent ones. The editor is back with its half-written text, but it
  // leaves the focus alone because the user did not open it just now.
  expect([sent.length, editor.value, document.activeElement === editor]).toEqual([3, 'half a th', false]);
  act(() => editor.focus());
  fireEvent.change(editor, { target: { value: 'third' } }); // the old text again, while the user is still editing
  expect(editor.isConnected).toBe(true);
  fireEvent.change(editor, { target: { value: 'half a thought' } });
  fireEvent.keyDown(editor, { key: 'Enter' });
  // Saving alone sends nothing here, as the queue is paused and waits for the user.
  fireEvent.click(screen.getByRole('button', { name: 'Resume' }));
  expect(sent.at(-1)!.text).toBe('half a thought');
});
