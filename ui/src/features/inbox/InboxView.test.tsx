// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { KitProvider } from '../../kit/provider.js';
import { useInbox } from '../../stores/inbox.js';
import { InboxView } from './InboxView.js';

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test('no row moves under the pointer while working agents add new ones, and "Mark all read" leaves these unread', () => {
  vi.useFakeTimers();
  fakeQv({});
  const arrive = (title: string, at: number) =>
    act(() => useInbox.getState().upsert({ id: title, source: 'activity', title, at, attention: false }, { renotify: true }));
  const titles = () => screen.getAllByRole('listitem').map(({ textContent }) => /One|Two|Three/.exec(textContent)?.[0]);
  arrive('One', 1);
  arrive('Two', 2);
  render(<InboxView />, { wrapper: KitProvider });

  fireEvent.pointerMove(screen.getByText('One'));
  arrive('Three', 3);
  arrive('One', 4); // further down, where it cannot be seen either
  expect(titles()).toEqual(['Two', 'One']);
  const markAllRead = screen.getByRole('button', { name: 'Mark all read' });
  fireEvent.pointerMove(markAllRead);
  act(() => void vi.advanceTimersByTime(500));
  fireEvent.click(markAllRead);
  act(() => void vi.advanceTimersByTime(1000));
  expect(titles()).toEqual(['One', 'Three', 'Two']);
  expect(useInbox.getState().items.map(({ read }) => read)).toEqual([false, false, true]);
  expect(screen.getAllByRole('radio').map(filter => filter.getAttribute('aria-label'))).toEqual([
    'All 3',
    'Needs attention 0',
    'Done 3',
  ]);

  arrive('Two', 5);
  const moves = Array.from({ length: 20 }, (_, i) => {
    fireEvent.pointerMove(screen.getByText('One'));
    if (i === 0) arrive('Three', 6);
    act(() => void vi.advanceTimersByTime(600));
    return titles()[0];
  });
  expect(new Set(moves), 'some pointers never rest').toEqual(new Set(['Two', 'Three']));
});
