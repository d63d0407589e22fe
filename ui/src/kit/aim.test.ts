// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isAiming } from './aim.js';
import { useSteady } from './use-steady.js';

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML =
    '<button>Refresh</button><ul><li>Row</li></ul><aside data-follows-tab><ul><li>Detail</li></ul></aside><input>';
});
afterEach(() => void vi.useRealTimers());

const at = (text: string) => [...document.querySelectorAll('button, li')].find(({ textContent }) => textContent === text)!;
const moveTo = (text: string) => at(text).dispatchEvent(new Event('pointermove', { bubbles: true }));
const click = (detail: number) =>
  document.querySelector('button')!.dispatchEvent(new UIEvent('click', { bubbles: true, detail }));

test('a pointer that rests on a row is about to click it, until the user does something else', () => {
  /** For how long, in seconds. */
  function aimsFor(): number {
    let seconds = 0;
    for (; isAiming(); seconds += 0.5) vi.advanceTimersByTime(500);
    return seconds;
  }
  const restOn = (text: string) => {
    moveTo(text);
    vi.advanceTimersByTime(500);
  };
  const seen = ['Row', 'Refresh', 'Detail'].map(text => moveTo(text) && aimsFor());
  expect(seen).toEqual([2.5, 1, 1]);
  restOn('Row');
  click(1); // a second click may follow
  expect(aimsFor()).toBe(1);
  restOn('Refresh');
  click(1);
  expect(aimsFor()).toBe(0);
  restOn('Row');
  click(0); // by a key
  expect(aimsFor()).toBe(0);
  restOn('Row');
  document.querySelector('input')!.dispatchEvent(new Event('input', { bubbles: true }));
  expect(aimsFor()).toBe(0);
});

test('a list changes neither while the pointer rests on a row of it nor on the way to a button, but after a click there', () => {
  const { result, rerender } = renderHook(({ rows }) => useSteady(rows), { initialProps: { rows: 'old' } });
  moveTo('Row');
  act(() => result.current.onPointerMove());
  rerender({ rows: 'new' });
  act(() => void vi.advanceTimersByTime(2000));
  expect(result.current.value).toBe('old');
  const leaveFor = (ms: number) => {
    moveTo('Refresh');
    act(() => void vi.advanceTimersByTime(ms));
    return result.current.value;
  };
  expect([leaveFor(900), leaveFor(200)]).toEqual(['old', 'new']);

  moveTo('Row');
  act(() => result.current.onPointerMove());
  rerender({ rows: 'newest' });
  expect(leaveFor(500)).toBe('new');
  click(1);
  expect(leaveFor(100), 'the pointer moves on at once').toBe('newest');
});
