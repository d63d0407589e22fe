// @vitest-environment happy-dom
import { renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { tellPage } from '../../api/page-events.js';
import { useTaskUpdated } from './use-task-updated.js';

test('a screen hears of its own task, on its own server', () => {
  const [all, one] = [vi.fn(), vi.fn()];
  renderHook(() => useTaskUpdated(all));
  renderHook(() => useTaskUpdated(one, { id: 12, source: 'v4' }));
  tellPage('qv:task-updated', { taskId: 12, source: 'v4' });
  tellPage('qv:task-updated', { taskId: '12' as unknown as number });
  tellPage('qv:task-updated', { taskId: 12, source: 'qd' });
  tellPage('qv:task-updated', { taskId: 13, source: 'v4' });
  tellPage('qv:task-updated', { source: 'v4' });
  tellPage('qv:task-updated', { source: 'qd' });
  expect(all).toHaveBeenCalledTimes(6);
  expect(one.mock.calls).toEqual([
    [12, 'v4'],
    [12, undefined],
    [undefined, 'v4'],
  ]);
});
