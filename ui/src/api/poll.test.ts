/*
 * Runs three polls on fake timers with a mocked `Math.random`, and checks the seconds at which
 * their rounds begin.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { startPoll } from './poll.js';

test('when a server that has stood still answers all copies of the app at once, they do not ask at once again', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const chance = vi.spyOn(Math, 'random');
  onTestFinished(() => chance.mockRestore());
  for (const part of [0, 0.5, 0.9]) chance.mockReturnValueOnce(part);
  const start = Date.now();
  const askedAt: number[] = [];
  const standsStillUntil = (time: number) => new Promise(answer => setTimeout(answer, start + time - Date.now()));
  for (const first of [1000, 2000, 3000]) {
    // Until second 10 a round waits for that second; later it yields false and ends at once.
    const round = () => (askedAt.push((Date.now() - start) / 1000), Date.now() < start + 10_000 && standsStillUntil(10_000));
    onTestFinished(startPoll(round, { every: 60_000, first }));
  }
  await vi.advanceTimersByTimeAsync(200_000);
  // The slow rounds all end at 10, and the parts 0, 0.5 and 0.9 make their pauses 60, 90 and 114
  // seconds: 70, 100, 124. Quick rounds pause for just 60.
  expect(askedAt).toEqual([1, 2, 3, 70, 100, 124, 130, 160, 184, 190]);
});
