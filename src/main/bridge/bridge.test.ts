import { chmodSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { connectAgent, openBridge, type LocalBridge } from '../../../dev/bridge.js';
import { desktop, v4 } from '../../../dev/server/both-servers.js';
import type { StandIn } from '../../../dev/server/stand-in.js';
import type { RecordChange } from '../../contract/bridge.js';
import type { ApiResult } from '../../contract/data.js';
import { CORE_TOOL_NAMES } from '../bridge-tools/catalog.js';
import { createClient } from '../bridge-tools/client.js';
import { notingChanges } from '../bridge-tools/what-was-done.js';
import type { BridgeInfo } from './info.js';

let local: LocalBridge;
/**
 * Filled after the start, so it can be used inside tests but not while the tables of test.each are
 * built.
 */
let info: BridgeInfo;
let port: number;

beforeAll(async () => {
  local = await openBridge(desktop.url, v4.url);
  // Files of an earlier run, which every user could read.
  mkdirSync(join(local.userData, 'mcp'));
  writeFileSync(join(local.userData, 'mcp/quorvel-chat-read.json'), '{}');
  // Set separately because the mode of a newly written file depends on the umask. Node applies a
  // `mode` option only to files that it creates, so the bridge must do more than pass one when it
  // writes over this file. The test of the config files expects 0600.
  chmodSync(join(local.userData, 'mcp/quorvel-chat-read.json'), 0o644);

  // These two checks have to come before the start, since the shared bridge is not stopped again.
  expect(local.bridge.bridgeInfo()).toBeUndefined();
  await expect(local.bridge.runAppTool('create_handoff', {})).rejects.toThrow('The Quorvel bridge is not running yet.');
  ({ port } = await local.bridge.startBridge());
  info = local.bridge.bridgeInfo()!;
});
afterAll(() => rmSync(local.userData, { recursive: true }));

interface Sent {
  method?: string;
  headers?: Record<string, string>;
  body?: string;
}
/** Sends a request like a program that can set any header and any target. */
function send(
  target: string,
  { method = 'GET', headers = {}, body = '' }: Sent = {},
): Promise<{ status: number; body: unknown }> {
  return new Promise((resolve, reject) => {
    // The caller's headers come last, so a test can replace the valid token by passing its own
    // Authorization.
    const all = { Authorization: `Bearer ${info.token}`, ...headers };
    // `agent: false` gives each request a connection of its own. A connection that the bridge has
    // cut is therefore never used again by a later request.
    const outgoing = request({ port, host: '127.0.0.1', method, path: target, headers: all, agent: false }, async answer => {
      const text = Buffer.concat(await answer.toArray()).toString();
      resolve({ status: answer.statusCode!, body: JSON.parse(text) });
    });
    // A connection that the bridge cuts shows up here as an error, which the test of large bodies
    // waits for.
    outgoing.once('error', reject).end(body);
  });
}
const failure = (error: string) => ({ success: false, error });
/**
 * The URL decides which tools are listed, and the extra headers set origin and access, as in
 * `x-quorvel-access: read`.
 */
const agent = (url = info.mcpUrl, headers = {}) => connectAgent(url, { Authorization: `Bearer ${info.token}`, ...headers });
/**
 * The log has its oldest entry first, so the newest is the last.
 */
const lastEntry = () => local.bridge.listActivity().at(-1);

test('only programs with the token come in, and no web page', async () => {
  const token = `Bearer ${info.token}`;
  // Each entry spoils one header of a request that is otherwise valid. The token must match to the
  // letter, the Host must name this machine with the right port, and an Origin is refused even if
  // it is the bridge's own address, since browsers send that header and agents do not need it.
  const strangers: Record<string, string>[] = [
    ...['', info.token, token.toLowerCase(), token.replace(' ', '  '), `${token}x`].map(Authorization => ({ Authorization })),
    ...['[::1]', '127.0.0.1', `evil.example:${port}`, `localhost:${port + 1}`].map(Host => ({ Host })),
    { Origin: 'null' },
    { Origin: `http://127.0.0.1:${port}` },
  ];
  // The targets include one that does not exist. With the token it answers 404, but here 401, so
  // the check must come before the search for a route, and strangers cannot find out which paths
  // there are.
  const calls = [
    ['GET', '/api/tools'],
    ['POST', '/mcp'],
    ['OPTIONS', '/mcp'],
    ['GET', '//'],
  ] as const;
  for (const headers of strangers) {
    for (const [method, target] of calls)
      expect(await send(target, { method, headers })).toEqual({ status: 401, body: failure('Unauthorized') });
  }
  expect((await send('/api/tools', { headers: { Host: `localhost:${port}`, Origin: '' } })).status).toBe(200);
});

// The rows also fix the order of the checks. A body of "{" gives 404 for find_tools but 400 for
// get_task, so the name of the tool is checked before the body is parsed. The path with "%E0%A4%A"
// is cut off within a character: decodeURIComponent throws on it, and this must end as a plain
// 404. Errors under /mcp have the JSON-RPC form instead of `success` and `error`.
test.each<[target: string, sent: Sent, status: number, body: unknown]>([
  ['//', {}, 404, failure('Not found')],
  ['/mcp/', { method: 'POST' }, 404, failure('Not found')],
  ['/api', {}, 404, failure('Not found')],
  ['/api/tasks/%E0%A4%A/x', {}, 404, failure('Not found')],
  ['/api/tasks/5', { method: 'DELETE' }, 404, failure('Not found')],
  ['/api/tools/get_task', {}, 404, failure('Not found')],
  ['/api/tools/find_tools', { method: 'POST', body: '{' }, 404, failure('Unknown tool: find_tools')],
  ['/api/tools/get_task', { method: 'POST', body: '{' }, 400, failure('Invalid JSON')],
  ['/api/tools/get_task', { method: 'POST', body: '[]' }, 422, failure(': Invalid input: expected object, received array')],
  [
    '/api/tools/update_task',
    { method: 'POST', body: '{"type_id":0}' },
    422,
    failure('task_id: Invalid input: expected string, received undefined; type_id: Too small: expected number to be >=1'),
  ],
  [
    '/api/tools/create_task',
    { method: 'POST', body: '{"project_id":"11","title":"x"}', headers: { 'x-quorvel-access': 'read' } },
    400,
    failure('This chat is read-only.'),
  ],
  ['/mcp', {}, 405, { jsonrpc: '2.0', error: { code: -32000, message: 'Method not allowed' }, id: null }],
  [
    '/mcp',
    { method: 'POST', headers: { 'Content-Type': 'application/json', Accept: 'application/json, text/event-stream' } },
    400,
    { jsonrpc: '2.0', error: expect.objectContaining({ code: -32700 }) as object, id: null },
  ],
  ['/mcp', { method: 'POST', body: '{' }, 500, { jsonrpc: '2.0', error: { code: -32603, message: 'Invalid JSON' }, id: null }],
])('%s %j answers %i', async (target, sent, status, body) => {
  const before = local.bridge.listActivity().length;
  expect(await send(target, sent)).toEqual({ status, body });
  // None of these requests gets as far as running a tool, so none may leave an entry. Earlier
  // tests may have left some, hence the comparison with the count from before.
  expect(local.bridge.listActivity()).toHaveLength(before);
});

test('a body over 1 MiB ends the connection, and the bridge still works', async () => {
  // The title alone is exactly 1 MiB, 1048576 characters. The 12 characters of JSON around it
  // bring the body to 1048588, just over the limit.
  const title = 'x'.repeat(1024 * 1024);
  // A tool, a REST path and MCP are tried, so that the limit is shown to hold for each way in.
  for (const target of ['/api/tools/create_task', '/api/tasks/4/comments', '/mcp'])
    await expect(send(target, { method: 'POST', body: JSON.stringify({ title }) })).rejects.toThrow();
  expect((await send('/api/tools')).status).toBe(200);
});

// The server can be named in the query, in the body or by the prefix of a task id. If query and
// body disagree, the body wins: the comment with `source=qd` in its URL and "v4" in its body
// reaches v4. The prefix in "v4-task-4" is enough by itself.
test.each<[target: string, sent: Sent, reached: string, data: object]>([
  ['/api/projects?source=v4', {}, 'v4 GET /projects/api/projects', { items: [{ name: 'Vega' }, { name: 'Wren' }], limit: 100 }],
  ['/api/projects/p-alpha/tasks?search=fix+login', {}, 'qd GET /scrum/api/backlog', { items: [{ id: 4 }], total: 1 }],
  ['/api/tasks/qd-task-4', {}, 'qd GET /scrum/api/tasks/4/detail', { id: 4, source: 'qd' }],
  [
    '/api/tasks/4/comments?source=qd',
    { method: 'POST', body: '{"body":"x","source":"v4"}' },
    'v4 POST /scrum/api/tasks/4/comments',
    { body: 'x', source: 'v4' },
  ],
  [
    '/api/tasks/4/status?source=v4',
    { method: 'PATCH', body: '{"status":"done"}' },
    'v4 PATCH /scrum/api/tasks/4/status',
    { status: 'Done', changed: ['status'] },
  ],
  [
    '/api/tools/get_task',
    { method: 'POST', body: '{"task_id":"v4-task-4","x":1}' },
    'v4 GET /scrum/api/tasks/4/detail',
    { id: 4 },
  ],
])('%s %j works on %s', async (target, sent, reached, data) => {
  expect(await send(target, sent)).toMatchObject({ status: 200, body: { success: true, data } });
  // Both logs are joined with the server's name in front, so a request that went to the wrong
  // server does not match. Further requests, such as lookups, are allowed.
  const log = [...desktop.log().map(l => `qd ${l.method} ${l.path}`), ...v4.log().map(l => `v4 ${l.method} ${l.path}`)];
  expect(log).toContain(reached);
});

test('each connection lists its tools, and a read-only one none that write', async () => {
  // Opens a new connection each time, since the URL and headers it is opened with decide its list.
  const listed = async (url: string, headers = {}) =>
    (await (await agent(url, headers)).client.listTools()).tools.map(t => t.name);
  const read = { 'x-quorvel-access': 'read' };
  const meta = ['find_tools', 'run_tool'];
  const full = await listed(info.mcpUrl);
  const catalog = local.bridge.toolCatalog();
  // The full connection lists everything but find_tools and run_tool, which stand last in the
  // catalog. It has no need of them, as there is nothing left to find.
  expect([...full, ...meta]).toEqual(catalog.map(t => t.name));
  // A value in capitals is not recognised and gives the full list, not an error.
  expect(await listed(`${info.mcpUrl}?tools=LEAN`)).toEqual(full);
  const onlyRead = full.filter(name => catalog.some(t => t.name === name && t.kind === 'read'));
  expect(await listed(info.mcpUrl, read)).toEqual(onlyRead);
  const lean = await listed(info.leanMcpUrl);
  expect(lean.toSorted()).toEqual([...CORE_TOOL_NAMES, ...meta].toSorted());
  // run_tool stays in a read-only list, although it can also run tools that write. Such a call is
  // refused when it is made, as the next test shows.
  expect(await listed(info.leanMcpUrl, read)).toEqual(lean.filter(name => [...onlyRead, ...meta].includes(name)));
  expect(await listed(info.minMcpUrl, read)).toEqual(meta);
});

test('tools that a connection does not list can be found and run by name', async () => {
  const lean = await agent(info.leanMcpUrl);
  expect(lean.client.getInstructions()).toContain(' This connection lists only the core task, project and wiki tools.');
  expect(await lean.call('find_tools', { query: 'user profile', limit: 1 })).toMatchObject([{ name: 'get_user', kind: 'read' }]);
  expect(await lean.call('find_tools', { query: 'update task' })).not.toContainEqual(
    expect.objectContaining({ name: 'update_task' }),
  );
  expect(await lean.call('run_tool', { name: 'get_user', args: { user_id: '8', source: 'v4' } })).toMatchObject({ id: 8 });
  // The entry names the tool that was run, get_user, and not run_tool, through which it was
  // called.
  expect(lastEntry()).toMatchObject({ tool: 'get_user', via: 'mcp', origin: 'agent', source: 'v4', ok: true });

  const before = local.bridge.listActivity().length;
  // All of these are refused before a tool starts. The first two messages come from run_tool,
  // which checks the name and inputs itself; the other two carry the MCP error code for invalid
  // params. Calling get_user directly fails because this connection does not list it, though
  // run_tool could reach it a moment ago.
  const refusals: [name: string, args: Record<string, unknown>, message: string][] = [
    ['run_tool', { name: 'nope' }, 'Unknown tool: nope. Call find_tools to look it up.'],
    [
      'run_tool',
      { name: 'get_user', args: { user_id: 8 } },
      'Invalid args for get_user: user_id: Invalid input: expected string, received number',
    ],
    ['get_user', { user_id: '8' }, 'MCP error -32602: Tool get_user not found'],
    ['get_task', { task_id: 4 }, 'MCP error -32602: Input validation error: Invalid arguments for tool get_task: task_id: '],
  ];
  for (const [name, args, message] of refusals) await expect(lean.call(name, args)).rejects.toThrow(message);
  const reader = await agent(info.minMcpUrl, { 'x-quorvel-access': 'read' });
  await expect(reader.call('run_tool', { name: 'create_task', args: { project_id: '11', title: 'x' } })).rejects.toThrow(
    'This chat is read-only.',
  );
  // Refused calls leave no entry. A tool that starts and then fails does leave one, with `ok:
  // false`, as the test of the log shows.
  expect(local.bridge.listActivity()).toHaveLength(before);
});

test('an input that a tool does not have is named in the answer', async () => {
  const lean = await agent(info.leanMcpUrl);
  // `constructor` is here because plain objects inherit a property of that name, so a check with
  // `in` would take it for a known input. `source` and `wait_for_previous` are accepted and must
  // not be named.
  const args = { task_id: '4', source: 'qd', sprint_id: 3, constructor: '', wait_for_previous: true };
  const unused = 'Not used, since get_task has no such input: sprint_id, constructor';
  // A direct call and one through run_tool must carry the same note, as a second piece of content
  // after the result. Over REST it is the field `note`.
  for (const call of [
    { name: 'get_task', arguments: args },
    { name: 'run_tool', arguments: { name: 'get_task', args } },
  ])
    expect((await lean.client.callTool(call)).content).toMatchObject([{ type: 'text' }, { type: 'text', text: unused }]);
  const { body } = await send('/api/tools/get_task', { method: 'POST', body: JSON.stringify(args) });
  expect(body).toMatchObject({ success: true, note: unused });
});

test("the log names each call's server and task, even if a listener fails", async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const seen: string[] = [];
  // The failing listener is added first, so the second one would get nothing if an error stopped
  // the round.
  const offs = [
    local.bridge.onActivity(() => {
      throw new Error('The window has just closed.');
    }),
    local.bridge.onActivity(entry => void seen.push(entry.summary)),
  ];
  const chat = await agent(info.mcpUrl, { 'x-quorvel-origin': 'chat' });
  await chat.call('update_task', { task_id: 'v4-task-4', priority: 'low' });
  // toEqual compares the whole entry, so an additional field with a value fails here. In the time,
  // the 12 characters between T and Z are hours to milliseconds, as in 09:30:00.123.
  expect(lastEntry()).toEqual({
    at: expect.stringMatching(/^\d{4}-\d\d-\d\dT[\d:.]{12}Z$/) as string,
    via: 'mcp',
    tool: 'update_task',
    kind: 'update',
    origin: 'chat',
    source: 'v4',
    taskId: 4,
    item: { id: 4, key: '#4', title: 'Fix parcel map' },
    changed: [{ kind: 'task', id: 4 }],
    ok: true,
    summary: 'Updated task: priority low',
  });
  await chat.call('add_task_comment', { task_id: 'v4-task-4', body: 'Done' });
  expect(lastEntry()).toMatchObject({ tool: 'add_task_comment', source: 'v4', taskId: 4 });
  await chat.call('list_task_comments', { task_id: 'v4-task-4' });
  expect(lastEntry()).toMatchObject({ tool: 'list_task_comments', source: 'v4', taskId: 4 });
  // A tool that only reads has no `changed`, so nobody is told to load anything again.
  expect(lastEntry()).not.toHaveProperty('changed');
  // The task may be on either server, so the log cannot name it.
  await expect(chat.call('update_task', { task_id: '4', priority: 'low' })).rejects.toThrow(
    'exists on the desktop server and on v4',
  );
  expect(lastEntry()).not.toHaveProperty('taskId');
  // Here the server is given, so the failure happens after task and server are known, and the
  // entry has both.
  await expect(chat.call('update_task', { task_id: '4', source: 'qd' })).rejects.toThrow('Nothing to change');
  expect(lastEntry()).toMatchObject({
    ok: false,
    source: 'qd',
    taskId: 4,
    summary: expect.stringContaining(': Nothing') as string,
  });
  expect(local.bridge.listActivity(4, 'v4').every(e => e.source === 'v4')).toBe(true);
  // Three calls that worked and two that failed make five entries, and each has reached the second
  // listener.
  expect(seen).toHaveLength(5);
  // Later tests use the same bridge, so listeners left in place would go on failing and warning
  // there.
  for (const off of offs) off();
  warn.mockRestore();
});

// An id is given only for a write to the task itself or its due date. Subtasks, sprints,
// checklists and new tasks give the kind alone, which leaves open which tasks are affected.
test.each<[path: string, changed: RecordChange]>([
  ['/scrum/api/tasks/12/due-date', { kind: 'task', id: 12 }],
  ['/scrum/api/tasks/12', { kind: 'task', id: 12 }],
  ['/scrum/api/tasks/12/subtask', { kind: 'task' }],
  ['/scrum/api/tasks/12/sprint', { kind: 'task' }],
  ['/scrum/api/tasks', { kind: 'task' }],
  ['/scrum/api/sprints/12/complete', { kind: 'task' }],
  ['/check-lists/ajax-edit-work-item-checklist-item', { kind: 'task' }],
  ['/scrum/api/todos/12', { kind: 'to-do' }],
  ['/test-lab/api/links/add', { kind: 'defect' }],
  ['/test-lab/api/cases/save', { kind: 'test-case' }],
  ['/wiki/docs/api/doc-save/12', { kind: 'wiki' }],
])('a write to %s changes %j, unless the server refuses it', async (path, change) => {
  // A 504 leaves open whether the server has made the change, so it counts as one. A 403 is a
  // clear refusal and counts as none.
  const answers: ApiResult[] = [
    { ok: true, status: 200, data: {} },
    { ok: false, status: 504, error: 'Late' },
    { ok: false, status: 403, error: 'No' },
  ];
  for (const answer of answers) {
    const changed: RecordChange[] = [];
    const client = notingChanges(
      createClient(async () => answer),
      changed,
    );
    // allSettled, because the calls with a failed answer may reject, and what counts is the list.
    // After both calls it must hold the change just once.
    await Promise.allSettled([client.call({ path }), client.lab({ method: 'PUT', path })]);
    expect(changed).toEqual(answer.status === 403 ? [] : [change]);
  }
});

/** Makes a slow call, and hangs up once the server has been asked for `path`. */
async function hangUpDuring(server: StandIn, path: string, name: string, args: object): Promise<string> {
  // Requests of earlier tests to the same path must not count in `mostOpen` below.
  server.clearLog();
  server.delay({ path }, 300);
  // The listener is not removed, but a promise settles only once, so entries of later tests do
  // nothing here.
  const done = new Promise<string>(resolve => local.bridge.onActivity(entry => resolve(entry.summary)));
  const stop = new AbortController();
  // fetch resolves as soon as the headers arrive, and the body with the result comes later. So
  // this line passing during the delay shows that the headers did not wait for the tool.
  const answer = await fetch(info.mcpUrl, {
    method: 'POST',
    headers: {
      Authorization: `Bearer ${info.token}`,
      'Content-Type': 'application/json',
      Accept: 'application/json, text/event-stream',
    },
    body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name, arguments: args } }),
    signal: stop.signal,
  });
  expect(answer.status).toBe(200);
  // Waits until the server holds the request open, so that hanging up falls in the middle of the
  // call.
  await vi.waitFor(() => expect(server.counts({ path }).mostOpen).toBe(1));
  // A race with a plain value gives that value unless `done` has settled already, so this tells
  // without waiting that the tool is still running.
  expect(await Promise.race([done, 'still at it'])).toBe('still at it');
  stop.abort();
  return done;
}

test('the headers of a slow tool are sent before its result, and the tool finishes even if the agent hangs up', async () => {
  const task = { project_id: 'p-alpha', title: 'Left alone' };
  // The write had reached the server when the agent hung up, so it is carried through and logged
  // as a success.
  expect(await hangUpDuring(desktop, '/scrum/api/tasks', 'create_task', task)).toBe('Created task "Left alone"');
  expect(desktop.world.tasks.find(t => t.title === 'Left alone')).toBeDefined();
});

test('nothing is changed for an agent that was stopped while the right server was looked up', async () => {
  const change = { task_id: 'qd-task-5', title: 'Too late' };
  // The delay lies in the lookup on v4, before any write is sent, so the call can still be given
  // up without leaving a half-made change.
  expect(await hangUpDuring(v4, '/view/resolve/qd-task-5', 'update_task', change)).toContain('The agent has gone');
  expect(desktop.world.tasks.find(t => t.title === 'Too late')).toBeUndefined();
});

test('a call that began before the user went to another server does not continue there', async () => {
  // The bridge asks for the origin through a function, so assigning this variable later moves the
  // user to another server while calls are under way.
  let origin = desktop.url;
  const { bridge, userData, signedOut } = await openBridge(desktop.url, undefined, { serverOrigin: () => origin });
  await bridge.startBridge();
  const { mcpUrl, token } = bridge.bridgeInfo()!;
  const { call } = await connectAgent(mcpUrl, { Authorization: `Bearer ${token}` });
  desktop.delay({ path: '/scrum/api/tasks/4/title' }, 300);
  // Two changes of the same title are started together, and the switch comes while the server is
  // still holding the path's answer back.
  const calls = ['One', 'Two'].map(title => call('update_task', { task_id: '4', title }));
  await vi.waitFor(() => expect(desktop.counts({ path: '/scrum/api/tasks/4/title' }).mostOpen).toBe(1));
  // Cleared just before the switch, so whatever the log holds at the end was sent after it.
  v4.clearLog();
  origin = v4.url;
  desktop.endSessions();
  expect((await Promise.allSettled(calls)).at(-1)).toMatchObject({ reason: new Error('Signed out.') });
  // Nothing may reach the new server, and the ended session of the old one must not be reported as
  // a sign-out, since the user has already left that server.
  expect([v4.log(), signedOut()]).toEqual([[], 0]);
  rmSync(userData, { recursive: true });
});

test('an ended session is told to the app', async () => {
  // Other tests may have ended sessions on the shared bridge, so only the increase by one is
  // checked.
  const before = local.signedOut();
  desktop.fail({ path: '/scrum/api/tasks/4/detail' }, 'login');
  await expect((await agent()).call('get_task', { task_id: '4', source: 'qd' })).rejects.toThrow('Signed out.');
  expect(local.signedOut()).toBe(before + 1);
});

test('a call to a silent server ends before its agent gives up', async () => {
  // This request never settles, so the call can only end by the bridge's own time limit.
  const { bridge, userData } = await openBridge(desktop.url, undefined, { dataRequest: () => new Promise(() => {}) });
  await bridge.startBridge();
  // Faked after the start, which needs real timers and sockets. Only these two functions are
  // replaced, so the rest of the event loop keeps working.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Turning the rejection into text at once keeps it from being reported as unhandled while the
  // clock is moved on.
  const call = bridge.runAppTool('create_handoff', { task_id: '4', source: 'qd', state: 'done', summary: 'Done' }).catch(String);
  // The bridge's limit has to run out within these 55 seconds of faked time; otherwise the race
  // below gives "still waiting".
  await vi.advanceTimersByTimeAsync(55_000);
  expect(await Promise.race([call, 'still waiting'])).toContain('The server took too long to respond.');
  vi.useRealTimers();
  rmSync(userData, { recursive: true });
});

test("the app's own window can hand tasks on, and nothing else", async () => {
  // The same method takes create_handoff, as the test above shows, so the refusal is about this
  // tool and not about the caller.
  await expect(local.bridge.runAppTool('create_task', {})).rejects.toThrow('The app cannot run create_task.');
});

test('a call of run_tool counts as the tool that it runs', () => {
  const { unwrapToolCall } = local.bridge;
  const args = { task_id: '7' };
  expect(unwrapToolCall('run_tool', { name: 'get_task', args })).toEqual({ name: 'get_task', kind: 'read', input: args });
  // If the inner name is unknown, missing or find_tools, the call stays run_tool and counts as an
  // update, so a call that cannot be judged is not taken for a mere read.
  for (const name of ['nope', 'find_tools', undefined])
    expect(unwrapToolCall('run_tool', { name, args })).toEqual({ name: 'run_tool', kind: 'update', input: { name, args } });
  // A tool that does not belong to the bridge gets no kind, and an input that is not an object
  // becomes an empty one.
  expect(unwrapToolCall('Bash', 'ls')).toEqual({ name: 'Bash', input: {} });
});

test('Claude Code finds the bridge in files that only the user can read', () => {
  const read = (file: string) => JSON.parse(readFileSync(file, 'utf8')) as { mcpServers: { quorvel: { headers: object } } };
  const Authorization = `Bearer ${info.token}`;
  // 43 characters is the length of 32 bytes in base64url without padding: 256 bits at 6 bits each,
  // rounded up.
  expect(info.token).toMatch(/^[\w-]{43}$/);
  // The terminal header is in single quotes, so the placeholder stands in the file as it is.
  // Claude Code fills it from the environment when it reads the file, with an empty text if the
  // variable is not set.
  expect(read(info.claudeConfig)).toEqual({
    mcpServers: {
      quorvel: {
        type: 'http',
        url: info.mcpUrl,
        headers: { Authorization, 'x-quorvel-terminal': '${QUORVEL_API_TERMINAL:-}' },
      },
    },
  });
  expect(read(info.claudeMinConfig).mcpServers.quorvel).toMatchObject({ url: `${info.mcpUrl}?tools=min` });
  // Comparing entries rather than objects also fixes their order and lets no further header
  // through.
  expect(Object.entries(read(info.chatReadConfig).mcpServers.quorvel.headers)).toEqual([
    ['Authorization', Authorization],
    ['x-quorvel-origin', 'chat'],
    ['x-quorvel-access', 'read'],
  ]);
  for (const file of [info.claudeConfig, info.claudeMinConfig, info.chatConfig, info.chatReadConfig])
    expect(statSync(file).mode & 0o777).toBe(0o600);
});

test('without its files, the bridge still works', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { bridge, userData } = await openBridge(desktop.url);
  // A plain file where the folder should be makes it impossible to create the config files in it.
  writeFileSync(join(userData, 'mcp'), 'in the way');
  await bridge.startBridge();
  const { mcpUrl, token } = bridge.bridgeInfo()!;
  // The files that could not be written hold the token, so the warnings about them must not repeat
  // it.
  expect(warn.mock.calls.flat().join()).not.toContain(token);
  warn.mockRestore();
  const { client } = await connectAgent(mcpUrl, { Authorization: `Bearer ${token}` });
  expect((await client.listTools()).tools).not.toHaveLength(0);
  rmSync(userData, { recursive: true });
});
