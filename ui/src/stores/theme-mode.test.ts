// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { useThemeMode } from './theme-mode.js';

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
