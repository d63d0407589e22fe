// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ApiRequest, ApiResult, Source } from '#contract/data.js';
import { fakeQv } from '../../../../dev/fake-qv.js';

/**
 * The numeric id of a project is its position in ALL, which makes ids unique across both servers:
 * A is 0 and V is 6.
 */
const PROJECTS = { qd: ['A', 'B', 'C', 'D', 'E', 'F'], v4: ['V'] };
const ALL = [...PROJECTS.qd, ...PROJECTS.v4];

/**
 * A request for tasks that waits until the test answers it. This lets a test decide which project
 * answers first, and check what is shown in between.
 */
interface Call {
  project: string;
  offset: unknown;
  /** Answers with task ids, or with an error. */
  answer: (tasks: number[] | string, more?: boolean) => Promise<void>;
}
/**
 * Written by the fake API and read by the tests: the waiting task requests, and the ids of tasks
 * whose details were asked for.
 */
let calls: Call[];
let details: number[];
/** Servers that do not answer with their projects. */
let silent: Source[];
/**
 * Empties the list as it returns it, so that a later look at the calls shows just the newer
 * requests.
 */
const takeCalls = () => calls.splice(0);

// The store keeps its state in a module. Resetting the modules, together with the imports in
// start(), gives each test an empty store; without it, tasks from one test would count as loaded
// in the next.
beforeEach(() => {
  vi.useFakeTimers();
  vi.resetModules();
  [calls, details, silent] = [[], [], []];
  const api = async ({ path, query, source }: ApiRequest) => {
    const ok = (data: object) => ({ ok: true, status: 200, data: { success: true, data } });
    const own = PROJECTS[source];
    if (path === '/projects/api/projects') return ok({ projects: own.map(uniqId => ({ uniqId, id: ALL.indexOf(uniqId) })) });
    if (path === '/projects/api/projects/switcher') {
      // A promise that never settles stands for a server that hangs, which is different from one
      // that fails.
      if (silent.includes(source)) return new Promise<ApiResult>(() => {});
      return ok({ all: own.map(name => ({ uniqId: name, name, shortName: name })) });
    }
    // Any task asked for by id belongs to project C. This is how a change to the unknown task 99
    // leads to a reload of C.
    const [, taskId] = /tasks\/(\d+)\/detail/.exec(path) ?? [];
    if (taskId) {
      details.push(Number(taskId));
      return ok({ id: Number(taskId), project: { uniq_id: 'C' } });
    }
    // Whatever is left is a request for a page of tasks. It is recorded and stays open; act() lets
    // React finish its updates before the test goes on.
    return new Promise<ApiResult>(resolve => {
      const answer: Call['answer'] = (tasks, more = false) => {
        // A string is the error text of a failed request; an array holds the ids of a page.
        if (typeof tasks === 'string') return act(async () => resolve({ ok: false, status: 500, error: tasks }));
        const page = { tasksByGroup: { all: tasks.map(id => ({ id })) }, statuses: [], sprints: [], hasMore: { all: more } };
        return act(async () => resolve(ok(page)));
      };
      calls.push({ project: ALL[Number(query!['project_id'])]!, offset: query!['offsets[all]'], answer });
    });
  };
  fakeQv({ 'api:request': api });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/** Starts like a new page, without earlier answers. */
async function start() {
  // The imports come after the reset and before the next one, so hook, store and notifier share
  // the same fresh modules.
  const { useMyTasks } = await import('./my-tasks.js');
  const store = await import('../../stores/my-tasks.js');
  const { notifyTaskUpdated } = await import('../../api/tasks.js');
  // Advancing by 0 ms runs the timers that are due and lets the promises behind them settle, so
  // the first task requests have been recorded when this returns.
  async function open() {
    const hook = renderHook(() => useMyTasks());
    await act(() => vi.advanceTimersByTimeAsync(0));
    return hook;
  }
  // The second of fake time leaves room for delayed reactions to the changes, so a test can tell
  // that nothing was asked, and not merely not yet.
  async function notifyUpdated(...ids: number[]) {
    for (const id of ids) notifyTaskUpdated(id, 'qd');
    await act(() => vi.advanceTimersByTimeAsync(1000));
  }
  return { ...store, open, notifyUpdated };
}
type Shown = Awaited<ReturnType<Awaited<ReturnType<typeof start>>['open']>>['result'];
const shown = ({ current }: Shown) => current.items.map(({ projectName, task }) => projectName + task.id).join(' ');
const asked = () => calls.map(({ project }) => project).join('');

/** Each project has one task, whose id is the project's position. */
async function answerAll() {
  // Answers lead to further requests: of the six projects on one server four are asked first, and
  // the others follow when there is room. So this repeats until no request is waiting.
  while (calls.length > 0) {
    for (const call of takeCalls()) await call.answer([ALL.indexOf(call.project) + 1]);
  }
}

test('the tasks of one server are shown while the other does not answer', async () => {
  silent = ['v4'];
  const { open, readMyTasks } = await start();
  const { result } = await open();
  // Joins the read that the hook has started. A second read would show up as repeated letters in
  // the next check.
  const forInbox = readMyTasks('qd');
  expect(asked()).toBe('ABCD');
  await answerAll();
  expect(shown(result)).toBe('A1 B2 C3 D4 E5 F6');
  expect(result.current).toMatchObject({ isRead: false, loading: true });
  expect((await forInbox).projects).toHaveLength(6);
});

test('only projects with a known change are loaded again, once for all changes while the list was out of sight', async () => {
  const { open, notifyUpdated, refreshMyTasks } = await start();
  const { result, unmount } = await open();
  await answerAll();
  expect([shown(result), result.current.isRead]).toEqual(['A1 B2 C3 D4 E5 F6 V7', true]);
  unmount();
  // Ids are positions counted from one, so 2 is in B and 5 in E, while 99 is in no loaded list.
  // While the hook is unmounted, nothing may be asked.
  await notifyUpdated(2, 2, 2, 5, 99);
  expect([asked(), details]).toEqual(['', []]);

  const again = (await open()).result;
  // Three changes to task 2 cause one request for B. C comes last because its task had to be
  // looked up first.
  expect([asked(), details]).toEqual(['BEC', [99]]);
  const [b, e, c] = takeCalls();
  await b!.answer([2, 8]);
  // The tasks of a project that fails to reload stay visible: E5 is still in the list below, and E
  // is reported as failed.
  await e!.answer('Asleep.');
  await c!.answer([3, 99]);
  expect(shown(again)).toBe('A1 B2 B8 C3 C99 D4 E5 F6 V7');
  expect(again.current.failed).toMatchObject([{ project: { name: 'E' } }]);

  await act(() => vi.advanceTimersByTimeAsync(10_000));
  window.dispatchEvent(new Event('focus'));
  await act(() => vi.advanceTimersByTimeAsync(0));
  // Ten seconds later the other projects are still fresh, so the focus asks again just for the one
  // that failed.
  expect(asked()).toBe('E');

  for (let press = 0; press < 2; press++) {
    act(refreshMyTasks);
    await act(() => vi.advanceTimersByTimeAsync(0));
  }
  expect(again.current).toMatchObject({ loading: true, answered: 0, total: 7 });
  // D is held back to stop the progress at 6 of 7. The second press must not count projects twice
  // or end the loading early.
  const slow = calls.splice(asked().indexOf('D'), 1);
  await answerAll();
  expect(again.current).toMatchObject({ loading: true, answered: 6, total: 7 });
  await slow[0]!.answer([4]);
  expect([again.current.failed, again.current.loading]).toEqual([[], false]);

  vi.setSystemTime(Date.now() + 3_600_000); // the computer is asleep for an hour
  window.dispatchEvent(new Event('focus'));
  await act(() => vi.advanceTimersByTimeAsync(0));
  // Now every project is out of date. E and F are missing here because they wait for one of the
  // four places of their server.
  expect(asked()).toBe('ABCDV');
});

test('more tasks of a project are each added once, and stay when it is loaded again', async () => {
  const { open, notifyUpdated, readMoreTasks, useMyTaskStore } = await start();
  const { result } = await open();
  const ids = (from: number, count: number) => Array.from({ length: count }, (_, i) => from + i);
  // The first read of A goes on page by page while the server has more, and stops after five
  // pages. The first page is asked for without an offset.
  for (const offset of [undefined, 100, 200, 300, 400]) {
    const call = calls.find(({ project }) => project === 'A')!;
    expect(call.offset).toBe(offset);
    calls.splice(calls.indexOf(call), 1);
    await call.answer(ids(1000 + (offset ?? 0), 100), true);
  }
  await answerAll();
  // A function, since each update puts a new entry into the result and a kept one would be out of
  // date.
  const entry = () => result.current.more[0]!;
  expect(entry().items).toHaveLength(500);
  await act(async () => void readMoreTasks(entry()));
  // A second click while the page is still loading must not send another request.
  await act(async () => void readMoreTasks(entry()));
  const [next, ...others] = takeCalls();
  expect([next!.offset, others]).toEqual([500, []]);
  // Task 1499 was the last of the first 500, so this page adds just 1500: 501 tasks, not 502.
  await next!.answer(ids(1499, 2), true);
  expect(entry().items).toHaveLength(501);

  await notifyUpdated(1000);
  // The reload takes five full pages and a sixth, because 501 tasks were loaded before. Stopping
  // at 500 would make task 1500 vanish from the list.
  for (let at = 0; at < 500; at += 100) await takeCalls()[0]!.answer(ids(1000 + at, 100), true);
  await takeCalls()[0]!.answer([1500]);
  expect([result.current.more, result.current.items.filter(({ projectName }) => projectName === 'A').length]).toEqual([[], 501]);

  // Reads more of V and returns the error that the hook then shows. The second call proves that a
  // success removes the earlier message.
  const errorAfter = async (answer: string | number[]) => {
    await act(async () => void readMoreTasks(useMyTaskStore.getState().v4.projects[0]!));
    await takeCalls()[0]!.answer(answer);
    return result.current.error;
  };
  expect(await errorAfter('Asleep.')).toBe('Asleep.'); // not that its whole server could not be loaded
  expect(await errorAfter([8])).toBeNull();
});
