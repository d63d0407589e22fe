// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { useTaskUpdated } from './use-task-updated.js';
import { useThemeMode } from '../stores/theme-mode.js';
import { useAnswer, useNewest } from '../api/answer.js';
import { tellPage } from '../api/page-events.js';

interface Call {
  resolve: (value: string) => void;
  reject: (error: Error) => void;
}

test('only the answer about what is shown counts; a reload keeps the old one in sight', async () => {
  const calls: Call[] = [];
  const ask = () => new Promise<string>((resolve, reject) => calls.push({ resolve, reject }));
  const { result, rerender } = renderHook(({ id }) => useAnswer(ask, [id]), { initialProps: { id: 1 } });
  rerender({ id: 2 });
  await act(async () => calls[1]!.resolve('two'));
  await act(async () => calls[0]!.resolve('one'));
  expect(result.current).toMatchObject({ value: 'two', error: undefined, loading: false });
  act(() => result.current.reload());
  expect(result.current).toMatchObject({ value: 'two', loading: true });
  await act(async () => calls[2]!.reject(new Error("Error invoking remote method 'x': Error: Gone.")));
  expect(result.current).toMatchObject({ value: 'two', error: 'Gone.', loading: false });
  rerender({ id: 3 });
  expect(result.current).toMatchObject({ value: undefined, error: undefined, loading: true });
});

test('a request is overtaken by the next one and by the end of its component', () => {
  const { result, unmount } = renderHook(() => useNewest());
  const first = result.current.begin();
  const page = result.current.join();
  expect([first(), page()]).toEqual([true, true]);
  const second = result.current.begin();
  expect([first(), page(), second()]).toEqual([false, false, true]);
  unmount();
  expect(second()).toBe(false);
});

test('a screen hears of its own task, on its own server', () => {
  const [all, one] = [vi.fn(), vi.fn()];
  renderHook(() => useTaskUpdated(all));
  renderHook(() => useTaskUpdated(one, 12, 'v4'));
  tellPage('qv:task-updated', { taskId: 12, source: 'v4' });
  tellPage('qv:task-updated', { taskId: '12' as unknown as number });
  tellPage('qv:task-updated', { taskId: 12, source: 'qd' });
  tellPage('qv:task-updated', { taskId: 13, source: 'v4' });
  expect(all).toHaveBeenCalledTimes(4);
  expect(one.mock.calls).toEqual([
    [12, 'v4'],
    [12, undefined],
  ]);
});

test('the page follows the computer only in system mode', async () => {
  let computerTurns!: (theme: { dark: boolean }) => void;
  const setTheme = vi.fn(async (mode: string) => ({ dark: mode === 'dark' }));
  window.qv = {
    setTheme,
    onThemeChanged(f: typeof computerTurns) {
      computerTurns = f;
      return () => {};
    },
  } as unknown as typeof window.qv;
  const isDark = () => document.documentElement.classList.contains('dark');
  localStorage.setItem('qv.theme', 'purple');
  const { result } = renderHook(() => useThemeMode());
  await act(async () => {});
  expect([result.current.theme, isDark()]).toEqual(['system', false]);
  computerTurns({ dark: true });
  expect(isDark()).toBe(true);
  await act(async () => result.current.setTheme('light'));
  expect([localStorage.getItem('qv.theme'), isDark()]).toEqual(['light', false]);
  computerTurns({ dark: true });
  expect(isDark()).toBe(false);
});
