// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { V4_NOT_CONNECTED, type ApiRequest, type ApiResult } from '#contract/data.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { notifyTaskUpdated } from '../../api/tasks.js';
import { useMyTasks } from './my-tasks.js';

const PROJECTS = ['A', 'B', 'C', 'D', 'E', 'F'];

interface Call {
  project: string;
  offset: unknown;
  /** With task ids, or with an error. */
  answer: (tasks: number[] | string, more?: boolean) => Promise<void>;
}
let listLoads: number;
let calls: Call[];
const takeCalls = () => calls.splice(0);

beforeEach(() => {
  [listLoads, calls] = [0, []];
  const api = async ({ path, query, source }: ApiRequest) => {
    const ok = (data: object) => ({ ok: true, status: 200, data: { success: true, data } });
    if (path === '/projects/api/projects/switcher') {
      if (source === 'v4') return { ok: false, status: 0, error: V4_NOT_CONNECTED };
      listLoads++;
      return ok({ all: PROJECTS.map(name => ({ uniqId: name, name, shortName: name })) });
    }
    if (path === '/scrum/api/projects/resolve') return ok({ id: PROJECTS.indexOf(String(query!['uniq_id'])) });
    return new Promise<ApiResult>(resolve => {
      const answer: Call['answer'] = (tasks, more = false) => {
        if (typeof tasks === 'string') return act(async () => resolve({ ok: false, status: 500, error: tasks }));
        const page = { tasksByGroup: { all: tasks.map(id => ({ id })) }, statuses: [], sprints: [], hasMore: { all: more } };
        return act(async () => resolve(ok(page)));
      };
      calls.push({ project: PROJECTS[Number(query!['project_id'])]!, offset: query!['offsets[all]'], answer });
    });
  };
  fakeQv({ 'api:request': api });
});
afterEach(cleanup);

const open = async () => {
  const hook = renderHook(() => useMyTasks());
  await act(async () => {});
  return hook;
};
const shown = ({ state }: ReturnType<typeof useMyTasks>) =>
  state.items.map(({ projectName, task }) => projectName + task.id).join(' ');
/** Each project's one task. */
async function answerAll() {
  while (calls.length > 0) {
    for (const call of takeCalls()) await call.answer([1]);
  }
}

test('a list that was left half loaded is loaded in full when it is opened again, and then not any more', async () => {
  const left = await open();
  const started = takeCalls();
  expect(started.map(call => call.project).join('')).toBe('ABCD');
  left.unmount();
  for (const call of started) await call.answer([1]);
  expect(calls).toHaveLength(0);

  const { result, unmount } = await open();
  expect([shown(result.current), calls.length]).toEqual(['A1 B1 C1 D1', 4]);
  await answerAll();
  expect([shown(result.current), result.current.state.loading]).toEqual(['A1 B1 C1 D1 E1 F1', false]);
  unmount();
  await open();
  expect(calls).toHaveLength(0);
});

test('a change of many tasks loads once; a project that fails keeps its tasks and is named', async () => {
  const { result } = await open();
  vi.useFakeTimers();
  await act(async () => {
    for (let taskId = 0; taskId < 200; taskId++) notifyTaskUpdated(taskId, 'qd');
  });
  await act(() => vi.advanceTimersByTimeAsync(1000));
  vi.useRealTimers();
  expect([listLoads, calls.length]).toEqual([1, 4]);
  const [a, b, ...others] = takeCalls();
  await a!.answer('Asleep.');
  await b!.answer([2, 3]);
  for (const call of others) await call.answer([1]);
  await answerAll();
  expect(shown(result.current)).toBe('A1 B2 B3 C1 D1 E1 F1');
  expect(result.current.state).toMatchObject({ failedProjects: [{ name: 'A' }], loadedProjects: 6, loading: false });
});

test('further tasks of a project come once each, as long as it has more', async () => {
  const { result } = await open();
  await act(async () => result.current.refresh());
  await calls.shift()!.answer([1, 2], true);
  const more = () => result.current.state.more;
  // The full load is still running, so no further page is asked for.
  await act(async () => result.current.loadMore(more()[0]!));
  expect(calls.filter(call => call.project === 'A')).toEqual([]);
  await answerAll();
  const loadMore = async () => {
    await act(async () => result.current.loadMore(more()[0]!));
    return takeCalls();
  };
  const [first] = await loadMore();
  expect([first!.offset, await loadMore()]).toEqual([2, []]);
  await first!.answer([2, 3], true);
  expect(more()).toMatchObject([{ project: { name: 'A' }, loaded: 4 }]);
  await (await loadMore())[0]!.answer('Asleep.');
  expect(result.current.state).toMatchObject({ error: 'Asleep.', loadingMore: [], more: [{ loaded: 4 }] });
  await (await loadMore())[0]!.answer([]);
  expect(more()).toEqual([]);
  expect(
    shown(result.current)
      .split(' ')
      .filter(key => key.startsWith('A')),
  ).toEqual(['A1', 'A2', 'A3']);
});
