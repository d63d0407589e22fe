/*
 * Checks the scrum tools by the requests they send and by what they return. An entry of the table
 * gives a tool's name, its input, the expected requests with an answer or an error, and optionally
 * a function that first changes the world of the test server or makes one of its paths fail. The
 * separate tests at the end cover what needs a computed input, or several calls compared with one
 * another. Requests are written as method, path and JSON body in one string, so a changed field
 * order in a body shows up as a difference.
 */
import { expect, test } from 'vitest';
import type { StandIn } from '../../../dev/server/stand-in.js';
import { table, testCalls, type ToolCall } from '../../../dev/tool-table.js';

const TASKS = '/scrum/api/tasks';
const SPRINTS = '/scrum/api/sprints';
/**
 * `hierarchyType` sends this before an Epic, Feature or Story is created, so it stands ahead of
 * the POST in those cases.
 */
const TYPES = 'GET /scrum/api/types?project_id=11';
/**
 * `sprintsBeside` loads the projects before it asks for any sprints. That is why these two
 * requests come first wherever a sprint has to be searched for.
 */
const PROJECTS = ['active', 'completed'].map(tab => `GET /projects/api/projects?tab=${tab}&page=1&pageLimit=500`);
const detail = (id: number) => `GET ${TASKS}/${id}/detail`;
const sprintsOf = (project: number) => `GET ${SPRINTS}?project_id=${project}`;
/**
 * `sprintId` throws this text, both for the sprint tools and for a sprint named in
 * `assign_task_to_sprint`.
 */
const NO_NUMBER = "Pass the sprint's numeric id.";

const cases: ToolCall[] = [
  [
    'create_epic',
    { project_id: '11', title: ' Billing ', priority: 'high', assigned_to: 8, story_point: 0 },
    {
      sent: [
        TYPES,
        `POST ${TASKS} {"project_id":11,"title":"Billing","type_id":20,"description":"","priority":"0","assign_to":8,"story_point":0}`,
      ],
      answer: { title: 'Billing', type_id: 20, priority: 'high' },
    },
    server => {
      // With type 13 gone, the fallback id would be wrong here. The tool has to find type 20 by
      // its name, and "EPIC" in capitals shows that case does not count.
      server.world.types.remove(13);
      server.world.types.put({ id: 20, name: 'EPIC', short_name: 'ep', listed: true });
    },
  ],
  [
    'create_epic',
    { project_id: '11', title: 'Billing' },
    { sent: [TYPES, `POST ${TASKS} {"project_id":11,"title":"Billing","type_id":13,"description":""}`], answer: { type_id: 13 } },
    server => server.fail({ path: '/scrum/api/types' }, { status: 500 }),
  ],
  [
    'create_feature',
    { epic_id: 1, title: ' Refunds ', priority: 'high', story_point: 3 },
    {
      sent: [
        ...[detail(1), TYPES, `POST ${TASKS}/1/subtask {"title":"Refunds","type_id":15,"story_point":3}`],
        ...[`PATCH ${TASKS}/1001/priority {"priority":0}`, detail(1001)],
      ],
      answer: { type: 'feat', epic_id: 1, parent_task_id: 1, priority: 'high', story_points: 3 },
    },
  ],
  // The Epic of the Feature counts, not the one that is passed.
  [
    'create_story',
    { project_id: '11', title: 'Pay', feature_id: 2, epic_id: 99 },
    {
      sent: [
        ...[detail(2), TYPES],
        `POST ${TASKS} {"project_id":11,"title":"Pay","type_id":14,"description":"","feature_id":2,"epic_id":1}`,
      ],
      answer: { type: 'sto', feature_id: 2, epic_id: 1 },
    },
  ],
  [
    'create_story',
    { project_id: '11', title: 'Pay', feature_id: 2, epic_id: 1 },
    { sent: expect.any(Array) as string[], answer: { feature_id: 2, epic_id: 1 } },
    server => void (server.world.tasks.need(2).epic_id = null),
  ],
  [
    'list_sprints',
    { project_id: '11' },
    { sent: [sprintsOf(11)], answer: [{ id: 21, state: 'active' }, { state: 'not_started' }] },
  ],
  [
    'list_sprints',
    { project_id: '11', status: 'completed' },
    { sent: [sprintsOf(11)], answer: [{ id: 20, state: 'completed' }] },
  ],
  ['list_sprints', { project_id: '11', status: 'all' }, { sent: [sprintsOf(11)], answer: [{ id: 20 }, { id: 21 }, { id: 22 }] }],
  // A project whose sprints cannot be read does not end the search.
  [
    'get_sprint',
    { sprint_id: '30' },
    { sent: [...PROJECTS, sprintsOf(11), sprintsOf(12)], answer: { id: 30, project_id: 12, title: 'Elsewhere' } },
    server => {
      // Sprint 30 exists only in project 12, which is asked after project 11. The answer can only
      // be found if the search goes on past the failure set up below.
      server.world.sprints.put({ ...server.world.sprints.need(22), id: 30, project_id: 12, title: 'Elsewhere' });
      server.fail({ path: SPRINTS, query: { project_id: '11' } }, { status: 500 });
    },
  ],
  [
    'get_sprint',
    { sprint_id: '99' },
    { sent: [...PROJECTS, sprintsOf(11), sprintsOf(12)], error: 'Sprint 99 was not found in your projects.' },
  ],
  [
    'get_sprint',
    { sprint_id: '99' },
    { sent: [...PROJECTS, sprintsOf(11), sprintsOf(12)], error: 'Down.' }, // the sprint may be in the project that has not answered
    server => server.fail({ path: SPRINTS, query: { project_id: '11' } }, { status: 500, error: 'Down.' }),
  ],
  [
    'create_sprint',
    { project_id: '11', title: ' S3 ', start_date: '2026-06-01', end_date: '2026-06-14' },
    {
      sent: [`POST ${SPRINTS} {"project_id":11,"title":"S3","start_date":"2026-06-01","end_date":"2026-06-14"}`],
      answer: { title: 'S3', project_id: 11, state: 'not_started', start_date: '2026-06-01', completed_date: null },
    },
  ],
  [
    'update_sprint',
    { sprint_id: '22', description: '' },
    { sent: [`PATCH ${SPRINTS}/22 {"description":""}`], answer: { id: 22, project_id: 11, description: '' } },
  ],
  [
    'start_sprint',
    { sprint_id: '22', title: 'Now' },
    {
      sent: [`PATCH ${SPRINTS}/22/start {"title":"Now"}`, ...PROJECTS, sprintsOf(11)],
      error: 'Sprint "S1" (id 21) is already running in this project. Complete it first, or enable parallel sprints.',
    },
  ],
  [
    'start_sprint',
    { sprint_id: '21' },
    { sent: [`PATCH ${SPRINTS}/21/start`, ...PROJECTS, sprintsOf(11)], error: 'Give it dates first.' },
    server => server.fail({ path: `${SPRINTS}/21/start` }, { status: 400, error: 'Give it dates first.' }),
  ],
  [
    'start_sprint',
    { sprint_id: '22' },
    { sent: [`PATCH ${SPRINTS}/22/start`], error: expect.stringContaining('may be done already') },
    server => server.fail({ path: `${SPRINTS}/22/start` }, 'drop'),
  ],
  [
    'complete_sprint',
    { sprint_id: '21' },
    {
      sent: [`PATCH ${SPRINTS}/21/complete {"incomplete_destination":"backlog"}`],
      answer: { id: 21, completed_date: expect.any(String) },
    },
  ],
  [
    'assign_task_to_sprint',
    { task_id: '4', sprint_id: '22', position: 0 },
    { sent: [`PATCH ${TASKS}/4/sprint {"milestone_id":22,"position":0}`, detail(4)], answer: { id: 4, sprint_id: 22 } },
  ],
  [
    'assign_task_to_sprint',
    { task_id: '4', sprint_id: '' },
    { sent: [`PATCH ${TASKS}/4/sprint {"milestone_id":null}`, detail(4)], answer: { sprint_id: null } },
  ],
  [
    'assign_task_to_sprint',
    { task_id: 'qd-task-4', sprint_id: 'next' },
    { sent: ['GET /view/resolve/qd-task-4'], error: NO_NUMBER },
  ],
];

testCalls(cases);

// `Number` turns the empty string into 0, so it fails the lower bound like "0" and "-1". "1.5" is
// no integer and "S1" becomes NaN. The empty `sent` shows that the id is refused before any
// project is loaded.
test.each(['0', '-1', '1.5', 'S1', ''])('"%s" is no sprint', async sprint_id => {
  expect(await table.run('get_sprint', { sprint_id })).toEqual({ sent: [], error: NO_NUMBER });
});

test('an epic comes with everything under it', async () => {
  // Adds the shapes that the chain 3, 4, 5 below Feature 2 does not cover: items that hang
  // directly on the Epic or on the Feature.
  const direct = ({ world }: StandIn) => {
    Object.assign(world.tasks.need(6), { epic_id: 1 });
    // In the form in which `create_subtask` creates them.
    Object.assign(world.tasks.need(7), { epic_id: 1, parent_task_id: 1 });
    // Task 8 names Feature 2 both as its Feature and as its parent. It must appear once, among the
    // Feature's items, next to Story 3.
    Object.assign(world.tasks.need(8), { epic_id: 1, feature_id: 2, parent_task_id: 2 });
  };
  const { sent, answer } = await table.run('get_epic', { epic_id: '1' }, direct);
  const backlog = 'GET /scrum/api/backlog?project_id=11&epic=1&include_features=1&group_by=none&page_size=100';
  expect(sent).toEqual([detail(1), backlog]);
  // `toMatchObject` ignores extra fields of objects but compares the length of arrays. An item
  // listed twice, or one that turns up in both `features` and `direct_items`, would therefore fail
  // here.
  expect(answer).toMatchObject({
    id: 1,
    description: '',
    features: [{ id: 2, items: [{ id: 3, children: [{ id: 4, children: [{ id: 5, children: [] }] }] }, { id: 8 }] }],
    direct_items: [{ id: 6, children: [] }, { id: 7 }],
    truncated: false,
  });

  // 101 rows are one more than the page of 100 that the tool asks for, so the tree is incomplete
  // and has to say so.
  const cut = await table.run('get_epic', { epic_id: '1' }, server => server.grow('epicRows', 101));
  expect(cut.answer).toMatchObject({ truncated: true });
  // Without the tree, the single detail request is enough, and the `features` key is absent rather
  // than empty.
  const bare = await table.run('get_epic', { epic_id: '1', include_tree: false });
  expect(bare.sent).toEqual([detail(1)]);
  expect(bare.answer).not.toHaveProperty('features');
});

test("planned dates are checked here, and those of a sprint's start by the server", async () => {
  const sprint = { project_id: '11', title: 'S3', start_date: '1 June' };
  // The empty `sent` proves that the input check stops the call. The message has to name the
  // field, so that the caller knows which date to correct.
  expect(await table.run('create_sprint', sprint)).toMatchObject({
    sent: [],
    error: expect.stringContaining('start_date') as string,
  });
  // `start_sprint` takes its dates as plain text, so "1 June" reaches the server unchanged. Only
  // the first request is compared, because a refused start is followed by a search for the running
  // sprint.
  const { sent } = await table.run('start_sprint', { sprint_id: '22', start_date: '1 June' });
  expect(sent[0]).toBe(`PATCH ${SPRINTS}/22/start {"start_date":"1 June"}`);
});
