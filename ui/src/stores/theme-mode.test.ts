// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { fakeQv } from '../../../dev/fake-qv.js';
import { useThemeMode } from './theme-mode.js';

test('the page follows the computer only in system mode', async () => {
  const setTheme = vi.fn(async (mode: string) => ({ dark: mode === 'dark' }));
  const { push } = fakeQv({ 'wb:set-theme': setTheme });
  const isDark = () => document.documentElement.classList.contains('dark');
  localStorage.setItem('qv.theme', 'purple');
  const { result } = renderHook(() => useThemeMode());
  await act(async () => {});
  expect([result.current.theme, isDark()]).toEqual(['system', false]);
  push('wb:theme-changed', { dark: true });
  expect(isDark()).toBe(true);
  await act(async () => result.current.setTheme('light'));
  expect([localStorage.getItem('qv.theme'), isDark()]).toEqual(['light', false]);
  push('wb:theme-changed', { dark: true });
  expect(isDark()).toBe(false);
});
