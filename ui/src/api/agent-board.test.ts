import { beforeEach, expect, test, vi } from 'vitest';
import type { ApiRequest, ApiResult } from '#contract/data.js';
import { fakeQv } from '../../../dev/fake-qv.js';
import { fetchBoard, fetchTaskAgents, linkSession, resolveWorkItems, setTaskAgent } from './agent-board.js';

const api = vi.fn<(request: ApiRequest) => Promise<ApiResult>>();
beforeEach(() => {
  api.mockReset().mockResolvedValue({ ok: true, status: 200, data: { success: true, data: 'answer' } });
  fakeQv({ 'api:request': api });
});

test.each<[() => Promise<unknown>, Partial<ApiRequest>]>([
  [() => fetchBoard('a'), { path: '/agent-board/api/board', query: { project: 'a', scope: 'all', days: 14 } }],
  [() => fetchTaskAgents([1, 2, 3]), { path: '/agent-board/api/task-agents', query: { ids: '1,2,3' } }],
  [
    () => setTaskAgent('A/B#1', null),
    { method: 'PUT', path: '/agent-board/api/tasks/A%2FB%231/agent', body: { agent_profile_id: null } },
  ],
  [
    () => linkSession('a/b', 'PAX-1'),
    { method: 'POST', path: '/agent-board/api/sessions/a%2Fb/link', body: { task_ref: 'PAX-1' } },
  ],
  [() => resolveWorkItems(['PAX-1', 'PAX-2']), { path: '/agent-board/api/work-items/resolve', query: { refs: 'PAX-1,PAX-2' } }],
])('%s', async (call, request) => {
  expect(await call()).toBe('answer');
  expect(api.mock.calls).toMatchObject([[request]]);
});

test('nobody is asked about no work items', async () => {
  expect(await resolveWorkItems([])).toEqual({});
  expect(api).not.toHaveBeenCalled();
});
