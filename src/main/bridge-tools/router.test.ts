/*
 * Checks which server a tool call goes to and how the answers of two servers become one result.
 * The fakes handed to the shared router read `servers`, `connected` and `now` at the moment of
 * each call, so a test can change a server or move the clock halfway and ask the same router
 * again. The log in `asked` shows whether an owner was looked up or remembered. Tests that need a
 * hanging or signed-out v4, or answers of their own, build a separate router.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Source } from '../../contract/data.js';
import type { V4Connection } from '../servers/data-source.js';
import { ServerError, type ToolClient } from './client.js';
import { createRouter, type ToolRouter } from './router.js';

/** The ids of the projects and tasks on each server, or the status with which it fails. */
let servers: Record<Source, { projects: number[] | number; tasks: Record<string, true | number> }>;
let connected: boolean;
let asked: string[];
let now: number;
let router: ToolRouter;

// Project 12 and task 5 exist on both servers, the other ids on one. The router is made anew for
// each test, so no remembered owner or v4 state is carried into the next.
beforeEach(() => {
  servers = { qd: { projects: [11, 12], tasks: { 4: true, 5: true } }, v4: { projects: [12, 13], tasks: { 5: true, 6: true } } };
  [connected, asked, now] = [true, [], 0];
  const clientFor = (source: Source) =>
    ({
      async projectList() {
        // Logged before the request can fail, so failed requests count too.
        asked.push(`${source} projects`);
        const { projects } = servers[source];
        if (typeof projects === 'number') throw new ServerError('down', projects);
        return { rows: projects.map(id => ({ id, uniqId: `${source}-p${id}` })), complete: true };
      },
      async task(ref: unknown) {
        asked.push(`${source} task ${String(ref)}`);
        // An id that is not listed answers 404, which the router takes for a clear no. A listed
        // number is the status of the failure.
        const found = servers[source].tasks[String(ref)] ?? 404;
        if (found !== true) throw new ServerError('no', found, true);
        return { id: Number(ref) };
      },
    }) as ToolClient;
  router = createRouter({ clientFor, v4Connection: async () => ({ connected }), now: () => now });
});

/**
 * An error becomes its message, so one table can hold both targets and refusals.
 */
const targetOf = (input: Record<string, unknown>, kind: 'read' | 'update' = 'update') =>
  router.resolve({ kind }, input).catch((e: Error) => e.message);
const both = (what: string) =>
  `${what} exists on the desktop server and on v4 production. Pass source "qd" or "v4", or use its uniq_id.`;
const unclear = (keys: string) =>
  `Say which server ${keys} is on: pass source "qd" (the desktop server) or "v4" (v4 production).`;

// Project 99 is in neither complete list, so alone it is an error even for a read, but with task 6
// beside it the look-up goes on to the task and finds v4. Null and empty ids count as not given,
// which leaves the update with the title on the desktop server. `user_id` is left out of the
// complaint about `sprint_id` and `page_id`, and alone it lets a read go to both.
test.each<[input: Record<string, unknown>, target: string, kind?: 'read']>([
  [{ task_id: '4', source: 'v4' }, 'v4'],
  [{ source: 'V4' }, 'Unknown source "V4". Use "qd" for the desktop server or "v4" for v4 production.'],
  [{ project_id: '11' }, 'qd'],
  [{ project_id: 13 }, 'v4'],
  [{ project_id: 'v4-p12' }, 'v4'],
  [{ project_id: '12' }, both('Project 12')],
  [{ project_id: '99' }, unclear('project_id'), 'read'],
  [{ project_id: '99', task_id: ' 6 ' }, 'v4'],
  [{ task_id: '5' }, both('Task 5'), 'read'],
  [{ task_id: '#5' }, "#5 is a number within a project, and no id. Find a task's id with search_tasks."],
  [{ sprint_id: 3, page_id: '4', user_id: 5 }, unclear('sprint_id, page_id')],
  [{ user_id: 5 }, 'both', 'read'],
  [{ title: 'x', parent_id: null, space_id: '' }, 'qd'],
  // The id of a defect says nothing about tasks.
  [{ work_item_type: 'story', work_item_id: 6 }, 'v4'],
  [{ work_item_type: 'project', work_item_id: 11 }, 'qd'],
  [{ work_item_type: 'defect', work_item_id: 6 }, unclear('work_item_id')],
])('%j goes to %s', async (input, target, kind) => {
  expect(await targetOf(input, kind)).toBe(target);
});

test('without v4 everything goes to the desktop server, unless the call names v4', async () => {
  connected = false;
  expect([await targetOf({ sprint_id: 3 }), await targetOf({}, 'read'), await targetOf({ source: 'v4' })]).toEqual([
    'qd',
    'qd',
    'v4',
  ]);
  // Not even the sprint id led to a request, because the connection is checked before any id.
  expect(asked).toEqual([]);
});

test('v4 is used as soon as the user has connected it or signed in there', async () => {
  connected = false;
  await targetOf({}, 'read');
  connected = true;
  expect(await targetOf({}, 'read')).toBe('both');

  // `resolve` would say "both" in either state, so this part looks at the source that `run`
  // reports. While signed out, v4 is not asked and only the desktop server answers.
  let state: V4Connection = { connected: true, trouble: 'Signed out.', signedOut: true };
  const clientFor = () => ({}) as ToolClient;
  const again = createRouter({ clientFor, v4Connection: async () => state, now: () => now });
  const read = async () => (await again.run({ name: 'list_tasks', kind: 'read', run: async () => [] }, {})).source;
  expect(await read()).toBe('qd');
  state = { connected: true };
  expect(await read()).toBe('both');
});

test('a number belongs to no server until the other one has said that it does not have it', async () => {
  // None of these statuses says that the record is missing, so v4 may still have the number.
  for (const status of [0, 302, 401, 408, 429, 502]) {
    servers.v4.tasks[4] = status;
    expect(await targetOf({ task_id: '4' })).toBe(unclear('task_id'));
    servers.v4.projects = status;
    // Lets the project lists of the round before expire; otherwise the new status would never be
    // seen.
    now += 120_000;
    // A uniq id needs no answer from the other server. This also leaves lists without v4's answer
    // in memory, which the next look-up by number starts from.
    expect(await targetOf({ project_id: 'qd-p11' })).toBe('qd');
    expect(await targetOf({ project_id: '11' })).toBe(unclear('project_id'));
    servers.v4.projects = [13];
    expect(await targetOf({ project_id: '11' }), 'as soon as v4 has answered').toBe('qd');
  }
  servers.v4.tasks[4] = 403;
  expect(await targetOf({ task_id: '4' })).toBe('qd');
});

test('owners are remembered for two minutes, also for writes, but not if both servers have the number', async () => {
  const read = (task_id: string) => targetOf({ task_id }, 'read');
  await read('4');
  // The last millisecond in which the owner of task 4 is still known; at 120,000 both servers are
  // asked again, which makes four requests.
  now = 119_999;
  expect(await targetOf({ task_id: '4' })).toBe('qd');
  expect(asked).toEqual(['qd task 4', 'v4 task 4']);
  now = 120_000;
  await read('4');
  expect(asked).toHaveLength(4);
  // Task 5 is on both servers, so each read ends in an error that is not remembered: two reads
  // with two requests each bring four to eight.
  await read('5');
  await read('5');
  expect(asked).toHaveLength(8);
});

test('after any tool that creates something, a remembered owner is looked up again', async () => {
  expect(await targetOf({ task_id: 4 }, 'read')).toBe('qd');
  // The clock stands still, so only the creation can make the router look again. It goes by the
  // tool's kind, as the name `create_copy` is not one it knows.
  const makeTask = async () => void (servers.v4.tasks[4] = true);
  await router.run({ name: 'create_copy', kind: 'create', run: makeTask }, { source: 'v4' });
  expect(await targetOf({ task_id: 4 }, 'read')).toBe(both('Task 4'));
});

test('the app waits for a hanging v4 only once a minute', async () => {
  let checks = 0;
  const v4Connection = async () => {
    checks++;
    // The check itself uses up the whole minute. The state must therefore be kept from the moment
    // of the answer, or it would have expired on arrival.
    now += 60_000;
    return { connected: true, trouble: 'Too long.' };
  };
  const slow = createRouter({ clientFor: () => ({}) as ToolClient, v4Connection, now: () => now });
  const read = () => slow.run({ name: 'list_tasks', kind: 'read', run: async () => [] }, {});
  await read();
  expect((await read()).result).toEqual({ items: [], note: 'v4 production could not be read: Too long.' });
  expect(checks).toBe(1);
});

test('a write finds its server before its agent gives up, even if the other server does not answer', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const silence = new Promise<never>(() => {});
  const row = { id: 11, uniqId: 'p-alpha' };
  const client = { projectList: async () => ({ rows: [row], complete: true }) } as unknown as ToolClient;
  const silent = { projectList: () => silence } as unknown as ToolClient;
  const clientFor = (source: Source) => (source === 'qd' ? client : silent);
  // First the connection check hangs, then v4's project list. Each wait ends after 10 seconds,
  // well within the 30 that pass below.
  for (const v4Connection of [() => silence, async () => ({ connected: true })]) {
    const target = createRouter({ clientFor, v4Connection }).resolve({ kind: 'create' }, { project_id: 'p-alpha' });
    await vi.advanceTimersByTimeAsync(30_000);
    // If the target is still open, the plain value wins the race, so the test fails at once
    // instead of hanging.
    expect(await Promise.race([target, 'none yet'])).toBe('qd');
  }
  vi.useRealTimers();
});

test('results name their server, and those of both servers are joined', async () => {
  const run = async (answers: Partial<Record<Source, unknown>>) => {
    // A tool is given only a client, so the client object itself has to tell which server is
    // meant.
    const clients = new Map<unknown, Source>();
    const clientFor = (source: Source) => {
      const client = {} as ToolClient;
      clients.set(client, source);
      return client;
    };
    const tool = async (_: unknown, client: ToolClient) => {
      const source = clients.get(client)!;
      if (!(source in answers)) throw new Error(`${source} is down`);
      return answers[source];
    };
    const router = createRouter({ clientFor, v4Connection: async () => ({ connected: true }) });
    // Spreading the error shows a `source` if the router has attached one.
    return router.run({ name: 'list_tasks', kind: 'read', run: tool }, {}).catch((e: object) => ({ error: String(e), ...e }));
  };
  const page = (id: number, source: string) => ({ items: [{ id }], total: id, page: 1, source });
  const note = 'v4 production could not be read: v4 is down';

  expect(await run({ qd: [{ id: 1 }, 'x'], v4: [{ id: 2 }] })).toEqual({
    source: 'both',
    result: [{ id: 1, source: 'qd' }, 'x', { id: 2, source: 'v4' }],
  });
  expect(await run({ qd: page(1, 'x'), v4: page(2, 'x') })).toEqual({
    source: 'both',
    result: {
      items: [
        { id: 1, source: 'qd' },
        { id: 2, source: 'v4' },
      ],
      total: 3,
      page: 1,
      source: 'both',
    },
  });
  expect(await run({ qd: { items: [], note: 'One.' }, v4: { items: [], note: 'Two.' } })).toMatchObject({
    result: { note: 'One. On v4 production: Two.' },
  });
  expect(await run({ qd: { id: 1 }, v4: { id: 2 } })).toEqual({
    source: 'both',
    result: {
      results: [
        { id: 1, source: 'qd' },
        { id: 2, source: 'v4' },
      ],
    },
  });
  // A bare list has no place for a note, so it is wrapped in `items`.
  expect(await run({ qd: [{ id: 1 }] })).toEqual({ source: 'qd', result: { items: [{ id: 1, source: 'qd' }], note } });
  expect(await run({ qd: { id: 1 } })).toEqual({ source: 'qd', result: { id: 1, source: 'qd', note } });
  // Without the desktop server the whole call fails, although v4 has answered, and the error names
  // no source because both were asked.
  expect(await run({ v4: [] })).toEqual({ error: 'Error: qd is down' });
});
