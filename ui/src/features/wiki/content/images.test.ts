// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { loadWikiImages } from './images.js';

// Fake timers would otherwise stay on for whatever test runs next.
afterEach(() => vi.useRealTimers());

test('only a few pictures load at once, a server that does not answer does not stop the rest, and a closed page loads no more', async () => {
  vi.useFakeTimers();
  const asked: string[] = [];
  // Notes the address and never settles, like a server that does not answer.
  const silent = (address: string) => new Promise<never>(() => void asked.push(address));
  Object.assign(window, { qv: { loadOutsidePicture: silent } });
  const page = document.createElement('div');
  page.innerHTML = [1, 2, 3, 4, 5, 6].map(n => `<img src="https://a.example/${n}">`).join('');
  let left = false;
  loadWikiImages(page, { source: 'qd', vars: new Map(), objectUrls: [], cancelled: () => left });
  // Moves no time, but lets promise callbacks that are already waiting run.
  await vi.advanceTimersByTimeAsync(0);
  expect(asked).toEqual(['https://a.example/1', 'https://a.example/2']);
  // The first two are still unanswered, yet two more have been asked for: 2 + 2 = 4 of the six.
  await vi.advanceTimersByTimeAsync(3000);
  expect(asked).toHaveLength(4);
  // `cancelled` reads this variable at each call, so the loader sees the change. Pictures 5 and 6
  // are then not asked for, however much time passes.
  left = true;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(asked).toHaveLength(4);
});
