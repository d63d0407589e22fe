// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { useToday } from './use-today.js';

afterEach(() => vi.useRealTimers());

test('the day changes by itself, even if the computer slept over midnight', async () => {
  vi.useFakeTimers({ now: new Date(2026, 4, 6, 23, 58) });
  const { result, unmount } = renderHook(useToday);
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  await pass(60_000);
  expect(new Date(result.current)).toEqual(new Date(2026, 4, 6));
  await pass(60_000);
  expect(new Date(result.current)).toEqual(new Date(2026, 4, 7));

  vi.setSystemTime(new Date(2026, 4, 9, 8)); // its timers stood still meanwhile
  await pass(60_000);
  expect(new Date(result.current)).toEqual(new Date(2026, 4, 9));
  unmount();
  expect(vi.getTimerCount()).toBe(0);
});
