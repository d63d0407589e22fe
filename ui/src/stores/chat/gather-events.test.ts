/*
 * Records what gatherEvents passes on as short strings, and checks their order, merging and delay.
 * The timers are fake, so 60 ms pass when the test says so and not before. Reading the news also
 * empties the record, so an expectation covers just what came since the last look.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChatEvent } from '#contract/chat.js';
import { gatherEvents } from './gather-events.js';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('the first event is passed on at once, fast ones after it together, and all in order', () => {
  const heard: string[] = [];
  const { gatherEvent, flush } = gatherEvents(event =>
    heard.push(`${event.chatId} ${event.type === 'text' ? event.delta : event.type}`),
  );
  const text = (delta: string, chatId = 'a'): ChatEvent => ({ chatId, type: 'text', delta });
  const news = () => heard.splice(0);

  ['One', ' two', ' three'].forEach(delta => gatherEvent(text(delta)));
  gatherEvent(text('Other', 'b'));
  expect(news()).toEqual(['a One', 'b Other']);
  // Chat a had pieces waiting, so its wait begins again afterwards. That is why " four" is held
  // back below.
  vi.advanceTimersByTime(60);
  expect(news()).toEqual(['a  two three']);

  gatherEvent(text(' four'));
  gatherEvent({ chatId: 'a', type: 'thinking' });
  gatherEvent({ chatId: 'a', type: 'text', delta: 'Whole', whole: true });
  gatherEvent(text(' five'));
  expect(news()).toEqual([]);
  gatherEvent({ chatId: 'a', type: 'done', ok: true, error: null });
  expect(news()).toEqual(['a  four', 'a thinking', 'a Whole five', 'a done']);

  gatherEvent({ chatId: 'a', type: 'thinking' });
  gatherEvent({ chatId: 'a', type: 'thinking' });
  // The first text ends the wait that "thinking" began, and the held event goes out just before
  // it.
  gatherEvent(text('An answer'));
  gatherEvent(text(' at last'));
  expect(news()).toEqual(['a thinking', 'a thinking', 'a An answer']);
  vi.advanceTimersByTime(1000);
  news();

  gatherEvent(text('Last'));
  flush();
  vi.advanceTimersByTime(1000);
  expect(news()).toEqual(['a Last']);
  expect(vi.getTimerCount()).toBe(0);
});
