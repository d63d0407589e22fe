/*
 * Checks sprints, due dates, to-dos, people and the sample data through HTTP calls. Most steps go
 * through signed-in clients of one shared server, and some tests also read or change its world
 * directly to set up a case or to see an effect that the answer does not show. The last two tests
 * start servers of their own and close them in a finally block, so that a failed check does not
 * leave one open.
 */
import { expect, test } from 'vitest';
import { signIn, type Client } from './client.js';
import type { Sprint, TaskDetail, TaskType, Todo, User } from './records.js';
import { startStandIn } from './stand-in.js';
import { ann, bo, server } from './test-server.js';

const sprintOf = (id: number) => server.world.tasks.need(id).milestone_id;

test('one sprint runs at a time, and its open tasks move on when it ends', async () => {
  // Sprint 21 is still running, so the start is refused and must leave sprint 22 untouched.
  const blocked = await ann.patch('/scrum/api/sprints/22/start', {});
  expect([blocked.status, server.world.sprints.need(22).is_started]).toEqual([409, 0]);
  // Set directly in the world so that one task of sprint 21 is finished before the sprint ends.
  // Task 7 then stays in 21 as part of its record, while the open task 4 moves to 22.
  server.world.tasks.need(7).custom_status_id = 3;
  const ended = await ann.patch<Sprint>('/scrum/api/sprints/21/complete', { incomplete_destination: 'next_sprint:22' });
  expect(ended.data.completed_date).toMatch(/^\d{4}-\d\d-\d\d$/);
  expect([sprintOf(4), sprintOf(7)]).toEqual([22, 21]);
  expect((await ann.patch('/scrum/api/sprints/22/start', { title: 'Next' })).data).toMatchObject({
    title: 'Next',
    is_started: 1,
  });
  // The other destination: the open task leaves its sprint and has none afterwards, which is what
  // null means here.
  await ann.patch('/scrum/api/sprints/22/complete', { incomplete_destination: 'backlog' });
  expect(sprintOf(4)).toBeNull();
});

test('a sprint needs a free title, and a project that plans in sprints', async () => {
  const create = (body: object) => ann.post<Sprint>('/scrum/api/sprints', body);
  // Project 11 refuses this title with a conflict, while project 12 takes "S1" below.
  expect((await create({ project_id: 11, title: 's1' })).status).toBe(409);
  const { data } = await create({ project_id: 12, title: 'S1', start_date: '2026-05-10' });
  expect(data).toMatchObject({ is_started: 0, start_date: '2026-05-10', end_date: null });
  // A change without fields must give back the same record, with nothing reset to a default.
  expect((await ann.patch(`/scrum/api/sprints/${data.id}`, {})).data).toEqual(data);
  // Project 12 lets a sprint be created, and only the start is refused.
  expect((await ann.patch(`/scrum/api/sprints/${data.id}/start`, {})).error).toBe('NOT_SCRUM_PROJECT');
});

test("overdue tasks are those due before today, by the server's clock", async () => {
  const due = async (kind: string) => {
    const path = `/scrum/api/activity/${kind}?page=1&limit=8`;
    return (await ann.get<{ items: { id: number }[] }>(path)).data.items.map(task => task.id);
  };
  // The order within each list is checked as well. Task 7 changes lists once the clock has passed
  // its due date, and task 4, which is due later, stays.
  expect([await due('overdue'), await due('upcoming')]).toEqual([[6], [7, 4]]);
  server.clock({ advance: 25 * 3_600_000 }); // the day on which the clocks go back has as many hours
  expect([await due('overdue'), await due('upcoming')]).toEqual([[6, 7], [4]]);
});

test('everybody has their own list of to-dos', async () => {
  const [first, second] = [
    await ann.post<Todo>('/scrum/api/todos', { label: 'Call Bo' }),
    await ann.post<Todo>('/scrum/api/todos', { label: 'Lunch' }),
  ];
  const path = `/scrum/api/todos/${first.data.id}`;
  expect((await ann.patch<Todo>(path, { is_completed: true })).data.completed_at).toMatch(/Z$/);
  // Reopening a to-do must clear the time at which it was completed.
  expect((await ann.patch<Todo>(path, { is_completed: false })).data.completed_at).toBeNull();
  // Bo gets 404 for a to-do that exists but is Ann's, the same answer as for one that does not
  // exist.
  expect([(await bo.get('/scrum/api/todos')).data, (await bo.del(path)).status]).toEqual([[], 404]);
  await ann.del(path);
  // Ann's own delete removes just the first to-do; the second comes back exactly as it was
  // created.
  expect((await ann.get('/scrum/api/todos')).data).toEqual([second.data]);
});

test('people are found by name or address, with a picture where there is one', async () => {
  const find = async (search: string) =>
    (await ann.get<{ users: User[] }>(`/users/api/members?search=${search}`)).data.users.map(user => user.id);
  // The first search matches a name, the second an address, and an empty one leaves nobody out.
  expect([await find('lee'), await find('client.test'), await find('')]).toEqual([[7], [9], [7, 8, 9]]);
  const one = await ann.get('/users/api/member-detail?uniq_id=qd-person-9');
  expect(one.data).toMatchObject({ profile: { name: 'Cy', is_client: 1, phone: '' }, projects: [{ id: 11, name: 'Alpha' }] });
  const photo = (file: string) => fetch(`${server.url}/users/image_thumb/?type=photos&file=${file}`, { headers: ann.headers });
  const bytes = Buffer.from(await (await photo('ann-lee.png')).arrayBuffer());
  // A PNG file starts with one byte that is not text, followed by these three letters.
  expect(bytes.subarray(1, 4).toString()).toBe('PNG');
  // Every plain JavaScript object inherits a property of this name, so a careless lookup by file
  // name would find something here.
  expect((await photo('constructor')).status).toBe(404);
});

test('the two servers share numbers, but neither titles nor unique ids', async () => {
  const v4 = await startStandIn({ kind: 'v4' });
  try {
    const far = await signIn(v4);
    const resolve = (client: Client, ref: string) => client.get<{ taskId: number }>(`/view/resolve/${ref}`);
    expect((await resolve(far, 'v4-task-4')).data).toEqual({ taskId: 4 });
    expect((await resolve(ann, 'v4-task-4')).status).toBe(404);
    // A bare number is no ref, although both servers have a task 4.
    expect((await resolve(ann, '4')).status).toBe(404);
    const types = async (client: Client) =>
      (await client.get<TaskType[]>('/scrum/api/types?project_id=11')).data.map(type => type.id);
    expect([await types(ann), await types(far)]).toEqual([
      [1, 2, 13, 14, 15],
      [1, 2],
    ]);
    // Compares all titles of both worlds, so a new task in either one needs a title that the other
    // does not use.
    const titles = new Set([...server.world.tasks].map(task => task.title));
    expect([...v4.world.tasks].filter(task => titles.has(task.title))).toEqual([]);
  } finally {
    await v4.close();
  }
});

test('the sample has many tasks for people to look at, beside the small start data', async () => {
  for (const kind of ['desktop', 'v4'] as const) {
    const demo = await startStandIn({ kind, sample: true });
    try {
      const client = await signIn(demo);
      // Titles are collected and checked after the loop, so that a failure lists every broken task
      // and not just the first.
      const lost = [];
      for (const task of demo.world.tasks) {
        const { data } = await client.get<TaskDetail>(`/scrum/api/tasks/${task.id}/detail`);
        // A type, status, sprint or epic that does not exist would show as a gap on the screen.
        const sprint = task.milestone_id === null || demo.world.sprints.get(task.milestone_id)?.project_id === task.project_id;
        if (data.id !== task.id || !sprint) lost.push(task.title);
      }
      expect(lost).toEqual([]);
      expect(demo.world.tasks.size).toBeGreaterThan(25);
      // The sample comes on top of the start data, so task 4 must still be the one that other
      // tests rely on.
      expect(demo.world.tasks.need(4).title).toBe(kind === 'desktop' ? 'Fix login' : 'Fix parcel map');
    } finally {
      await demo.close();
    }
  }
});
