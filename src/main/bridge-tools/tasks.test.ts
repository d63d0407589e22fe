import { expect, test, vi } from 'vitest';
import type { StandIn } from '../../../dev/server/stand-in.js';
import { table, testCalls, type ToolCall } from '../../../dev/tool-table.js';
import type { ServerRequest, ToolClient } from './client.js';
import { findTasks } from './task-search.js';

/**
 * Expected lines append the task id and the part of the task to this path, so a changed route is
 * corrected here once.
 */
const TASK = '/scrum/api/tasks';
/**
 * The detail of task 4. Where it stands first, the tool needs the current state before it can
 * write; where it stands last, the task is read again after the change.
 */
const READ = `GET ${TASK}/4/detail`;
/**
 * Parameters are compared as text, so their order counts. It follows the query objects of the
 * search: the two fixed ones, then the filters, then `project_id`, which is added for each
 * project. Filters that are undefined do not appear, and values are written unencoded, as in
 * `quick_filter=Assigned to me`.
 */
const backlog = (rest: string) => `GET /scrum/api/backlog?group_by=none&page_size=100&${rest}`;
/**
 * Two requests, active projects before completed ones. They are expected wherever a tool has to
 * find out the projects itself: a list without `project_id`, or a key such as `al p-9`, whose
 * project must be found by its short name.
 */
const PROJECTS = ['active', 'completed'].map(tab => `GET /projects/api/projects?tab=${tab}&page=1&pageLimit=500`);

/**
 * A row holds the tool, its arguments, what is expected, and optionally a change to the server. An
 * empty `sent` is an expectation, too: the arguments must be refused before any request. So
 * `status: 'done'` fails before a project is looked up, because `findTasks` translates the status
 * first. Answers name just the fields that matter to the row. Rows with `expect.any(Array)` leave
 * the requests open and check the outcome alone.
 */
const cases: ToolCall[] = [
  [
    'list_tasks',
    { status: 'closed', user_id: 8 },
    {
      sent: [...PROJECTS, backlog('assignee=8&project_id=11'), backlog('assignee=8&project_id=12')],
      answer: { items: [{ id: 8, key: '#8', project_id: 11, status: 'Done' }], total: 1 },
    },
    server => void (server.world.tasks.need(8).assign_to = 8),
  ],
  [
    'list_tasks_v2',
    { project_id: '11', mine: true, status: ' Pending,in_progress' },
    {
      sent: [backlog('quick_filter=Assigned to me&hide_closed=1&project_id=11')],
      answer: { items: [{ id: 4 }, { id: 6 }, { id: 7 }] },
    },
  ],
  [
    'search_tasks',
    { q: 'login', project_id: '11', priority: 'urgent' },
    {
      sent: [backlog('search=login&priority=0&project_id=11')],
      answer: { items: [{ id: 4, priority: 'high', estimated_hours: 1.5 }] },
    },
  ],
  // A task's number within the project is the id of another task.
  [
    'search_tasks',
    { q: ' al p-9 ', status: 'closed' },
    {
      // The open tasks are read first.
      sent: [...PROJECTS, backlog('include_features=1&hide_closed=1&project_id=11'), backlog('include_features=1&project_id=11')],
      answer: { items: [{ id: 1001, key: '#9' }], total: 1 },
    },
    server => {
      // Yields a task with number 9 but id 1001. As the two differ, a search that took the number
      // for an id could not give the expected answer.
      server.grow('tasks', 9);
      // Status 3 is Done, so the pass with `hide_closed=1` finds nothing and the second pass,
      // without it, is needed. That is why two backlog requests are expected.
      server.world.tasks.need(1001).custom_status_id = 3;
      // A short name may contain a space. The query ` al p-9 ` is trimmed and split at its last
      // hyphen into `al p` and `9`, and the name is compared without regard to case.
      server.world.projects.need(11).shortName = 'AL P';
    },
  ],
  [
    'search_tasks',
    { q: '#2', project_id: '11' },
    { sent: [backlog('include_features=1&hide_closed=1&project_id=11')], answer: { items: [{ key: '#2', type: 'feat' }] } },
  ],
  [
    'search_tasks',
    { q: '#9' },
    { sent: [], error: '#9 is a number within a project. Pass project_id, too, or the whole key, such as ALP-412.' },
  ],
  [
    'search_tasks',
    { q: 'UTF-8' },
    { sent: expect.any(Array) as string[], answer: { items: [{ title: 'UTF-8 names' }] } },
    s => void (s.world.tasks.need(7).title = 'UTF-8 names'),
  ],
  [
    'search_tasks',
    { status: 'done' },
    {
      sent: [],
      error: 'Unknown status "done". Use pending, new, open, in_progress, started, completed, closed, resolved, cancelled.',
    },
  ],
  [
    'get_task',
    { task_id: ' qd-task-4 ' },
    {
      sent: ['GET /view/resolve/qd-task-4', READ],
      answer: {
        key: '#4',
        project: { id: 11, uniq_id: 'p-alpha', name: 'Alpha' },
        parent: { id: 3, key: '#3' },
        subtasks: [{ id: 5, key: '#5', status: 'New' }],
        dependencies: [{ type: 'FS', task_id: 6, key: '#6' }],
        links: [],
        comment_count: 2,
        recent_comments: [{ id: 2, author: 'Ann Lee' }, { id: 1 }],
        attachment_count: 1,
        recent_attachments: [{ name: 'login-form.png' }],
      },
    },
  ],
  ['get_task', { task_id: '..' }, { sent: [], error: '".." is not a task id.' }],
  [
    'add_task_comment',
    { task_id: '#12', body: 'Done' },
    { sent: [], error: "#12 is a number within a project, and no id. Find a task's id with search_tasks." },
  ],
  ['get_task', { task_id: '' }, { sent: [], error: 'A task id is required.' }],
  [
    'create_task',
    { project_id: '11', title: ' New ', priority: 'high', estimated_hours: 1.5, story_points: 0 },
    {
      sent: [
        `POST ${TASK} {"project_id":11,"title":"New","description":"","priority":"0","estimated_hours":1.5,"story_point":0}`,
      ],
      answer: { title: 'New', project_id: 11, estimated_hours: 1.5 },
    },
  ],
  // Beta has no default type. Epics, stories and features do not stand in for it.
  [
    'create_task',
    { project_id: '12', title: 'New' },
    {
      sent: [
        `POST ${TASK} {"project_id":12,"title":"New","description":""}`,
        'GET /scrum/api/types?project_id=12',
        `POST ${TASK} {"project_id":12,"title":"New","description":"","type_id":2}`,
      ],
      answer: { type: 'dev' },
    },
  ],
  [
    'create_task',
    { project_id: '12', title: 'New' },
    {
      sent: [`POST ${TASK} {"project_id":12,"title":"New","description":""}`, 'GET /scrum/api/types?project_id=12'],
      error: 'This project has no task types to create a task with.',
    },
    server => {
      // The three types are all named Task, and one short name is in capitals. If the tool chose
      // by name, or compared short names with case, it would take one of them and send a second
      // POST; expected is the error, with no further request.
      const data = ['EP', 'sto', 'feat'].map((short_name, id) => ({ id, name: 'Task', short_name }));
      server.reply({ path: '/scrum/api/types' }, 200, { success: true, data });
    },
  ],
  [
    'update_task',
    {
      task_id: '4',
      title: ' T ',
      description: '',
      priority: 'low',
      assigned_to: 8,
      due_date: '',
      estimated_hours: 0.25,
      story_points: 0,
      type_id: 1,
      epic_id: 0,
      feature_id: 2,
    },
    {
      sent: [
        READ,
        `PATCH ${TASK}/4/title {"title":"T"}`,
        `PATCH ${TASK}/4/description {"description":"","description_format":"html"}`,
        `PATCH ${TASK}/4/priority {"priority":2}`,
        `PATCH ${TASK}/4/assignee {"assign_to":8}`,
        `PATCH ${TASK}/4/due-date {"due_date":""}`,
        `PATCH ${TASK}/4/estimate {"estimated_hours":"0:15"}`,
        `PATCH ${TASK}/4/story-point {"story_point":0}`,
        `PATCH ${TASK}/4/type {"type_id":1}`,
        `PATCH ${TASK}/4/epic {"epic_id":null}`,
        `PATCH ${TASK}/4/feature {"feature_id":2}`,
        READ,
      ],
      answer: {
        title: 'T',
        due_date: null,
        changed: [
          ...['title', 'description', 'priority', 'assignee', 'due date', 'estimate', 'story points', 'type', 'epic', 'feature'],
        ],
      },
    },
  ],
  // Agents do not see pictures, so their new text must not delete them.
  [
    'update_task',
    { task_id: '4', description: '## New\n\n`a < b`' },
    {
      sent: [
        READ,
        `PATCH ${TASK}/4/description ${JSON.stringify({
          description: '<h2>New</h2><p><code>a &lt; b</code></p><p><img alt="A &gt; B" src="/a.png"></p>',
          description_format: 'html',
        })}`,
        READ,
      ],
    },
    server => void (server.world.tasks.need(4).message = '<p>Old <img alt="A > B" src="/a.png"></p>'),
  ],
  ...[
    ['- Close \\<b>a\\</b>\n- **b**', '<ul><li>Close &lt;b&gt;a&lt;/b&gt;</li><li><b>b</b></li></ul>'],
    ['<p>New</p>', '<p>New</p>'],
    ['<strong>New</strong><p>a</p>', '<strong>New</strong><p>a</p>'],
    ['a\n<details><summary>b</summary>c</details>', '<p>a</p><p>b</p><p>c</p>'],
  ].map(([description, saved]): ToolCall => [
    'update_task',
    { task_id: '4', description },
    { sent: [READ, `PATCH ${TASK}/4/description ${JSON.stringify({ description: saved, description_format: 'html' })}`, READ] },
    server => void (server.world.tasks.need(4).message = '<ul><li>Open &lt;b&gt;a&lt;/b&gt;</li><li><b>b</b></li></ul>'),
  ]),
  [
    'update_task',
    { task_id: '4', description: 'New' },
    { sent: [READ, `PATCH ${TASK}/4/description {"description":"New","description_format":"html"}`, READ] },
    server => void (server.world.tasks.need(4).message = 'Close `<img src="/a.png">`'),
  ],
  [
    'update_task',
    { task_id: '4', status: 'In_Review' },
    { sent: [READ, 'GET /scrum/api/statuses?project_id=11'], error: 'Unknown status "In_Review". Available: New, Doing, Done' },
  ],
  [
    'update_task',
    { task_id: '4', status: 'nonsense', custom_status_id: 3 },
    { sent: [`PATCH ${TASK}/4/status {"custom_status_id":3}`, READ], answer: { status: 'Done', changed: ['status'] } },
  ],
  ['update_task', { task_id: '4' }, { sent: [], error: 'Nothing to change: pass at least one field.' }],
  [
    'create_subtask',
    { parent_task_id: '4', title: 'Sub', description: 'd', estimated_hours: 1.5, story_point: 2 },
    {
      sent: [
        `POST ${TASK}/4/subtask {"title":"Sub","story_point":2,"estimated_hours":5400}`,
        `PATCH ${TASK}/1001/description {"description":"d","description_format":"html"}`,
        `GET ${TASK}/1001/detail`,
      ],
      answer: { parent_task_id: 4, story_points: 2, epic_id: 1 },
    },
  ],
  [
    'list_task_statuses',
    { project_id: '11' },
    { sent: ['GET /scrum/api/statuses?project_id=11'], answer: [{ name: 'New', status_master_id: 1 }, { id: 2 }, { id: 3 }] },
  ],
  [
    'list_task_types',
    {},
    {
      sent: [...PROJECTS, 'GET /scrum/api/types?project_id=11'],
      answer: [{ short_name: 'bug', project_specific: false }, { id: 2 }, { id: 13 }, { id: 14 }, { id: 15 }],
    },
  ],
  [
    'add_task_comment',
    { task_id: '4', body: 'Done <b>now</b>' },
    {
      sent: [`POST ${TASK}/4/comments {"body":"Done <b>now</b>","mention_ids":[]}`],
      answer: { author: 'Ann Lee', body: 'Done **now**' },
    },
  ],
  [
    'add_task_comment',
    { task_id: '4', body: '> Is it slow?\nYes.\n1. a\nb\n2. c\n\n[Owner]: Ann\n`> x\ny`' },
    {
      sent: [expect.stringContaining(`POST ${TASK}/4/comments`)],
      answer: { body: '> Is it slow?\n\nYes.\n1. a\nb\n2. c\n\n\\[Owner]: Ann\n`> x\ny`' }, // each line is shown, and in its place
    },
  ],
  ['get_task_comment', { task_id: '4', comment_id: 99 }, { sent: [READ], error: 'Comment 99 was not found on this task.' }],
  [
    'update_task_comment',
    { task_id: '4', comment_id: 2, body: 'New' },
    { sent: [READ, `PATCH ${TASK}/4/comments/2 {"body":"New"}`], answer: { id: 2, body: 'New' } },
  ],
  [
    'update_task_comment',
    { task_id: '4', comment_id: 2, body: 'Now @Bo' },
    {
      sent: [
        READ,
        `PATCH ${TASK}/4/comments/2 ${JSON.stringify({ body: '<p>Now <span data-user="8">@Bo</span></p><p><img src="/a.png"></p>' })}`,
      ],
    },
    server => void (server.world.comments.need(2).body = '<p>Not <span data-user="8">@Bo</span><img src="/a.png"></p>'),
  ],
  [
    'list_task_comments',
    { task_id: '4', limit: 1 },
    { sent: [READ], answer: { items: [{ id: 2 }], total: 2, page: 1, limit: 1 } },
  ],
  [
    'list_task_attachments',
    { task_id: '4', limit: 80 },
    { sent: [`GET ${TASK}/4/files?page=1&limit=50`], answer: { items: [{ id: 1, name: 'login-form.png' }], total: 1 } },
  ],
  // Only the fields of a file that agents need, whatever the server sends.
  [
    'list_task_attachments',
    { task_id: '4' },
    {
      sent: [`GET ${TASK}/4/files?page=1&limit=20`],
      answer: { items: [{ name: 'x'.repeat(200), source: 'qd' }], total: 1, page: 1, limit: 1 },
    },
    server => {
      // The name is longer than what agents get: 300 characters go in and 200 are expected back.
      // The reply has no total either, so the expected `total: 1` has to come from the items
      // themselves.
      const items = [{ name: 'x'.repeat(300), url: '', comment_id: null, thumbnail: 'data:,' }];
      server.reply({ path: `${TASK}/4/files` }, 200, { success: true, data: { items } });
    },
  ],
  [
    'add_task_dependency',
    { task_id: '7', depends_on_task_id: '4', type: ' Start-to-Start' },
    { sent: [`POST ${TASK}/7/dependencies {"targetTaskId":4,"type":"SS"}`], answer: { task_id: 4, type: 'SS' } },
  ],
  [
    'add_task_dependency',
    { task_id: '7', depends_on_task_id: '4', type: 'later' },
    { sent: [], error: 'Use finish-to-start, start-to-start, finish-to-finish or start-to-finish.' },
  ],
  [
    'update_task_dependency',
    { task_id: '4', depends_on_task_id: '7', type: 'ff' },
    { sent: [READ], error: 'Task 4 does not depend on 7.' },
  ],
  [
    'update_task_dependency',
    { task_id: '4', depends_on_task_id: '6', type: 'ff' },
    {
      sent: [
        READ,
        `DELETE ${TASK}/4/dependencies/6`,
        `POST ${TASK}/4/dependencies {"targetTaskId":6,"type":"FF"}`,
        `POST ${TASK}/4/dependencies {"targetTaskId":6,"type":"FS"}`,
      ],
      error: 'Not this one. The previous one was kept.',
    },
    server => server.fail({ method: 'POST', path: `${TASK}/4/dependencies`, times: 1 }, { status: 400, error: 'Not this one.' }),
  ],
  [
    'update_task_dependency',
    { task_id: '4', depends_on_task_id: '6', type: 'ff' },
    { sent: expect.any(Array) as string[], error: 'No. The previous one could not be restored; add it again.' },
    server => server.fail({ method: 'POST', path: `${TASK}/4/dependencies` }, { status: 400, error: 'No.' }),
  ],
  [
    'update_task_dependency',
    { task_id: '4', depends_on_task_id: '6', type: 'ff' },
    {
      sent: [READ, `DELETE ${TASK}/4/dependencies/6`, `POST ${TASK}/4/dependencies {"targetTaskId":6,"type":"FF"}`],
      error: expect.stringMatching(/Some or all of this may be done already/) as string,
    },
    server => server.fail({ method: 'POST', path: `${TASK}/4/dependencies`, times: 1 }, 'drop'),
  ],
  ['list_task_dependencies', { task_id: '4' }, { sent: [READ], answer: { dependencies: [{ type: 'FS', key: '#6' }] } }],
  [
    'add_task_link',
    { task_id: '4', target_task_id: '7' },
    { sent: [`POST ${TASK}/4/links {"targetTaskId":7}`], answer: { task_id: 7, type: 'related-to' } },
  ],
  [
    'update_task_link',
    { task_id: '4', link_id: 5, relation: 'blocks' },
    { sent: [READ], error: 'Link 5 was not found on this task.' },
  ],
  ['list_task_links', { task_id: '4' }, { sent: [READ], answer: { links: [] } }],
];

// Must stay below the array, which has to be complete when it is passed on. A new row needs no
// test of its own.
testCalls(cases);

// The start date goes out in a PUT to the task itself, while the title and status have a PATCH of
// their own. Hence the detail is read just before the PUT, and the fields nobody asked to change
// are compared afterwards.
test('a new start date keeps every other field, and comes before the status', async () => {
  // Taken through `get_task` before the update, so that old and new values are compared in the
  // form agents see.
  const before = (await table.run('get_task', { task_id: '4' })).answer as Record<string, unknown>;
  const args = { task_id: '4', title: 'New title', start_date: '2026-01-02', status: 'done' };
  const { sent, answer } = await table.run('update_task', args);
  // Keeps the method and path and drops the body: `PATCH /scrum/api/tasks/4/title {"title":"New
  // title"}` becomes `PATCH /scrum/api/tasks/4/title`. What the PUT contains is therefore checked
  // by its effect, in the fields below.
  expect(sent.map(line => line.split(' ').slice(0, 2).join(' '))).toEqual([
    ...[`PATCH ${TASK}/4/title`, READ, `PUT ${TASK}/4`, READ, 'GET /scrum/api/statuses?project_id=11'],
    ...[`PATCH ${TASK}/4/status`, READ],
  ]);
  // The status was asked for as `done`; the project's own status is called Done and has id 3, so
  // both the name and the id must have been looked up.
  const changed = { title: 'New title', start_date: '2026-01-02', status: 'Done', custom_status_id: 3 };
  // None of these are among the arguments. A field that the PUT could lose belongs in this list.
  const fields = ['priority', 'type', 'assigned_to', 'due_date', 'estimated_hours', 'story_points', 'epic_id', 'feature_id'];
  expect(answer).toMatchObject({ ...changed, changed: ['title', 'start date', 'status'] });
  for (const field of fields) expect(answer).toHaveProperty(field, before[field]);
});

// A relation is changed by deleting the link and adding it anew, so the target has to be known
// before the DELETE. It comes from the detail of the task.
test('a link gets its new relation, or keeps the old one if the server refuses', async () => {
  const link = (server: StandIn) => {
    // `task_id` is the other end of the link. It has to return as `targetTaskId` 7 in the POST, as
    // the caller passes just the link's id, 5.
    const taskLinks = [{ id: 5, type: 'blocks', task_id: 7, case_no: 7, title: 'x' }];
    server.reply({ path: `${TASK}/4/detail` }, 200, { success: true, data: { id: 4, taskLinks } });
    server.reply({ method: 'DELETE', path: `${TASK}/4/links/5` }, 200, { success: true });
  };
  const { sent, answer } = await table.run('update_task_link', { task_id: '4', link_id: 5, relation: 'related-to' }, link);
  // The first request is left out: it is the read that looks up link 5. The order of the other two
  // matters, since the old link is removed before the new one is added.
  expect(sent.slice(1)).toEqual([`DELETE ${TASK}/4/links/5`, `POST ${TASK}/4/links {"targetTaskId":7,"type":"related-to"}`]);
  expect(answer).toMatchObject({ type: 'related-to' });
});

// Page 3 of 20 tasks needs 60, and the search reads on until it has `enough`, here 3 * 20 + 100 =
// 160. After the first 100 it goes on, and at 200 it stops, although the project has 400.
test('long lists are read in pages, as far as the asked page needs', async () => {
  const { sent, answer } = await table.run('list_tasks', { project_id: '11', page: 3 }, s => s.grow('tasks', 400));
  // The first request carries no offset, hence undefined. The second continues after the 100 rows
  // already read.
  expect(sent.map(line => /offsets\[all\]=(\d+)/.exec(line)?.[1])).toEqual([undefined, '100']);
  const note = 'There are more tasks than this total counts. Ask for further pages, or filter more.';
  // The total is what was read, 200, not the 400 that exist. The note tells the agent so, and it
  // appears because the server still had more when reading stopped.
  expect(answer).toMatchObject({ total: 200, page: 3, limit: 20, items: { length: 20 }, note });
});

// Each row gives the status asked for, the status id of the first 390 tasks, and the number of
// requests. For open tasks, `hide_closed=1` makes the server drop those 390, so one page is
// enough. It has no such filter for closed ones: all 400 rows are read, 100 at a time, and sorted
// out here, which takes four requests.
test.each([
  ['open', 3, 1], // the server leaves out the closed ones
  ['closed', 2, 4],
])('the last ten tasks of 400 are found by being %s', async (status, others, calls) => {
  const { sent, answer } = await table.run('list_tasks', { project_id: '11', status }, server => {
    server.grow('tasks', 400);
    // `5 - others` swaps the ids 2 and 3, Doing and Done. With `others` 3 the last ten are open,
    // with 2 they are closed.
    for (const task of server.world.tasks) task.custom_status_id = task.case_no > 390 ? 5 - others : others;
  });
  expect(sent).toHaveLength(calls);
  expect(answer).toMatchObject({ items: { length: 10 }, total: 10 });
  // The project was read to its end in both cases, so the total is complete. A note would mean
  // that the search stopped early, for instance by counting matches instead of rows read as its
  // offset.
  expect(answer).not.toHaveProperty('note');
});

test('without a project, 25 projects are searched and the answer says so', async () => {
  const { sent, answer } = await table.run('list_tasks', {}, s => s.grow('projects', 30));
  // The requests for the list of projects are left out of the count. What remains is one page for
  // each project searched, and the limit of 25 cuts off the last five.
  expect(sent.filter(line => line.includes('/backlog'))).toHaveLength(25);
  expect(answer).toMatchObject({
    note: 'Searched the first 25 of your 30 projects; the total covers only those. Pass project_id to search another project.',
  });
});

test('a search of slow projects ends before its agent gives up, and says how far it came', async () => {
  // Just the date is faked, so it moves only when the client below moves it. Timers stay real and
  // cannot be what ends the search, as each answer is there at once.
  vi.useFakeTimers({ toFake: ['Date'] });
  const client = {
    projects: async () => [{ id: 11 }, { id: 12 }, { id: 13 }],
    projectId: async () => 11,
    api: async ({ query }: ServerRequest) => {
      // Each request takes 30 seconds by this clock, against a limit of 40 for beginning another.
      // The second one starts at 30 and ends at 60, and no third follows.
      vi.setSystemTime(Date.now() + 30_000);
      // More pages are reported just while closed tasks are hidden. A plain search thus reads one
      // page of each project, whereas the search for #9 is still in its first pass, with pages
      // unread, when time runs out.
      return { tasksByGroup: { all: [{ id: 4, case_no: 4 }] }, hasMore: { all: query?.['hide_closed'] === 1 } };
    },
  } as unknown as ToolClient;
  const answer = await findTasks(client, {});
  // The error becomes text instead of being thrown, so the real clock is restored before anything
  // is expected.
  const numbered = await findTasks(client, { q: '#9', project_id: '11' }).catch(String);
  vi.useRealTimers();
  // One task each from projects 11 and 12. Project 13 is never begun, because the clock stands at
  // 60 seconds by then.
  expect(answer).toMatchObject({ total: 2, note: expect.stringContaining('the first 2 of your 3 projects') as string });
  expect(numbered).toBe('Error: The server took too long to respond.'); // not that there is no such task
});

test('if some projects do not answer, a search lacks only their tasks', async () => {
  // Here timers are faked along with the date, since a request without an answer can be ended by
  // nothing but a timer.
  vi.useFakeTimers();
  // Never settles, so a search can finish only through its own time limits.
  const silence = new Promise<never>(() => {});
  const projects = [{ id: 11 }, { id: 12 }, { id: 13 }];
  // Without `hasMore`, a project counts as read after this one page.
  const rows = { tasksByGroup: { all: [{ id: 4, case_no: 4 }] } };
  // The reply depends on the project alone. Its id arrives as a number, so the comparisons with 11
  // below are strict.
  const clientWhere = (answers: (project: unknown) => unknown) =>
    ({ projects: async () => projects, api: async ({ query }: ServerRequest) => answers(query?.['project_id']) }) as ToolClient;
  const search = async (client: ToolClient) => {
    // The `catch` is attached before time moves on. The error can occur while the clock is being
    // advanced, and would otherwise be an unhandled rejection.
    const answer = findTasks(client, {}).catch(String);
    // The async form lets promises continue between timers. The search needs that: it begins the
    // next project after waiting 5 seconds for a silent one.
    await vi.advanceTimersByTimeAsync(59_000); // after that, an agent gives up
    // An answer that is already there wins the race. If the search were still waiting, the result
    // would be `nothing` and the test would fail instead of hanging.
    return Promise.race([answer, 'nothing']);
  };
  // The searches run one after the other on the same clock. Each measures from its own start, so
  // the 59 seconds spent by the one before do not count.
  const answers = [
    await search(clientWhere(project => (project === 11 ? rows : silence))),
    await search(clientWhere(project => (project === 11 ? silence : rows))),
    await search(clientWhere(() => silence)),
  ];
  vi.useRealTimers();
  const missing = (ids: string) =>
    `Not all projects answered, so tasks of ${ids} may be missing: The server took too long to respond.`;
  // A silent project is given up 50 seconds after the search began: 40 for the scan and 10 for the
  // last answer. In the first case 12 and 13 start at 0 and 5 seconds and both fail at 50. In the
  // second, 11 delays the others by 5 seconds and costs just its own task. In the third nothing
  // was found and every project failed, so the error itself is thrown instead of an empty list.
  expect(answers).toEqual([
    expect.objectContaining({ total: 1, note: missing('12, 13') }),
    expect.objectContaining({ total: 2, note: missing('11') }),
    'Error: The server took too long to respond.',
  ]);
});

test('a long description and many comments are previewed, and one comment is read whole', async () => {
  const long = 'x'.repeat(5000);
  const prepare = (server: StandIn) => {
    // 25,000 characters, which is beyond the 20,000 that a description may show.
    server.world.tasks.need(4).message = long.repeat(5);
    // Ten comments join the two that task 4 has, and get the ids 3 to 12. All have the same time,
    // so the time cannot decide their order among themselves.
    for (let n = 3; n <= 12; n++)
      server.world.comments.add({ task_id: 4, user_id: 7, body: long, created: '2026-01-01T00:00:00.000Z' });
  };
  const task = (await table.run('get_task', { task_id: '4' }, prepare)).answer as {
    recent_comments: { id: number; body: string }[];
  };
  expect(task).toMatchObject({ comment_count: 12, description: `${'x'.repeat(20_000)}...` });
  const preview = `${'x'.repeat(4000)}...`;
  // Five comments are shown, the highest id first, each cut from 5000 to 4000 characters with
  // three dots added.
  expect(task.recent_comments.map(c => [c.id, c.body])).toEqual([12, 11, 10, 9, 8].map(id => [id, preview]));
  const comment = (await table.run('get_task_comment', { task_id: '4', comment_id: 12 }, prepare)).answer;
  // Read by its id, the comment comes back with all 5000 characters, so an agent can get what the
  // preview cuts off.
  expect(comment).toMatchObject({ body: long });
});
