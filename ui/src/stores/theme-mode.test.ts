// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { fakeQv } from '../../../dev/fake-qv.js';
import { readStored } from './stored-values.js';

test('the page follows the computer only in system mode, and every control shows the mode that was set in any of them', async () => {
  const setTheme = vi.fn(async (mode: string) => ({ dark: mode === 'dark' }));
  const { push } = fakeQv({ 'wb:set-theme': setTheme });
  const isDark = () => document.documentElement.classList.contains('dark');
  // Has to be set before the import, because the store reads the mode while its module loads. An
  // unknown mode counts as "system".
  qvStored['qv.theme'] = 'purple';
  const { useThemeMode } = await import('./theme-mode.js');
  const { result } = renderHook(() => useThemeMode());
  const other = renderHook(() => useThemeMode()).result;
  // Lets the answer to the first `setTheme` arrive, which sets the class on the page.
  await act(async () => {});
  expect([result.current.theme, isDark()]).toEqual(['system', false]);
  push('wb:theme-changed', { dark: true });
  expect(isDark()).toBe(true);
  await act(async () => other.current.setTheme('light'));
  expect([readStored('qv.theme'), result.current.theme, isDark()]).toEqual(['light', 'light', false]);
  // The same message as before, but the mode is "light" now, so the page has to ignore it.
  push('wb:theme-changed', { dark: true });
  expect(isDark()).toBe(false);
});
