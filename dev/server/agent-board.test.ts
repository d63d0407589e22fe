/*
 * Plays both sides of the agent board over HTTP. `machine` uploads sessions and status events with
 * a device token, as a person's computer does, and the signed-in clients then read the result back
 * as boards, threads, queues, reports and search results. Most uploads lean on the defaults of
 * `session` and `event`, so expected totals are multiples of one default session. The tests share
 * `server` and reuse uuids such as `one`, so their exact results need a server that holds no
 * sessions from an earlier test.
 */
import { describe, expect, test } from 'vitest';
import { signIn, type Client } from './client.js';
import type {
  AgentBoard,
  AgentProfile,
  AgentReport,
  BoardSession,
  QueueEntry,
  ResolvedItem,
  SessionUpload,
  Spinoff,
  StatusEvent,
  TaskAgent,
  TaskThread,
  ThreadSummary,
  WorkItem,
} from './records.js';
import { startStandIn } from './stand-in.js';
import { ann, bo, cy, server } from './test-server.js';

const API = '/agent-board/api';

/** Calls as somebody's computer does, with a token of its own. */
async function machine(owner: Client) {
  // The token is issued to the signed-in owner, which is what makes later uploads theirs. Calling
  // `machine` again for the same person makes another token, not another owner.
  const { data } = await owner.post<{ token: string }>(`${API}/device-tokens`, { name: 'desk (Quorvel Desktop)' });
  const headers = { authorization: `Bearer ${data.token}`, 'content-type': 'application/json' };
  return {
    // Gives back the status alone, because what was stored is checked through the board. Missing
    // fields are filled in here, so a test names just those it is about.
    async upload(sessions: Partial<SessionUpload>[], events: Partial<StatusEvent>[] = []) {
      const body = JSON.stringify({ sessions: sessions.map(session), events: events.map(event) });
      return (await fetch(`${server.url}${API}/v1/sessions/batch`, { method: 'POST', headers, body })).status;
    },
    // The reference has to be encoded: a bare `#1` in the URL would be taken for a fragment and
    // not reach the server.
    async lookUp(ref: string) {
      const response = await fetch(`${server.url}${API}/v1/tasks/lookup?${new URLSearchParams({ ref })}`, { headers });
      return { status: response.status, body: (await response.json()) as { data?: unknown } };
    },
  };
}

/**
 * One default session is worth 1 + 2 + 3 + 4 = 10 tokens and 60 active seconds, and the totals
 * expected below are built from these numbers. The given fields are spread last so that they win.
 */
const session = (fields: Partial<SessionUpload>): SessionUpload => ({
  uuid: 'one',
  external_session_id: 'x',
  cli: 'claude_code',
  source: 'observe',
  orchestrator: 'terminal',
  status: 'working',
  seq: 10,
  last_event_at: new Date().toISOString(),
  active_seconds: 60,
  tokens_input: 1,
  tokens_output: 2,
  tokens_cache_read: 3,
  tokens_cache_write: 4,
  ...fields,
});

/**
 * Belongs to the default session and has its `seq`. To count as newer or older, an event needs a
 * `seq` of its own.
 */
const event = (fields: Partial<StatusEvent>): StatusEvent => ({
  session_uuid: 'one',
  seq: 10,
  event_type: 'status_change',
  status: 'working',
  occurred_at: new Date().toISOString(),
  payload: { reason: 'working' },
  ...fields,
});

/**
 * The project stays p-alpha even when a test passes its own query. Sessions outside any project
 * still come back, in `unlinked`.
 */
const boardOf = async (client: Client, query = 'scope=all&days=7') =>
  (await client.get<AgentBoard>(`${API}/board?project=p-alpha&${query}`)).data;

/**
 * Reduces a board to uuid and place, so that one comparison also proves that nothing else is
 * shown. A uuid in two lists would appear once, with the later place.
 */
function places({ cards, project_sessions, unlinked }: AgentBoard): Record<string, string> {
  const on = (list: BoardSession[], place: string) => list.map(({ uuid }) => [uuid, place]);
  const lists = [
    ...cards.map(card => on(card.sessions, card.task.key)),
    on(project_sessions, 'project'),
    on(unlinked, 'outside'),
  ];
  return Object.fromEntries(lists.flat()) as Record<string, string>;
}

describe('an uploaded session', () => {
  // A row holds the references that are uploaded and the place they should lead to. The bare
  // number 4 leads nowhere, although ALP-4 has that id, and an unknown key is no error: the upload
  // still answers 200.
  test.each<[Partial<SessionUpload>, string]>([
    [{ task_ref: 'ALP-4' }, 'ALP-4'],
    [{ task_ref: 'qd-task-5' }, 'ALP-5'],
    [{ project_ref: 'p-alpha' }, 'project'],
    [{}, 'outside'],
    // The names of some branches look like keys too.
    [{ task_ref: 'UTF-8' }, 'outside'],
    [{ task_ref: '4' }, 'outside'],
  ])('with %j is on the board under %s', async (refs, place) => {
    expect(await (await machine(ann)).upload([refs])).toBe(200);
    expect(places(await boardOf(ann))).toEqual({ one: place });
    // A session without a project is seen only by its owner.
    expect(places(await boardOf(bo))).toEqual(place === 'outside' ? {} : { one: place });
    // Seeing a session through the project does not make it one's own, so Bo's own scope stays
    // empty in all these cases.
    expect(places(await boardOf(bo, 'scope=mine&days=7'))).toEqual({});
  });

  test('keeps its larger totals and its latest status, in whatever order they arrive', async () => {
    const desk = await machine(ann);
    // This event has the highest `seq` of the test and is sent in both batches, so it must win and
    // its repetition must change nothing.
    const late = event({ seq: 30, status: 'needs_attention', payload: { reason: 'needs_attention' } });
    // The session itself says 20, but the event with 30 is already in this batch.
    await desk.upload([{ model: 'opus', tokens_input: 50, seq: 20, cost_usd: 0.1 }], [event({ seq: 20 }), late]);
    await desk.upload(
      [{ tokens_input: 7, tokens_output: 9, status: 'idle', seq: 25 }],
      [late, event({ seq: 25, status: 'idle' })],
    );
    // The second batch is older than the late event, so its idle status loses. Counters keep the
    // larger value one by one: input is max(50, 7) = 50 and output max(2, 9) = 9. The model and
    // cost that the second batch leaves out stay as they were.
    const [shown] = (await boardOf(ann)).unlinked;
    expect(shown).toMatchObject({
      status: 'needs_attention',
      status_reason: null,
      model: 'opus',
      tokens_input: 50,
      tokens_output: 9,
      cost_usd: 0.1,
    });
  });

  test('counts with its subagents, and is shown as long as it is within the period', async () => {
    // The third session names the second as its parent, which is a subagent itself. It must still
    // count towards the first one.
    const [main, part] = [{ task_ref: 'ALP-5' }, { uuid: 'two', parent_uuid: 'one', task_ref: 'ALP-7', model: 'haiku' }];
    await (await machine(ann)).upload([main, part, { ...part, uuid: 'three', parent_uuid: 'two' }]);
    const board = await boardOf(ann);
    // Neither subagent has a place of its own, not even the one with a reference to ALP-7. Tokens
    // add up to 3 × 10 = 30, while the time stays at the 60 seconds of the main session.
    expect(places(board)).toEqual({ one: 'ALP-5' });
    expect(board.totals).toEqual({ sessions: 1, active_seconds: 60, tokens: 30, cost_usd: 0 });
    // The session was uploaded for ALP-5, yet it is in the thread of ALP-4, where `child_task_key`
    // tells which task it came from.
    const thread = (await ann.get<TaskThread>(`${API}/tasks/qd-task-4/thread`)).data;
    expect(thread.sessions).toMatchObject([
      { uuid: 'one', tokens: 30, subagent_count: 2, child_task_key: 'ALP-5', user_name: 'Ann Lee' },
    ]);
    // Eight days in milliseconds: too old for a period of 7 days, still within one of 14.
    server.clock({ advance: 8 * 86_400_000 });
    expect([places(await boardOf(ann)), places(await boardOf(ann, 'scope=all&days=14'))]).toEqual([{}, { one: 'ALP-5' }]);
  });

  test('belongs to the person who ran it', async () => {
    await (await machine(ann)).upload([{}]);
    // Bo uploads under the uuid of Ann's session. The batch is answered with 200, but her tokens
    // and status must not change, however high his `seq` is.
    expect(
      await (await machine(bo)).upload([{ tokens_input: 99, task_ref: 'ALP-7' }], [event({ seq: 99, status: 'done' })]),
    ).toBe(200);
    expect((await boardOf(ann)).unlinked).toMatchObject([{ user_id: 7, tokens_input: 1, status: 'working' }]);
    // Links by hand, as a signed-in person and not as a computer.
    const link = (client: Client, id: string | number, task_ref: string) =>
      client.post(`${API}/sessions/${id}/link`, { task_ref });
    expect((await link(bo, 'one', 'ALP-4')).status).toBe(403);
    // The first 404 is for an unknown session, the second for an unknown task.
    expect([(await link(ann, 'none', 'ALP-4')).status, (await link(ann, 'one', 'ALP-99')).status]).toEqual([404, 404]);
    // A bare number does name a task here, unlike in an upload.
    expect((await link(ann, 'one', '6')).status).toBe(200);
    const desk = await machine(ann);
    // A later upload that names just a project does not take the session off its task, but one
    // that names another task moves it. The rising `seq` makes both newer than the default 10.
    await desk.upload([{ project_ref: 'p-beta', seq: 11 }]);
    expect(places(await boardOf(ann))).toEqual({ one: 'ALP-6' });
    await desk.upload([{ task_ref: 'ALP-7', seq: 12 }]);
    expect(places(await boardOf(ann))).toEqual({ one: 'ALP-7' });
    // Deleting the task does not delete its session, which falls back to the project.
    await ann.post('/scrum/api/tasks/bulk-delete', { task_ids: [7] });
    expect(places(await boardOf(ann))).toEqual({ one: 'project' });
  });

  test('is refused with its whole batch when something in it is wrong', async () => {
    // Most of these batches put a valid session beside the wrong part. If valid parts were stored
    // on their own, the count of sessions below would not be 0.
    const desk = await machine(ann);
    // Distinct uuids make these separate sessions and not repeated uploads of one.
    const many = (count: number) => Array.from({ length: count }, (_, at) => ({ uuid: `s${at}` }));
    // In order: 101 sessions, 501 events, an empty uuid, a task and a project named together, and
    // an unknown status. The cast is there to get that status past the type check.
    const wrong = [
      [many(101)],
      [[], Array.from({ length: 501 }, () => ({}))],
      [[{}, { uuid: '' }]],
      [[{}, { task_ref: 'ALP-4', project_ref: 'p-alpha' }]],
      [[{}], [{ status: 'asleep' as 'idle' }]],
    ] as const;
    for (const [sessions, events] of wrong) expect(await desk.upload([...sessions], [...(events ?? [])])).toBe(400);
    expect(server.world.agentSessions.size).toBe(0);
    // Exactly 100 sessions are still accepted, so the limit lies between this batch and the one
    // with 101.
    expect(await desk.upload(many(100))).toBe(200);
    // The token is checked on each upload, so one that worked a moment ago now gets 401.
    server.revokeTokens();
    expect(await desk.upload([{}])).toBe(401);
  });
});

test('a computer looks up the tasks that its owner sees, by key or unique id', async () => {
  // This project has no short name, so its first task has the key `#1`, which is looked up below.
  const { data } = await ann.post<{ uniq_id: string }>('/scrum/api/tasks', {
    project_id: 12,
    title: 'Move',
    priority: '1',
    type_id: 2,
  });
  const [own, client] = [await machine(ann), await machine(cy)];
  // Keys are found in lower case too, and the answer gives the key as it is usually written.
  expect((await own.lookUp('alp-4')).body.data).toEqual({
    task: { key: 'ALP-4', title: 'Fix login', uniq_id: 'qd-task-4' },
    project: { uniq_id: 'p-alpha', name: 'Alpha' },
  });
  // Ann finds the new task by unique id and by key. The bare 4 names no task, and Cy, who does not
  // see the project, gets the same 404 as for a task that does not exist.
  const statuses = [own.lookUp(data.uniq_id), own.lookUp('#1'), own.lookUp('4'), client.lookUp(data.uniq_id)];
  expect((await Promise.all(statuses)).map(answer => answer.status)).toEqual([200, 200, 404, 404]);
});

test('an agent that was started from a task brings its sessions into the thread', async () => {
  // Profile 3 is the QA Agent, whose name is expected further down.
  const start = { purpose: 'qa', agent_profile_id: 3, cli: '', model: null, instructions: null, from_session_id: null };
  const { data: spinoff } = await ann.post<Spinoff>(`${API}/tasks/ALP-4/spinoffs`, start);
  expect(spinoff).toMatchObject({ purpose: 'qa', created_by_name: 'Ann Lee', session_ids: [] });
  // Both sessions are for ALP-4, but just the first carries the reference to the spinoff. The
  // second shows that sharing the task is not enough to be tied to it.
  await (
    await machine(ann)
  ).upload([
    { task_ref: 'ALP-4', spinoff_ref: spinoff.uuid },
    { uuid: 'two', task_ref: 'ALP-4', cli: 'codex' },
  ]);
  const thread = (await ann.get<TaskThread>(`${API}/tasks/4/thread`)).data;
  const own = thread.sessions.find(item => item.uuid === 'one');
  // The tie is visible from both ends: the spinoff lists the id of the session, and the session
  // has the id of the spinoff.
  expect([thread.spinoffs[0]?.session_ids, own?.spinoff_id]).toEqual([[own?.id], spinoff.id]);
  expect((await boardOf(ann)).cards[0]?.sessions.find(item => item.uuid === 'one')?.purpose).toBe('qa');
  // Having worked on a task is not the same as being assigned to it, hence `assigned: false`. A
  // task without such an agent is answered with null and not left out.
  const worked = (await ann.get<Record<string, TaskAgent>>(`${API}/task-qa-agents?ids=4,6`)).data;
  expect(worked).toEqual({ 4: { id: 3, name: 'QA Agent', cli: 'claude', kind: 'qa_agent', assigned: false }, 6: null });

  const found = async (query: string) =>
    (await ann.get<ThreadSummary[]>(`${API}/threads?days=30${query}`)).data.map(({ task, ...counts }) => [task.key, counts]);
  // Two default sessions make 2 × 60 = 120 seconds and 2 × 10 = 20 tokens.
  const counts = { session_count: 2, spinoff_count: 1, active_seconds: 120, tokens: 20 };
  expect(await found('&q=LOGIN')).toEqual([['ALP-4', expect.objectContaining(counts)]]);
  expect([await found('&q=other'), await found('&project=p-beta')]).toEqual([[], []]);

  // The reason given here must reach the caller word for word, and the thread must say beforehand
  // that no agent can be assigned.
  server.refuse([4], 'This task is locked.');
  expect((await ann.post(`${API}/tasks/ALP-4/spinoffs`, start)).error).toBe('This task is locked.');
  expect((await ann.get<TaskThread>(`${API}/tasks/4/thread`)).data.can_assign_agent).toBe(false);
});

test('a task is assigned to one agent, which finds it in its queue until it is closed', async () => {
  // Null takes the agent away again.
  const give = (id: number | null) => ann.put<AgentProfile | null>(`${API}/tasks/qd-task-6/agent`, { agent_profile_id: id });
  // The unknown id 999 is asked for as well, to show that it does not spoil the answer for task 6.
  const agents = async () => (await ann.get<Record<string, TaskAgent>>(`${API}/task-agents?ids=6,999`)).data;
  const queue = async () => (await ann.get<QueueEntry[]>(`${API}/agent-queue?kind=qa_agent`)).data;
  expect((await give(3)).data?.name).toBe('QA Agent');
  expect((await agents())['6']).toMatchObject({ id: 3, assigned: true });
  expect(await queue()).toEqual([
    {
      task: {
        id: 6,
        key: 'ALP-6',
        title: 'Renew the certificate of the mail server',
        uniq_id: 'qd-task-6',
        project_uniq_id: 'p-alpha',
      },
      profile: { id: 3 },
    },
  ]);
  // Status 3 closes the task. That alone empties the queue, without the agent being taken off.
  await ann.patch('/scrum/api/tasks/6/status', { custom_status_id: 3 });
  expect(await queue()).toEqual([]);
  // Removing an agent also frees its tasks: task 6 has none afterwards, and the removed agent
  // cannot be assigned again.
  await give(4);
  await ann.del(`${API}/agent-profiles/4`);
  expect([await agents(), (await give(4)).status]).toEqual([{ 6: null, 999: null }, 400]);
  expect([(await give(null)).data, (await ann.get(`${API}/tasks/6/agent`)).data]).toEqual([null, null]);

  server.refuse([6], 'No.');
  // An unknown task counts as one without the right, not as an error.
  expect((await ann.get(`${API}/task-agent-rights?ids=4,6,999`)).data).toEqual({ 4: true, 6: false, 999: false });
  expect((await give(1)).status).toBe(403);
  const tooMany = Array.from({ length: 201 }, (_, at) => at + 1).join(',');
  expect((await ann.get(`${API}/task-agents?ids=${tooMany}`)).status).toBe(400);
});

test('agents can be added, changed and removed by people with the right', async () => {
  const list = async (client: Client) =>
    (await client.get<{ profiles: AgentProfile[] }>(`${API}/agent-profiles`)).data.profiles.map(({ id, can_edit }) => [
      id,
      can_edit,
    ]);
  // Bo is no admin, so he may edit just his own agent, number 4.
  expect(await list(bo)).toEqual([
    [1, false],
    [2, false],
    [3, false],
    [4, true],
  ]);
  const fields = { name: 'Reviewer', cli: 'codex', model: null, instructions: null };
  expect((await bo.post(`${API}/agent-profiles`, fields)).data).toMatchObject({
    id: 5,
    kind: 'agent',
    is_active: true,
    can_edit: true,
  });
  // Ann may change the model of agent 1 although it is not hers. The name is not sent and stays.
  const tuned = await ann.patch(`${API}/agent-profiles/1`, { model: 'claude-opus-5-5', instructions: null });
  expect(tuned.data).toMatchObject({ name: 'Claude Code', model: 'claude-opus-5-5' });
  // The calls start while this list is built, and the loop awaits their answers. Names clash
  // regardless of case, 61 characters are too many, and `sh` is no known CLI. Agent 5 may be saved
  // under its own name, while agent 1 takes neither these fields nor a removal. Once agent 5 is
  // removed, its name is free for the last call.
  for (const [call, status] of [
    [ann.post(`${API}/agent-profiles`, { ...fields, name: 'reviewer' }), 409],
    [ann.post(`${API}/agent-profiles`, { ...fields, name: 'x'.repeat(61) }), 400],
    [ann.post(`${API}/agent-profiles`, { ...fields, name: 'New', cli: 'sh' }), 400],
    [ann.patch(`${API}/agent-profiles/5`, fields), 200],
    [ann.patch(`${API}/agent-profiles/1`, fields), 400],
    [bo.patch(`${API}/agent-profiles/1`, { model: null }), 403],
    [ann.del(`${API}/agent-profiles/1`), 400],
    [bo.del(`${API}/agent-profiles/5`), 200],
    [ann.post(`${API}/agent-profiles`, fields), 200],
  ] as const) {
    expect((await call).status).toBe(status);
  }
});

test('a report adds up what was uploaded, in its period and by the calendar', async () => {
  // A Wednesday. The clock stands still so that no week or month can begin between the upload and
  // the report.
  server.clock({ set: '2026-05-13T12:00:00Z', freeze: true });
  const [now, before] = ['2026-05-13T11:00:00.000Z', '2026-04-20T11:00:00.000Z'];
  await (
    await machine(ann)
  ).upload([
    { task_ref: 'ALP-5', model: 'opus', provider: 'anthropic', branch: 'a', last_event_at: now, cost_usd: 0.1 },
    { uuid: 'part', parent_uuid: 'one', model: 'haiku', last_event_at: now, cost_usd: 0.2 },
    { uuid: 'old', task_ref: 'ALP-6', model: 'opus', last_event_at: before },
    { uuid: 'free', last_event_at: now },
  ]);
  await (await machine(bo)).upload([{ uuid: 'bo', project_ref: 'p-alpha', cli: 'codex', last_event_at: now }]);
  const report = async (query: string) => (await ann.get<AgentReport>(`${API}/reports?${query}`)).data;
  const all = await report('scope=all&days=7');
  // The three sessions are `one`, `free` and `bo`; `old` is outside the 7 days. With the subagent,
  // four times 10 tokens make 40, but time is 3 × 60 = 180. ALP-5 is the one task, with 10 + 10
  // tokens. The costs 0.1 and 0.2 must give exactly 0.3, which plain addition of floating point
  // numbers does not.
  expect(all.totals).toMatchObject({
    sessions: 3,
    subagent_sessions: 1,
    users: 2,
    active_seconds: 180,
    avg_active_seconds: 60,
    cost_usd: 0.3,
    ...{
      tokens: { total: 40, input: 4, output: 8, cache_read: 12, cache_write: 16 },
      tasks: 1,
      tokens_per_task: 20,
      branches: 1,
    },
  });
  // The series have fixed lengths and reach back beyond the 7 days, so `old` is in them. Weeks
  // begin on Monday: three before 11 May is 20 April.
  expect([all.weekly.length, all.monthly.length, all.daily.length]).toEqual([12, 6, 42]);
  expect([all.weekly.at(-1), all.weekly.at(-4)]).toEqual([
    { period: '2026-05-11', tokens: 40, sessions: 3 },
    { period: '2026-04-20', tokens: 10, sessions: 1 },
  ]);
  // Six months that end with May begin with December of the year before.
  expect([all.monthly.at(0)?.period, all.monthly.at(-2)]).toEqual(['2025-12', { period: '2026-04', tokens: 10, sessions: 1 }]);
  // ALP-5 is below story ALP-3, which is below epic ALP-1, so its session counts for both. The 20
  // tokens include the subagent.
  expect(all.by_epic).toEqual([
    { task_id: 1, key: 'ALP-1', title: 'Customer accounts', sessions: 1, active_seconds: 60, tokens: 20 },
  ]);
  expect(all.by_story.map(item => item.key)).toEqual(['ALP-3']);
  // Thirty days reach back to `old`, so opus has two sessions and 20 tokens, of which 10 fall in
  // May. A subagent counts here as a session of its own model.
  const models = (await report('scope=mine&days=30&project=p-alpha')).by_model;
  expect(models).toEqual([
    { model: 'opus', provider: 'anthropic', sessions: 2, tokens: 20, month_tokens: 10 },
    { model: 'haiku', provider: null, sessions: 1, tokens: 10, month_tokens: 10 },
  ]);
});

test('work items are found by title or key, and named by their references', async () => {
  const search = async (query: string) =>
    (await ann.get<WorkItem[]>(`${API}/work-items/search?${query}`)).data.map(item => item.key);
  expect(await search('q=alp-4')).toEqual(['ALP-4']);
  // Upper case finds titles in lower case.
  expect(await search('q=LOGIN')).toEqual(['ALP-4', 'ALP-5']);
  expect([await search('q=alp&kind=story'), await search('q=alp&kind=epic')]).toEqual([['ALP-3'], ['ALP-1']]);
  expect(await search('q=alp&project=p-beta')).toEqual([]);
  // A single letter is too short a search.
  expect((await ann.get(`${API}/work-items/search?q=a`)).status).toBe(400);
  const { data } = await ann.get<Record<string, ResolvedItem>>(`${API}/work-items/resolve?refs=ALP-5,qd-task-6,UTF-8`);
  const [epic, story] = [
    { id: 1, key: 'ALP-1', title: 'Customer accounts' },
    { id: 3, key: 'ALP-3', title: 'Sign in with a work account' },
  ];
  // Answers are filed under the reference as it was asked for, key or unique id. One that names no
  // task is left out.
  expect(Object.keys(data)).toEqual(['ALP-5', 'qd-task-6']);
  expect(data['ALP-5']).toMatchObject({ project_name: 'Alpha', project_uniq_id: 'p-alpha', epic, story });
  expect(data['qd-task-6']).toMatchObject({ key: 'ALP-6', epic: null, story: null });
});

test('the board grows to hundreds of sessions, and the sample shows every status', async () => {
  server.grow('sessions', 300);
  const board = await boardOf(ann);
  // The second number counts distinct uuids, so no session is missing or shown under the name of
  // another.
  expect([board.totals['sessions'], Object.keys(places(board)).length]).toEqual([300, 300]);
  const demo = await startStandIn({ kind: 'desktop', sample: true });
  try {
    const { cards, lanes } = await boardOf(await signIn(demo));
    // Removing duplicates keeps the first place of each lane. Equality therefore means that every
    // lane has a card and that the cards come in the order of the lanes.
    expect([...new Set(cards.map(card => card.lane))]).toEqual(lanes);
  } finally {
    // Closes this extra server even if the check above fails.
    await demo.close();
  }
});
