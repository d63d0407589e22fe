// @vitest-environment happy-dom
import { useState } from 'react';
import { act, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { KitProvider } from '../../kit/provider.js';
import { DEFAULT_FILTERS } from './backlog-query.js';
import { TaskToolbar } from './TaskToolbar.js';

afterEach(() => vi.useRealTimers());

test('a search begins when the typing pauses, and what is typed at that moment stays', async () => {
  vi.useFakeTimers();
  const searched: string[] = [];
  const Toolbar = () => {
    const [filters, setFilters] = useState(DEFAULT_FILTERS);
    if (searched.at(-1) !== filters.search) searched.push(filters.search);
    return (
      <TaskToolbar
        {...{ view: 'list', groupBy: 'none', hideClosed: false, filterOptions: undefined, taskCount: 0, loading: false }}
        {...{ onView() {}, onGroupBy() {}, onHideClosed() {}, onNewTask() {} }}
        filters={filters}
        onFilters={setFilters}
      />
    );
  };
  render(<Toolbar />, { wrapper: KitProvider });
  const box = screen.getByRole<HTMLInputElement>('textbox', { name: 'Search tasks' });
  const type = (value: string) => fireEvent.change(box, { target: { value } });
  type('lo');
  await act(() => vi.advanceTimersByTimeAsync(200));
  type('log');
  act(() => {
    vi.advanceTimersByTime(300);
    type('logi');
  });
  expect([box.value, searched]).toEqual(['logi', ['', 'log']]);
  await act(() => vi.advanceTimersByTimeAsync(300));
  expect(searched).toEqual(['', 'log', 'logi']);
});
