/*
 * Checks what the agent board's functions send to the server and how they read its answers.
 * `fakeQv` installs the `api` mock as the handler of 'api:request', so a test sees the request
 * that the real request code has built and decides what comes back. `answerWith` replaces the
 * default answer by one with the given data. The tests then compare the result with the expected
 * records, and `api.mock.calls` with the expected requests.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ApiRequest, ApiResult } from '#contract/data.js';
import { fakeQv } from '../../../dev/fake-qv.js';
import { fetchBoard, fetchTaskAgents, linkSession, resolveWorkItems, setTaskAgent } from './agent-board.js';
import { handoffsForTasks } from './handoffs.js';
import { noteChange } from './known-changes.js';

const api = vi.fn<(request: ApiRequest) => Promise<ApiResult>>();
beforeEach(() => {
  // `mockReset` also drops an implementation that an earlier test has set, such as the one that
  // refuses long lists of references.
  api.mockReset().mockResolvedValue({ ok: true, status: 200, data: { success: true, data: 'answer' } });
  fakeQv({ 'api:request': api });
});

// A reference must stay one segment of the path: in `A/B#1` the slash becomes %2F and the #
// becomes %23, as it would otherwise start a fragment.
test.each<[() => Promise<unknown>, Partial<ApiRequest>]>([
  [
    () => setTaskAgent('A/B#1', null),
    { method: 'PUT', path: '/agent-board/api/tasks/A%2FB%231/agent', body: { agent_profile_id: null } },
  ],
  [
    () => linkSession('a/b', 'PAX-1'),
    { method: 'POST', path: '/agent-board/api/sessions/a%2Fb/link', body: { task_ref: 'PAX-1' } },
  ],
])('%s', async (call, request) => {
  await call();
  expect(api.mock.calls).toMatchObject([[request]]);
});

test('the agents of tasks are loaded in one request, and a missing answer does not mean "no agents"', async () => {
  answerWith({ 1: { id: '5', name: 'Coder' }, 2: null });
  expect(await fetchTaskAgents([1, 2, 3])).toMatchObject({ 1: { id: 5, name: 'Coder', assigned: true }, 2: null });
  expect(api.mock.calls).toMatchObject([[{ path: '/agent-board/api/task-agents', query: { ids: '1,2,3' } }]]);
  // `[]` stands for a result without entries and gives `{}`. Null is no result at all, so
  // `requireRecord` throws.
  answerWith([]);
  expect(await fetchTaskAgents([1])).toEqual({});
  answerWith(null);
  await expect(fetchTaskAgents([1])).rejects.toThrow('The server sent an empty answer.');
});

test('without work items there is no request', async () => {
  expect(await resolveWorkItems([])).toEqual({});
  expect(api).not.toHaveBeenCalled();
});

const answerWith = (data: unknown) => api.mockResolvedValue({ ok: true, status: 200, data: { success: true, data } });

// The same user as a list, as an object by id, and as an object whose row has no id, so that the 5
// can only come from its key.
test.each([[[{ id: '5', name: 'Ann' }]], [{ 5: { id: 5, name: 'Ann' } }], [{ 5: { name: 'Ann' } }]])(
  'in a board, texts become numbers and missing lists become empty ones, with the users %j',
  async users => {
    const sessions = [{ user_id: '5', cost_usd: '1.25' }, { cost_usd: 'free' }];
    answerWith({ users, cards: [{ task: { id: '4' }, sessions }], unlinked: null });
    expect(await fetchBoard('a')).toMatchObject({
      users: [{ id: 5, name: 'Ann' }],
      cards: [{ task: { id: 4, epic_id: null }, sessions: [{ user_id: 5, cost_usd: 1.25 }, { cost_usd: 0 }] }],
      viewer_user_id: null,
      unlinked: [],
      epics: [],
    });
    expect(api.mock.calls).toMatchObject([[{ path: '/agent-board/api/board', query: { project: 'a', scope: 'all', days: 14 } }]]);
  },
);

test('the board reads a handoff page again once it has changed, and else after a minute', async () => {
  vi.useFakeTimers();
  const page = { id: 1, title: 'Handoff: ALP-4 Fix login', modified: 'Monday', target_ids: [4] };
  const items = [{ id: 9, document_id: 1, text: 'Handoff [Needs review] ALP-4 from Ann: Look', is_done: false }];
  api.mockImplementation(async () => ({ ok: true, status: 200, data: { success: true, documents: [page], items } }));
  // `mockClear` forgets the calls but keeps the implementation. Only reads of page 1's items are
  // counted, not the other requests.
  const reads = async () => {
    api.mockClear();
    expect((await handoffsForTasks([4], 'qd')).get(4)?.current?.itemId).toBe(9);
    return api.mock.calls.filter(([{ path }]) => path.endsWith('/action-items/1')).length;
  };
  expect([await reads(), await reads()]).toEqual([1, 0]);
  page.modified = 'Tuesday';
  expect([await reads(), await reads()]).toEqual([1, 0]);
  // `modified` is still 'Tuesday', so the noted change alone causes this read.
  noteChange({ kind: 'wiki', source: 'qd' });
  expect([await reads(), await reads()]).toEqual([1, 0]);
  vi.advanceTimersByTime(60_000);
  expect([await reads(), await reads()]).toEqual([1, 0]);
  vi.useRealTimers();
});

test('an empty answer is a failure, not a board without sessions', async () => {
  answerWith(null);
  await expect(fetchBoard('a')).rejects.toThrow('The server sent an empty answer.');
});

test('work items are looked up together, a hundred per address', async () => {
  answerWith({ 'PAX-1': { key: 'PAX-1', title: 'Fix login' } });
  expect(await resolveWorkItems(['PAX-1', 'PAX-2'])).toMatchObject({ 'PAX-1': { title: 'Fix login' } });
  expect(api.mock.calls).toMatchObject([[{ path: '/agent-board/api/work-items/resolve', query: { refs: 'PAX-1,PAX-2' } }]]);

  // More than 100 references make this answer fail, so 250 must go out as 100, 100 and 50. The
  // last check also proves that merging the parts keeps their order.
  api.mockReset().mockImplementation(async ({ query }) => {
    const refs = String(query!['refs']).split(',');
    return { ok: refs.length <= 100, status: 200, data: Object.fromEntries(refs.map(key => [key, { key }])) };
  });
  const many = Array.from({ length: 250 }, (_, i) => `PAX-${i}`);
  expect(Object.keys(await resolveWorkItems(many))).toEqual(many);
});
