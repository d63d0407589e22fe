// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { createElement, useLayoutEffect, useMemo, type ReactNode } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ApiRequest, ApiResult } from '#contract/data.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { FEATURE } from '../../../../dev/server/data/projects.js';
import type { Task } from '../../../../dev/server/data/tasks.js';
import { openTab } from '../../../../dev/stories/open-tab.js';
import type { Choose } from '../../../../dev/stories/random.js';
import { tellStories, type Always } from '../../../../dev/stories/tell-stories.js';
import { useAnswerInSight } from '../../api/answer.js';
import { anyOf } from '../../api/known-changes.js';
import { InSight } from '../../api/poll.js';
import type { ProjectDetail } from '../../api/projects.js';
import { forgetReads } from '../../api/request.js';
import { taskEdits, type TaskChange } from '../../api/task-edits.js';
import { notifyTaskUpdated } from '../../api/tasks.js';
import { isTableBusy, markOpenEditor, markUserBusy, markUserDone, saveKeepingRows } from '../../api/user-busy.js';
import { saveTaskEdit } from '../../shared/tasks/save-task-edit.js';
import { DEFAULT_FILTERS } from './backlog-query.js';
import { taskGroups } from './task-groups.js';
import { useBacklog, type BacklogChoice } from './use-backlog.js';
import { useTaskSelection } from './use-task-selection.js';

const alpha: ProjectDetail = { uniqId: 'p-alpha', source: 'qd', id: 11, short_name: 'ALP', task_type: 2 };

interface Call {
  path: string;
  query: Record<string, unknown>;
  answer: (groups: Record<string, number[]>, more?: Record<string, number>) => Promise<void>;
  /** For another request than that of the list. */
  give: (data: object) => Promise<void>;
  fail: (error: string) => Promise<void>;
}
let calls: Call[];
const takeCalls = () => calls.splice(0);

beforeEach(() => {
  calls = [];
  forgetReads();
  const api = ({ path, query }: ApiRequest) =>
    new Promise<ApiResult>(resolve => {
      const settle = (status: number, body: object) => act(async () => resolve({ ok: status === 200, status, data: body }));
      calls.push({
        path,
        query: query!,
        give: data => settle(200, data),
        answer(groups, offsets = {}) {
          const tasksByGroup = Object.fromEntries(Object.entries(groups).map(([key, ids]) => [key, ids.map(id => ({ id }))]));
          const hasMore = Object.fromEntries(Object.keys(offsets).map(key => [key, true]));
          return settle(200, { success: true, data: { tasksByGroup, offsets, hasMore } });
        },
        fail: error => settle(500, { error }),
      });
    });
  fakeQv({ 'api:request': api });
});
afterEach(() => {
  cleanup();
  document.body.innerHTML = '';
  markUserDone();
  vi.useRealTimers();
});

const choice: BacklogChoice = {
  projectId: 11,
  source: 'qd',
  groupBy: 'sprint',
  hideClosed: false,
  filters: DEFAULT_FILTERS,
  pageSize: 20,
};
const start = () => renderHook((changed: Partial<BacklogChoice>) => useBacklog({ ...choice, ...changed }), { initialProps: {} });
type Hook = ReturnType<typeof start>['result'];
const shown = ({ current }: Hook) =>
  current.data &&
  Object.fromEntries(Object.entries(current.data.tasksByGroup).map(([key, tasks]) => [key, tasks.map(task => task.id)]));

test('the request has exactly what the user chose', () => {
  const filters = { ...DEFAULT_FILTERS, status: [4, 7], search: 'map ', quick: 'Starred' as const };
  const { rerender } = start();
  rerender({ hideClosed: true, filters, pageSize: 100 });
  rerender({ hideClosed: true, filters: { ...filters }, pageSize: 100 });
  expect(takeCalls().map(call => call.query)).toEqual([
    { project_id: 11, group_by: 'sprint', page_size: 20 },
    {
      project_id: 11,
      group_by: 'sprint',
      page_size: 100,
      hide_closed: 1,
      quick_filter: 'Starred',
      status: [4, 7],
      search: 'map ',
    },
  ]);
});

test('each group loads more by itself, without repeating a row', async () => {
  const { result } = start();
  await takeCalls()[0]!.answer({ a: [1, 2], b: [5] }, { a: 2, b: 1 });
  act(() => void result.current.loadMore('a'));
  act(() => void result.current.loadMore('b'));
  expect(result.current.loadingMore).toEqual({ a: true, b: true });
  const [a, b] = takeCalls();
  expect([a!.query, b!.query]).toMatchObject([{ 'offsets[a]': 2 }, { 'offsets[a]': 2, 'offsets[b]': 1 }]);
  await b!.answer({ a: [], b: [5, 6] }, { b: 2 });
  await a!.answer({ a: [2, 3], b: [9] }, { a: 4 });
  expect(shown(result)).toEqual({ a: [1, 2, 3], b: [5, 6] });
  act(() => void result.current.loadMore('a'));
  expect(calls[0]!.query).toMatchObject({ 'offsets[a]': 4, 'offsets[b]': 1 });
  await takeCalls()[0]!.fail('Asleep.');
  expect(result.current).toMatchObject({ error: 'Asleep.', loadingMore: { a: false } });
  act(() => result.current.reload());
  expect([result.current.error, shown(result)]).toEqual([null, { a: [1, 2, 3], b: [5, 6] }]);
});

test('answers to an earlier choice are dropped; the rows of the same project stay meanwhile', async () => {
  const { result, rerender } = start();
  await takeCalls()[0]!.answer({ a: [1] }, { a: 1 });
  act(() => void result.current.loadMore('a'));
  rerender({ hideClosed: true });
  rerender({ groupBy: 'none' });
  const [more, closed, all] = takeCalls();
  await more!.answer({ a: [2] });
  await closed!.fail('Too late.');
  expect(shown(result)).toEqual({ a: [1] });
  expect(result.current).toMatchObject({ loading: true, error: null, groupedBy: 'sprint' });
  await all!.answer({ all: [1, 2] });
  expect(shown(result)).toEqual({ all: [1, 2] });
  rerender({ projectId: null });
  rerender({ projectId: 12 });
  expect(result.current).toMatchObject({ data: null, loading: true });
});

async function notifyUpdated(...ids: number[]): Promise<void> {
  act(() => {
    for (const taskId of ids) notifyTaskUpdated(taskId, 'qd');
  });
  await act(() => vi.advanceTimersByTimeAsync(1000));
}

test('many writes at once reload the list once, and remove no row that was loaded', async () => {
  vi.useFakeTimers();
  const { result } = start();
  await takeCalls()[0]!.answer({ a: [1, 2], b: [5] }, { a: 2 });
  act(() => void result.current.loadMore('a'));
  await takeCalls()[0]!.answer({ a: [3, 4] }, { a: 4 });
  await notifyUpdated(1, 2, 5, 99);
  const [first, ...others] = takeCalls();
  expect(others).toEqual([]);
  await first!.answer({ a: [9, 1], b: [5] }, { a: 2 });
  expect(shown(result)).toEqual({ a: [1, 2, 3, 4], b: [5] });
  const [second] = takeCalls();
  expect(second!.query).toMatchObject({ 'offsets[a]': 2 });
  await second!.answer({ a: [2, 3], b: [5] }, { a: 4 });
  expect([shown(result), calls]).toEqual([{ a: [9, 1, 2, 3], b: [5] }, []]);
});

test('a slow list is shown even if agents write all the time, but never in its state before an edit made here', async () => {
  vi.useFakeTimers();
  const { result } = start();
  await takeCalls()[0]!.answer({ a: [1] });
  await notifyUpdated(1, 2, 3, 4);
  await notifyUpdated(1, 2, 3, 4);
  const [slow, ...others] = takeCalls();
  expect(others).toEqual([]);
  await slow!.answer({ a: [1, 2] });
  expect(shown(result)).toEqual({ a: [1, 2] });

  await act(() => vi.advanceTimersByTimeAsync(500));
  const [stale] = takeCalls();
  forgetReads(); // as the write does
  act(() => result.current.editTask(2, { title: 'New' }));
  await stale!.answer({ a: [2, 1] });
  expect(result.current.data!.tasksByGroup['a']).toMatchObject([{ id: 1 }, { title: 'New' }]);
  await act(() => vi.advanceTimersByTimeAsync(2500));
  expect(takeCalls()).toHaveLength(1);
});

test('a slow list is requested only once, however often the window comes back', async () => {
  vi.useFakeTimers();
  const { result } = start();
  const [slow] = takeCalls();
  for (let i = 0; i < 3; i++) {
    await act(() => vi.advanceTimersByTimeAsync(15_000));
    act(() => void window.dispatchEvent(new Event('focus')));
  }
  await slow!.answer({ a: [1] });
  expect([shown(result), calls]).toEqual([{ a: [1] }, []]);
});

test('a slow list that arrives while another tab is in front is there when the user comes back', async () => {
  let inSight = true;
  const wrapper = ({ children }: { children: ReactNode }) => createElement(InSight, { value: inSight }, children);
  const { result, rerender } = renderHook(() => useBacklog(choice), { wrapper });
  const [slow] = takeCalls();
  inSight = false;
  rerender();
  await slow!.answer({ a: [1] });
  inSight = true;
  rerender();
  expect([shown(result), calls]).toEqual([{ a: [1] }, []]);
});

test('what was saved here is shown at once, and moves to its new place once the user has paused', async () => {
  vi.useFakeTimers();
  const { result } = start();
  await takeCalls()[0]!.answer({ a: [1, 2] });
  act(() => result.current.editTask(2, { title: 'New' }));
  expect(result.current.data!.tasksByGroup['a']).toMatchObject([{ id: 1 }, { id: 2, title: 'New' }]);
  await notifyUpdated(2);
  const closeEditor = markOpenEditor();
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  act(closeEditor);
  await act(() => vi.advanceTimersByTimeAsync(2400));
  expect(calls).toEqual([]); // the rows lie still under the next click
  await act(() => vi.advanceTimersByTimeAsync(600));
  const [load, ...others] = takeCalls();
  expect([load!.path, others]).toEqual(['/scrum/api/backlog', []]);

  // After creating a task or changing many, the user waits for the list.
  await load!.answer({ a: [1, 2] });
  act(() => {
    result.current.editTask(2, { title: 'Newer' });
    markUserDone();
    result.current.reload();
  });
  await takeCalls()[0]!.answer({ a: [1, 2, 3] });
  expect(shown(result)).toEqual({ a: [1, 2, 3] });
});

test('a cell that is left open holds back only the list that has it', async () => {
  vi.useFakeTimers();
  start();
  await takeCalls()[0]!.answer({ a: [1, 2] });
  let asked = 0;
  renderHook(() => useAnswerInSight(async () => ++asked, [], { isAbout: () => true }));
  document.body.innerHTML = '<table><tr><td><input></td></tr></table><p role="option" tabindex="0"></p>';
  for (const editor of document.querySelectorAll<HTMLElement>('input, p')) {
    asked = 0;
    act(markUserBusy); // the cell above was changed, and Enter has led to this one
    editor.focus();
    const closeEditor = markOpenEditor();
    await notifyUpdated(1);
    await act(() => vi.advanceTimersByTimeAsync(10_000));
    expect([calls, asked]).toEqual([[], 1]);
    act(closeEditor);
  }
});

test('while rows wait for the user, more can be loaded; none is older than the list or in two groups', async () => {
  vi.useFakeTimers();
  const { result } = start();
  await takeCalls()[0]!.answer({ a: [1, 2], b: [5] }, { a: 2 });
  const closeEditor = markOpenEditor();
  await act(() => vi.advanceTimersByTimeAsync(15_000));
  act(() => void window.dispatchEvent(new Event('focus'))); // the user has copied something from another window
  await takeCalls()[0]!.answer({ a: [1, 9], b: [2, 5] });
  expect([shown(result), result.current.loading]).toEqual([{ a: [1, 2], b: [5] }, false]);
  act(() => void result.current.loadMore('a'));
  await takeCalls()[0]!.answer({ a: [5, 3] }, { a: 4 });
  expect(shown(result)).toEqual({ a: [1, 2, 3], b: [5] });

  act(() => void result.current.loadMore('a'));
  const [late] = takeCalls();
  act(closeEditor);
  await act(() => vi.advanceTimersByTimeAsync(2500));
  expect(result.current.loading).toBe(true); // what is chosen from now on has to wait for the list
  await takeCalls()[0]!.answer({ a: [1, 9], b: [2, 5] }, { a: 2 });
  await takeCalls()[0]!.answer({ a: [3, 4] });
  const newest = { a: [1, 9, 3, 4], b: [2, 5] };
  expect([shown(result), result.current.loading]).toEqual([newest, false]);
  await late!.answer({ a: [2, 6] });
  expect([shown(result), result.current.loadingMore]).toEqual([newest, {}]);
});

test('"Load more" does not stay busy if it is clicked just as a newer list arrives', async () => {
  for (const isDrawn of [false, true]) {
    forgetReads();
    const clicks: (() => void)[] = [];
    const { result, unmount } = renderHook(() => {
      const list = useBacklog(choice);
      useLayoutEffect(() => clicks.pop()?.(), [list.data]);
      return list;
    });
    await takeCalls()[0]!.answer({ a: [1, 2] }, { a: 2 });
    const click = () => void result.current.loadMore('a');
    act(() => result.current.reload());
    const [newer] = takeCalls();
    if (isDrawn) clicks.push(click);
    await act(async () => {
      await newer!.answer({ a: [2, 3] }, { a: 2 });
      await new Promise(setImmediate);
      if (!isDrawn) click();
    });
    await takeCalls()[0]!.answer({ a: [4] });
    const rows = isDrawn ? [2, 3, 4] : [2, 3];
    expect([shown(result), result.current.loadingMore['a'] ?? false]).toEqual([{ a: rows }, false]);
    unmount();
  }
});

test('further rows come while a renewal is under way, also when it fails', async () => {
  vi.useFakeTimers();
  const { result } = start();
  await takeCalls()[0]!.answer({ a: [1] }, { a: 1 });
  await notifyUpdated(1);
  const [renewal] = takeCalls();
  act(() => void result.current.loadMore('a'));
  const [more] = takeCalls();
  await renewal!.fail('Asleep.');
  await takeCalls()[0]!.fail('Asleep.');
  await more!.answer({ a: [2] });
  expect([shown(result), result.current.loadingMore]).toEqual([{ a: [1, 2] }, { a: false }]);
});

test('what is chosen from a list that is being renewed waits for the new one, also when the user ticks on', async () => {
  vi.useFakeTimers();
  const { result } = start();
  await takeCalls()[0]!.answer({ a: [1, 2] });
  act(() => result.current.awaitNewest());
  expect([result.current.loading, calls]).toEqual([false, []]);
  await notifyUpdated(1);
  expect(result.current.loading).toBe(false);
  act(() => result.current.awaitNewest());
  act(() => result.current.awaitNewest());
  act(markUserBusy);
  const [slow, ...others] = takeCalls();
  expect(others).toEqual([]);
  await slow!.answer({ a: [2] });
  expect([result.current.loading, shown(result)]).toEqual([true, { a: [1, 2] }]);
  await act(() => vi.advanceTimersByTimeAsync(2500));
  expect([result.current.loading, shown(result)]).toEqual([false, { a: [2] }]);
});

test('earlier answers are freed from memory', async () => {
  setFlagsFromString('--expose-gc');
  const collectGarbage = runInNewContext('gc') as () => void;
  const { result } = start();
  await takeCalls()[0]!.answer({ a: [1] });
  const first = new WeakRef(result.current.data!);
  for (let id = 2; id < 6; id++) {
    act(() => result.current.reload());
    await takeCalls()[0]!.answer({ a: [id] });
  }
  await new Promise(setImmediate); // what was used in this turn of the event loop is not collected
  collectGarbage();
  expect(first.deref()).toBeUndefined();
});

test('stories of a task list in which several people and agents change tasks', async () => {
  await tellStories(servers => {
    const { world, grow } = servers.qd;
    grow('tasks', 100);
    const request = vi.spyOn(window.qv, 'api');
    /** Whether each request for the list has been answered. Those for further rows are left out. */
    const listRequests = () =>
      request.mock.calls.flatMap(([{ query }], at) =>
        query && !JSON.stringify(query).includes('offsets') ? [request.mock.settledResults[at]!.type !== 'incomplete'] : [],
      );
    /** The titles that the user has entered, until somebody else changes them. */
    const entered = new Map<number, string>();
    /** The groups that the user has ticked while the list was being loaded. */
    const awaited = new Set<string>();
    let clicks = 0;
    /** How many changes the app knows of. */
    let known = 0;
    /** When the app last heard of a change, or the user was last busy or away. */
    let eventAt = Date.now();

    const tab = openTab(() => {
      const backlog = useBacklog({ ...choice, groupBy: 'status' });
      const { data, loading, awaitNewest } = backlog;
      const groups = useMemo(() => (data ? taskGroups('status', data) : []), [data]);
      const selection = useTaskSelection(alpha, loading ? null : groups, awaitNewest);
      const beside = useAnswerInSight(async () => known, [], { isAbout: anyOf('task', 'qd') });
      return { ...backlog, ...selection, groups, beside };
    });

    function tickGroup(choose: Choose): string | undefined {
      const { groups, actions } = tab.list();
      const group = choose(groups);
      if (!group) return;
      clicks++;
      awaited.add(group.key);
      actions.onSelectGroup(group, true);
      return `The user ticks the group "${group.label}".`;
    }
    function loadMore(choose: Choose): string | undefined {
      const { groups, loadingMore, loadMore } = tab.list();
      const group = choose(groups.filter(({ key, hasMore }) => hasMore && !loadingMore[key]));
      if (!group) return;
      void loadMore(group.key);
      return `The user loads more of "${group.label}".`;
    }
    function correct(choose: Choose): string | undefined {
      const { groups, editTask } = tab.list();
      const [task, seconds] = [choose(groups.flatMap(({ tasks }) => tasks)), choose([0.5, 25])!];
      if (!task) return;
      const { id } = task;
      const title = `${task.title}, corrected`;
      entered.delete(id);
      const closeCell = markOpenEditor();
      const showSaved = (change: TaskChange) => {
        editTask(id, change);
        if (world.tasks.get(id)!.title === title) entered.set(id, title);
      };
      const save = () => saveTaskEdit(id, 'qd', taskEdits.title(title), showSaved);
      async function enter(): Promise<void> {
        await saveKeepingRows(save).catch(() => {});
        closeCell();
        eventAt = Date.now();
      }
      setTimeout(enter, seconds * 1000);
      return `The user opens the title of task ${id} and enters another one after ${seconds} s.`;
    }
    function changeElsewhere(choose: Choose): string {
      const [task, status, who] = [choose([...world.tasks])!, choose([...world.statuses])!, choose(['An agent', 'A colleague'])];
      entered.delete(task.id);
      Object.assign(task, { title: `${task.title}, changed`, custom_status_id: status.id });
      if (who === 'An agent') {
        known++;
        eventAt = Date.now();
        notifyTaskUpdated(task.id, 'qd');
      }
      return `${who} changes task ${task.id} and moves it to "${status.name}".`;
    }

    function look() {
      const { groups, selected, loading, beside } = tab.list();
      if (!tab.isShown()) eventAt = Date.now();
      const isTicked =
        loading || groups.every(({ key, tasks }) => !awaited.has(key) || tasks.every(({ id }) => selected.has(id)));
      if (!loading) awaited.clear();
      return { groups, clicks, isTicked, listRequests: listRequests(), beside: beside.value, isBusy: isTableBusy() };
    }
    const always: Always<ReturnType<typeof look>> = {
      'ticking a group does not ask again for a list that is under way': (now, before) =>
        now.clicks === before.clicks ||
        before.listRequests.at(-1) !== false ||
        now.listRequests.length === before.listRequests.length,
      'a ticked group has its ticks once the list is there': ({ isTicked }) => isTicked,
      'an open cell holds back no other list': ({ beside }) => beside === known || Date.now() - eventAt < 10_000,
      'rows that "Load more" has brought do not vanish': (now, before) =>
        before.groups.every(({ tasks }, at) => tasks.length - now.groups[at]!.tasks.length < choice.pageSize),
      'a corrected title stays': ({ groups }) =>
        groups.every(({ tasks }) => tasks.every(({ id, title }) => [undefined, title].includes(entered.get(id)))),
      'no row moves under the hand': (now, before) =>
        !now.isBusy ||
        !before.isBusy ||
        before.groups.every(({ tasks }, at) => tasks.every(({ id }, place) => now.groups[at]!.tasks[place]!.id === id)),
    };
    const textOf = ({ id, title }: { id: number; title: string }) => `${id} ${title}`;
    return {
      tab,
      byUser: [tickGroup, tickGroup, loadMore, correct],
      byOthers: [changeElsewhere],
      look,
      always,
      atTheEnd: {
        'each group is as on the server': () =>
          [...world.statuses].every(({ id }, at) => {
            const { tasks } = tab.list().groups[at]!;
            const isInGroup = (task: Task) => task.custom_status_id === id && task.type_id !== FEATURE;
            const first = world.tasks.where(isInGroup).slice(0, Math.max(tasks.length, choice.pageSize));
            return tasks.map(textOf).join() === first.map(textOf).join();
          }),
      },
    };
  });
});
