// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { useSaving } from './use-saving.js';

test('of two changes before the next render only the first runs, and a later one runs again', async () => {
  const change = vi.fn(() => Promise.resolve());
  const [, save] = renderHook(useSaving).result.current;
  await act(() => Promise.all([save(change), save(change)]));
  expect(change).toHaveBeenCalledTimes(1);
  await act(() => save(change));
  expect(change).toHaveBeenCalledTimes(2);
});
