/*
 * Checks the request layer and the loaders built on it against a fake bridge whose `api:request`
 * channel is one mock. A test sets the mock's reply, calls a loader such as `fetchProjects`, and
 * compares the value or the error that comes out after unwrapping and reading. Only the mock is
 * reset between tests: the answers that `sharedLoad` keeps in projects.ts live on in the module.
 * So a test that counts requests or expects a failure needs a project id that no earlier test has
 * resolved.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ApiRequest, ApiResult } from '#contract/data.js';
import { fakeQv } from '../../../dev/fake-qv.js';
import { fetchAgentProfiles, fetchBoard } from './agent-board.js';
import { fetchBacklog } from './backlog.js';
import { photoUrl } from './photo.js';
import { fetchProjects, projectNumber, projectOfNumber, resolveProject } from './projects.js';
import { requestApi, requestApiEnvelope } from './request.js';
import { fetchSprints, fetchTaskDetail } from './tasks.js';
import { wikiNotices } from './wiki-notices.js';

const api = vi.fn<(request: ApiRequest) => Promise<ApiResult>>();
beforeEach(() => {
  api.mockReset();
  fakeQv({ 'api:request': api });
});

const NO_RIGHT = 'You do not have permission for this in Quorvel (Edit Task).';
const ok = (data: unknown): ApiResult => ({ ok: true, status: 200, data });
const failed = (status: number, data: unknown, error?: string): ApiResult => ({
  ok: false,
  status,
  data,
  ...(error && { error }),
});
/**
 * Turns a rejection into a pair of message and status, so that a table row can state a value or a
 * failure and `toEqual` compares both alike.
 */
const outcome = (call: Promise<unknown>) => call.catch((e: Error & { status: number }) => [e.message, e.status]);

// Each row holds the bridge's result, then what `requestApi` gives, then `requestApiEnvelope`.
// They differ on purpose: for `error: { message: 'No access' }` the first finds the nested
// message, while the second accepts only a text and falls back to "Request failed (200)".
test.each<[ApiResult, unknown, unknown]>([
  [ok({ success: true, data: [1, 2] }), [1, 2], { success: true, data: [1, 2] }],
  [ok({ success: true }), undefined, { success: true }],
  [ok([{ success: false }]), [{ success: false }], {}],
  [ok(null), null, ['Request failed (200)', 200]],
  [ok({ success: false, error: { message: 'No access' } }), ['No access', 200], ['Request failed (200)', 200]],
  [failed(403, { error: 'FORBIDDEN', action: 'Edit Task' }), [NO_RIGHT, 403], ['FORBIDDEN', 403]],
  [ok({ success: false }), ['Request failed', 200], ['Request failed (200)', 200]],
  [failed(404, { error: 'Not found' }), ['Not found', 404], ['Not found', 404]],
  [failed(500, null), ['Request failed (500)', 500], ['Request failed (500)', 500]],
  [failed(0, undefined, "Can't reach the server (x)."), ["Can't reach the server (x).", 0], ["Can't reach the server (x).", 0]],
])('%j', async (result, inner, whole) => {
  api.mockResolvedValue(result);
  expect(await outcome(requestApi({ path: '/', source: 'qd' }))).toEqual(inner);
  // The first read left `reads` when it settled, so this identical question reaches the mock
  // again.
  expect(await outcome(requestApiEnvelope({ path: '/', source: 'qd' }))).toEqual(whole);
});

test('projects come from both servers, and a single project is loaded by itself', async () => {
  // `latest: null` makes `fetchProjects` fall back to `recent[0]`, which is "b"; the first
  // project, "a", would be the last resort. The v4 record has an `id` because it also answers
  // `resolveProject`, which fails without one.
  const switchers: Record<string, unknown> = {
    qd: { all: [{ uniqId: 'a' }, { uniqId: 'b' }], latest: null, recent: [{ uniqId: 'b' }] },
    v4: { id: 3, all: [{ uniqId: 'c' }], latest: { uniqId: 'c' } },
  };
  api.mockImplementation(({ source }) => Promise.resolve(ok({ success: true, data: switchers[source] })));
  expect((await fetchProjects('qd')).latest?.uniqId).toBe('b');

  // Forgets the switcher's call but keeps the implementation, so that exactly one call is left to
  // match below.
  api.mockClear();
  await Promise.all([resolveProject('c', 'v4'), resolveProject('c', 'v4')]);
  expect(api.mock.calls).toMatchObject([[{ query: { uniq_id: 'c' }, source: 'v4' }]]);
});

test('two equal requests at the same time share the answer, but not one from before a write', async () => {
  const ask = () => requestApi({ method: 'GET', path: '/a', source: 'qd' });
  // Holds the reads open until the test releases them, so that they are still under way during the
  // write.
  const answers: (() => void)[] = [];
  let version = 1;
  api.mockImplementation(({ method }) => {
    if (method === 'PATCH') return Promise.resolve(ok(++version));
    // Fixed when the question arrives, so a late answer still shows the state from before the
    // write.
    const seen = version;
    return new Promise(resolve => answers.push(() => resolve(ok(seen))));
  });
  const before = [ask(), ask()];
  // Must be awaited: `reads` is cleared only when the write settles, and until then `after` would
  // share the old answer.
  await requestApi({ method: 'PATCH', path: '/a', source: 'qd' });
  const after = ask();
  expect(answers).toHaveLength(2);
  for (const answer of answers) answer();
  expect(await Promise.all([...before, after])).toEqual([1, 1, 2]);
});

test('a v4 production that is not connected has no projects, while one that fails says why', async () => {
  // Both replies have status 0; only `unsent` separates an empty list from an error.
  api.mockResolvedValue({ ...failed(0, null), unsent: 'not-connected' });
  expect(await fetchProjects('v4')).toEqual({ projects: [], latest: null });
  api.mockResolvedValue(failed(0, null, 'Timed out.'));
  await expect(fetchProjects('v4')).rejects.toThrow('Timed out.');
});

test('the number of a project comes from the list of all projects, which is read once, or from the project when it is newer', async () => {
  api.mockImplementation(({ path, query, source }) => {
    if (path !== '/projects/api/projects') return Promise.resolve(ok({ id: 9 }));
    // Both tabs get this same row. The map by uniq id keeps it once, otherwise `projectOfNumber`
    // would see two matches within v4.
    if (source === 'v4') return Promise.resolve(ok({ projects: [{ id: 2, uniqId: 'v' }] }));
    const row = query!['tab'] === 'active' ? { id: 1, uniqId: 'a' } : { id: 2, uniqId: 'b' };
    return Promise.resolve(ok({ projects: [row] }));
  });
  const numberOf = (uniqId: string) => projectNumber({ uniqId, name: '', shortName: '', source: 'qd' });
  expect(await Promise.all(['a', 'b', 'new'].map(numberOf))).toEqual([1, 2, 9]);
  // One request for each of the two tabs, and one to resolve "new", which is in neither list.
  expect(api).toHaveBeenCalledTimes(3);
  const found = [projectOfNumber(1), projectOfNumber(2), projectOfNumber(2, 'v4')]; // both servers have a project 2
  expect(await Promise.all(found)).toEqual(['a', undefined, 'v']);
});

test.each<[string, () => Promise<unknown>, unknown, string]>([
  ['sprints', () => fetchSprints(1, 'qd'), { sprints: [] }, "The server's answer to /scrum/api/sprints is no list."],
  ['project', () => resolveProject('a', 'qd'), { name: 'A' }, 'The server\'s answer to /scrum/api/projects/resolve has no "id".'],
  ['agents', fetchAgentProfiles, { limits: {} }, 'The server sent no list of agents.'],
  ['task', () => fetchTaskDetail(4, 'qd'), { task: { id: 4 } }, 'The server\'s answer to /scrum/api/tasks/4/detail has no "id".'],
])('an answer that cannot be read does not count as no %s', async (_, ask, answer, problem) => {
  api.mockResolvedValue(ok(answer));
  await expect(ask()).rejects.toThrow(problem);
});

test('a list that is missing or null in an answer is empty', async () => {
  api.mockResolvedValue(ok({ success: true, total: 0, items: null }));
  expect([await wikiNotices('qd'), await fetchSprints(1, 'qd')]).toEqual([[], []]);
  // `fetchProjects` rejects an answer without a record, so `data` needs a field here, though none
  // of its lists is in it.
  api.mockResolvedValue(ok({ success: true, data: { total: 0 } }));
  expect(await wikiNotices('qd')).toEqual([]);
  expect(await fetchBacklog({ group_by: 'none' }, 'qd')).toMatchObject({ tasksByGroup: {}, members: [] });
  expect(await fetchBoard('a')).toMatchObject({ cards: [], unlinked: [] });
  expect(await fetchProjects('qd')).toEqual({ projects: [], latest: null });
});

test('a project that could not be looked up is looked up again', async () => {
  // Fails once, then succeeds. `sharedLoad` drops the failed entry before the caller sees the
  // rejection, so the second call asks again.
  api.mockResolvedValueOnce(failed(500, null)).mockResolvedValue(ok({ success: true, data: { id: 5 } }));
  await expect(resolveProject('x', 'qd')).rejects.toThrow('Request failed (500)');
  expect(await resolveProject('x', 'qd')).toMatchObject({ id: 5 });
});

test.each([
  [' ann.png ', '/photo?file=ann.png&source=v4'],
  ['DATA:image/png;base64,AA', 'DATA:image/png;base64,AA'],
  ['https://x.example/a b.png', 'https://x.example/a b.png'],
  ['../ann.png', undefined],
  ['a'.repeat(201), undefined],
  [null, undefined],
])('photo %s', (value, url) => expect(photoUrl(value, 'v4')).toBe(url));
