import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChatEvent } from '#contract/chat.js';
import { gatherEvents } from './gather-events.js';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('the first event is passed on at once, fast ones after it together, and all in order', () => {
  const heard: string[] = [];
  const { take, flush } = gatherEvents(event =>
    heard.push(`${event.chatId} ${event.type === 'text' ? event.delta : event.type}`),
  );
  const text = (delta: string, chatId = 'a'): ChatEvent => ({ chatId, type: 'text', delta });
  const news = () => heard.splice(0);

  ['One', ' two', ' three'].forEach(delta => take(text(delta)));
  take(text('Other', 'b'));
  expect(news()).toEqual(['a One', 'b Other']);
  vi.advanceTimersByTime(60);
  expect(news()).toEqual(['a  two three']);

  take(text(' four'));
  take({ chatId: 'a', type: 'thinking' });
  take({ chatId: 'a', type: 'text', delta: 'Whole', whole: true });
  take(text(' five'));
  expect(news()).toEqual([]);
  take({ chatId: 'a', type: 'done', ok: true, error: null });
  expect(news()).toEqual(['a  four', 'a thinking', 'a Whole five', 'a done']);

  take({ chatId: 'a', type: 'thinking' });
  take({ chatId: 'a', type: 'thinking' });
  take(text('An answer'));
  take(text(' at last'));
  expect(news()).toEqual(['a thinking', 'a thinking', 'a An answer']);
  vi.advanceTimersByTime(1000);
  news();

  take(text('Last'));
  flush();
  vi.advanceTimersByTime(1000);
  expect(news()).toEqual(['a Last']);
  expect(vi.getTimerCount()).toBe(0);
});
