// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { useAgentControl } from './agent-control.js';

// Runs after a failed test too, so fake timers cannot leak into the next one.
afterEach(() => vi.useRealTimers());

test('an agent that repeats an action can be stopped at any time', () => {
  vi.useFakeTimers();
  const { push } = fakeQv();
  const { result } = renderHook(() => useAgentControl('tab', undefined));
  // Each click pushes a new object with equal contents, and the hook's timer starts over because
  // its effect depends on the object, not on the text.
  const click = () => act(() => push('browser:activity', { tabId: 'tab', summary: 'Clicks "Next"', at: 0, stopped: false }));
  const shownAfter = (ms: number) => {
    act(() => void vi.advanceTimersByTime(ms));
    return result.current.summary !== undefined;
  };

  // The banner lasts 8000 ms. The second click comes at 6000, so it still shows at 12000 and is
  // gone at 18000.
  click();
  expect(shownAfter(6000)).toBe(true);
  click();
  expect(shownAfter(6000)).toBe(true);
  expect(shownAfter(6000)).toBe(false);
});
