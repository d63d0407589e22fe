// @vitest-environment happy-dom
import { act, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { fakeQv } from '../../../../dev/fake-qv.js';
import type { BacklogTask } from '../../api/backlog.js';
import { isUserBusy, markUserBusy } from '../../api/user-busy.js';
import { KitProvider } from '../../kit/provider.js';
import { BulkActionBar, type BulkActionBarProps } from './BulkActionBar.js';
import { TaskToolbar } from './TaskToolbar.js';
import { useBacklogChoices } from './use-backlog-choices.js';

// Runs even after a failed test, so that the fake clock of the first test can't reach the later
// ones, where findByRole waits on real timers.
afterEach(() => vi.useRealTimers());

test('a search begins once the user stops typing, and keeps what is typed at that moment', async () => {
  vi.useFakeTimers();
  const searched: string[] = [];
  const Toolbar = () => {
    const [choices, choose] = useBacklogChoices();
    // Notes a search only when it differs from the last one noted, so renders for other reasons
    // add nothing. The first render notes the empty search.
    if (searched.at(-1) !== choices.filters.search) searched.push(choices.filters.search);
    return <TaskToolbar choices={choices} onChoose={choose} filterOptions={undefined} taskCount={0} onNewTask={undefined} />;
  };
  render(<Toolbar />, { wrapper: KitProvider });
  const box = screen.getByRole<HTMLInputElement>('textbox', { name: 'Search tasks' });
  const type = (value: string) => fireEvent.change(box, { target: { value } });
  type('lo');
  await act(() => vi.advanceTimersByTimeAsync(200));
  // At 200 ms the wait for 'lo' is not over. This keystroke starts it again, so 'lo' is never
  // searched for.
  type('log');
  // One act holds both steps, so the search for 'log' goes out and 'logi' is typed before React
  // renders again. The box then gets 'log' back as its search while it already holds newer text,
  // which must survive.
  act(() => {
    vi.advanceTimersByTime(300);
    type('logi');
  });
  expect([box.value, searched]).toEqual(['logi', ['', 'log']]);
  await act(() => vi.advanceTimersByTimeAsync(300));
  expect(searched).toEqual(['', 'log', 'logi']);
});

// The question is opened with one task and the bar is then given three. The title must still count
// the one that the user was asked about.
test('the question before tasks are deleted keeps its tasks, even when more are ticked as the list loads', () => {
  const bar = (...ids: number[]) => {
    const tasks = ids.map(id => ({ id }) as BacklogTask);
    const none = { statuses: [], members: [], sprints: [], list: { current: null } };
    return (
      <BulkActionBar {...none} source="qd" tasks={tasks} actions={{ onSelect() {}, onSelectOnly() {} }} onChanged={() => {}} />
    );
  };
  const { rerender } = render(bar(1), { wrapper: KitProvider });
  fireEvent.click(screen.getByRole('button', { name: 'Delete' }));
  rerender(bar(1, 2, 3));
  expect(screen.getByRole('alertdialog', { name: 'Delete 1 task?' })).toBeTruthy();
});

test('what is chosen for the ticked tasks is shown in the list at once, even while the user is busy', async () => {
  // The request never gets an answer, so whatever the test sees after the choice can't have waited
  // for the server.
  fakeQv({ 'api:request': () => new Promise<never>(() => {}) });
  const statuses = [{ id: 3, name: 'Done' }] as BulkActionBarProps['statuses'];
  const rest = {
    members: [],
    sprints: [],
    list: { current: null },
    onChanged() {},
    actions: { onSelect() {}, onSelectOnly() {} },
  };
  render(<BulkActionBar {...rest} source="qd" tasks={[{ id: 1 } as BacklogTask]} statuses={statuses} />, {
    wrapper: KitProvider,
  });
  act(markUserBusy); // a row was ticked
  fireEvent.click(screen.getByRole('combobox', { name: 'Set status for selected tasks' }));
  const done = await screen.findByRole('option', { name: 'Done' });
  act(() => done.focus());
  fireEvent.keyDown(done, { key: 'Enter' });
  // Making the choice has to end the busy state that markUserBusy began above, while the request
  // is still open.
  expect(isUserBusy()).toBe(false);
});
