// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { KitProvider } from '../../kit/provider.js';
import { useHomeChat } from '../../stores/chat/home-chat.js';
import { ThreadList } from './ThreadList.js';

afterEach(() => {
  cleanup();
  // The fake clock is set inside the test and must not leak into a later one.
  vi.useRealTimers();
});

test('threads keep their places under the pointer when a reply ends, and a new one is on top at once', () => {
  vi.useFakeTimers();
  fakeQv({ 'chat:send': () => ({ ok: true }) });
  const store = useHomeChat.getState();
  // Sends from a new chat, which becomes the active one, and returns its id. The chat counts as
  // running until a "done" event is applied.
  function start(text: string) {
    store.newChat();
    store.send(text, null);
    return useHomeChat.getState().activeId!;
  }
  const titles = () => screen.getAllByRole('listitem').map(({ textContent }) => textContent);
  start('One');
  const two = start('Two');
  render(<ThreadList onLeave={() => {}} />, { wrapper: KitProvider });

  // The pointer has to move over the list first; that is what holds the order.
  fireEvent.pointerMove(screen.getByText('One'));
  // "Two" is now idle and "One" still runs, so sorting would swap them, but the held order stays.
  act(() => store.apply({ chatId: two, type: 'done', ok: true, error: null }));
  expect(titles()).toEqual([expect.stringContaining('Two'), expect.stringContaining('One')]);
  act(() => void start('Three'));
  expect(titles()[0]).toContain('Three');
  // After the wait the real order shows: "Three" and "One" are running, "Two" is not and sinks to
  // the end.
  act(() => void vi.advanceTimersByTime(2500));
  expect(titles()).toEqual(['Three', 'One', 'Two'].map(title => expect.stringContaining(title)));
});
