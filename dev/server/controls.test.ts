import { expect, test } from 'vitest';
import type { Failure } from './core/rules.js';
import { ann, server } from './test-server.js';

const PROFILE = '/settings/api/my-profile';
const raw = (path = PROFILE, init: RequestInit = {}) =>
  fetch(server.url + path, { headers: ann.headers, redirect: 'manual', ...init });

test.each<[Failure, number, string]>([
  [{ status: 500 }, 500, ''],
  [{ status: 403, error: 'FORBIDDEN', action: 'edit' }, 403, '{"success":false,"error":"FORBIDDEN","action":"edit"}'],
  [{ status: 200, error: { message: 'No.' } }, 200, '{"success":false,"error":{"message":"No."}}'],
  [{ status: 502, text: '<h1>Bad gateway</h1>' }, 502, '<h1>Bad gateway</h1>'],
])('a call fails with %j', async (how, status, text) => {
  server.fail({ path: PROFILE }, how);
  const response = await raw();
  expect([response.status, await response.text()]).toEqual([status, text]);
});

test('connections are cut, hang or lead to another server', async () => {
  server.fail({ path: '/drop' }, 'drop');
  server.fail({ path: '/cut' }, 'cut');
  server.fail({ path: '/hang' }, 'hang');
  server.fail({ path: '/login-please' }, 'login');
  server.fail({ path: '/away' }, { redirect: '//other.test/LOGIN//' });
  await expect(raw('/drop')).rejects.toThrow();
  const cut = await raw('/cut');
  expect(cut.status).toBe(200);
  await expect(cut.text()).rejects.toThrow();
  await expect(raw('/hang', { signal: AbortSignal.timeout(100) })).rejects.toThrow(/timeout/i);
  expect((await raw('/login-please')).headers.get('location')).toBe('/login');
  expect((await raw('/away')).headers.get('location')).toBe('//other.test/LOGIN//');
});

test('the newest rule that matches applies, as often as it says, and only to its calls', async () => {
  server.reply({ path: '/settings/**' }, 200, { success: true, data: 'old' });
  server.reply({ path: '/settings/*/my-profile', query: { page: 2 }, times: 1 }, 200, { success: true, data: 'new' });
  const answers = [];
  for (const path of [PROFILE, `${PROFILE}?page=2`, `${PROFILE}?page=2`]) answers.push((await ann.get(path)).data);
  expect(answers).toEqual(['old', 'new', 'old']);
  server.fail({ method: 'POST', path: '/**' }, { status: 500 });
  expect((await ann.get('/projects/api/projects/options')).status).toBe(200);
});

test('a write takes effect before its answer fails only when the rule says so', async () => {
  const path = '/projects/api/projects/action';
  const rename = (name: string) => raw(path, { ...write, body: JSON.stringify({ action: 'patch', projectId: 11, name }) });
  const write = { method: 'POST', headers: { ...ann.headers, 'content-type': 'application/json' } };
  server.fail({ path, times: 1, after: true }, 'drop');
  await expect(rename('Changed')).rejects.toThrow();
  server.fail({ path }, { status: 500 });
  await rename('Lost');
  expect(server.world.projects.need(11).name).toBe('Changed');
});

test('a slow answer delays no other call, and the log tells how many were open together', async () => {
  server.delay({ path: PROFILE }, 150);
  const order: string[] = [];
  const call = async (path: string) => {
    await ann.get(path);
    order.push(path);
  };
  await Promise.all([call(PROFILE), call(PROFILE), call('/projects/api/projects/options')]);
  expect(order[0]).toBe('/projects/api/projects/options');
  await expect.poll(() => server.counts({ path: PROFILE })).toEqual({ calls: { [`GET ${PROFILE}`]: 2 }, mostOpen: 2 });
  await call(PROFILE);
  expect(server.counts({ path: PROFILE }).mostOpen).toBe(2);
});

test('an answer that is only sent late has the state of when the call came', async () => {
  server.delay({ path: '/scrum/api/tasks/4/detail', after: true, times: 1 }, 150);
  const late = ann.get('/scrum/api/tasks/4/detail');
  await expect.poll(() => server.log().length).toBe(1);
  await ann.patch('/scrum/api/tasks/4/title', { title: 'Changed since' });
  expect((await late).data).toMatchObject({ title: 'Fix login' });
});

test('the log has what a caller sent, but no cookie and no token', async () => {
  await ann.get('/projects/api/projects?tab=active&page=1&pageLimit=500&q=a+b&x%5B%5D=1&x%5B%5D=2');
  await ann.post('/agent-board/api/device-tokens', { name: 'desk' });
  const [list, token] = server.log();
  expect(list).toMatchObject({ method: 'GET', path: '/projects/api/projects', person: 7 });
  expect(list?.query.slice(3)).toEqual([
    ['q', 'a b'],
    ['x[]', '1'],
    ['x[]', '2'],
  ]);
  expect(token?.body).toEqual({ name: 'desk' });
  expect(Object.keys(token?.headers ?? {})).toEqual(expect.arrayContaining(['x-csrf-token', 'content-type']));
  expect(JSON.stringify(server.log())).not.toContain('qvsession');
});

test('every control also works over HTTP, without a session and without an entry in the log', async () => {
  const control = (name: string, ...args: unknown[]) =>
    fetch(`${server.url}/_test/${name}`, { method: 'POST', body: JSON.stringify(args) });
  await control('fail', { path: '/**' }, { status: 503 });
  expect((await raw()).status).toBe(503);
  expect(await (await control('log')).json()).toHaveLength(1);
  expect((await control('reset')).status).toBe(200);
  expect((await raw()).status).toBe(200);
  await control('clock', { set: '2030-01-02T03:04:05Z', freeze: true });
  await raw();
  expect(server.log().at(-1)?.time).toBe('2030-01-02T03:04:05.000Z');
  expect([(await control('nothing')).status, (await control('clock', { set: 'soon' })).status]).toEqual([404, 400]);
  await control('endSessions');
  expect((await raw()).headers.get('location')).toBe('/login');
});
