// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { ChatRequest } from '#contract/chat.js';
import { fakeQv } from '../../../../../dev/fake-qv.js';
import { KitProvider } from '../../../kit/provider.js';
import { useHomeChat } from '../../../stores/chat/home-chat.js';
import { FollowUpQueue } from './FollowUpQueue.js';

const Queue = () => <FollowUpQueue chat={useHomeChat(({ chats }) => chats[0]!)} />;
afterEach(cleanup);

test('a follow-up is not sent while the user edits it, and then with its new text', () => {
  const sent: ChatRequest[] = [];
  fakeQv({ 'chat:send': request => (sent.push(request), { ok: true }) });
  const { send, enqueue, apply } = useHomeChat.getState();
  const finishReply = () => act(() => apply({ chatId: useHomeChat.getState().activeId!, type: 'done', ok: true, error: null }));
  send('first', null);
  for (const text of ['second', 'third']) enqueue(text);
  render(<Queue />, { wrapper: KitProvider });

  fireEvent.click(screen.getAllByRole('button', { name: 'Edit queued message' })[0]!);
  finishReply();
  const editor = screen.getByRole('textbox', { name: 'Queued message' });
  fireEvent.change(editor, { target: { value: 'better' } });
  expect(sent).toHaveLength(1);
  fireEvent.keyDown(editor, { key: 'Enter' });
  finishReply();
  expect(sent.map(({ text }) => text)).toEqual(['first', 'better', 'third']);
});
