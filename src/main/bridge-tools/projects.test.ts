import { expect, test } from 'vitest';
import type { StandIn } from '../../../dev/server/stand-in.js';
import { table, testCalls, type ToolCall } from '../../../dev/tool-table.js';

/**
 * Creating, patching and completing a project all use this address; the "action" in the body tells
 * them apart.
 */
const ACTION = 'POST /projects/api/projects/action';
/**
 * The page size is 500 whatever `limit` the agent passes: with a limit of 1, the tool still
 * reports a total of 2. Cases for another tab or a search derive their request from this one by
 * replacing "active".
 */
const LIST = 'GET /projects/api/projects?tab=active&page=1&pageLimit=500';
/**
 * Refuses the first `times` attempts. After one refusal WEBSI becomes WEBS2 and is accepted; after
 * three, the tool gives up and passes the server's error on.
 */
const takenShortName = (times: number) => (server: StandIn) =>
  server.fail({ path: '/projects/api/projects/action', times }, { status: 409, error: 'This short name is already in use.' });
/**
 * The whole body is compared as text, so the order of its fields counts. The name has lost the
 * spaces around it, and status 1 is sent if the agent names none.
 */
const created = (shortName: string) =>
  `${ACTION} {"action":"create","name":"Website","shortName":"${shortName}","description":"","status":1}`;
/**
 * One entry for all projects, one that is switched off, and one for each of two projects. Without
 * a project, only entry 1 is expected; with project 11, entries 1 and 3.
 */
const entries = [
  { id: 1, title: 'House style', body: 'Short words.', project_id: null, is_active: true },
  { id: 2, title: 'Old', body: '', project_id: null, is_active: false },
  { id: 3, title: 'Alpha runs on Node', body: '', project_id: 11, is_active: true },
  { id: 4, title: 'Beta does not', body: '', project_id: 12, is_active: true },
];
const withEntries = (server: StandIn) =>
  server.reply({ method: 'GET', path: '/ai-chat/api/context-entries' }, 200, { success: true, data: { entries } });
/**
 * The reply says success in both cases that use it, so the tool has to look for the saved `entry`
 * in the data. A list of entries there means that nothing was saved.
 */
const savedAs = (data: unknown) => (server: StandIn) =>
  server.reply({ method: 'POST', path: '/ai-chat/api/context-entries' }, 200, { success: true, data });

/**
 * Some filters never reach the server: "inactive" asks for the active tab, and a start date or an
 * owner is not in the request, so the tool sorts those projects out itself. A numeric id is looked
 * for among the active projects and then the completed ones, while a uniq_id is asked for
 * directly. An update to Completed takes two requests, first the patch and then the completion,
 * and an empty description counts as a change.
 */
const cases: ToolCall[] = [
  ['list_projects', { limit: 1 }, { sent: [LIST], answer: { items: [{ id: 11 }], total: 2, page: 1, limit: 1 } }],
  [
    'list_projects',
    { status: 'inactive' },
    { sent: [LIST], answer: { items: [{ id: 12, is_active: 0 }] } },
    server => void (server.world.projects.need(12).isActive = 0),
  ],
  [
    'list_projects',
    { status: 'completed' },
    { sent: ['GET /projects/api/projects?tab=completed&page=1&pageLimit=500'], answer: { items: [], total: 0 } },
  ],
  // A project without dates may be running at any time.
  [
    'search_projects',
    { q: 'a', start_date: '2999-01-01', owner_id: 8 },
    { sent: [LIST.replace('active', 'active&q=a')], answer: { items: [{ name: 'Beta', start_date: null }] } },
  ],
  [
    'get_project',
    { project_id: 'p-alpha' },
    {
      sent: ['GET /projects/api/project-charter?uniqId=p-alpha'],
      answer: { id: 11, methodology: 'Scrum', closed_tasks: 1, team: [{ id: 7, name: 'Ann Lee' }, { id: 8 }, { id: 9 }] },
    },
  ],
  [
    'get_project',
    { project_id: '99' },
    { sent: [LIST, LIST.replace('active', 'completed')], error: 'Project 99 was not found.' },
  ],
  [
    'create_project',
    { name: ' Website ' },
    {
      sent: [created('WEBSI'), created('WEBS2'), 'GET /scrum/api/projects/resolve?uniq_id=qd-project-13'],
      answer: { uniq_id: 'qd-project-13', id: 13, name: 'Website', short_name: 'WEBS2' },
    },
    takenShortName(1),
  ],
  [
    'create_project',
    { name: 'Website' },
    { sent: ['WEBSI', 'WEBS2', 'WEBS3'].map(created), error: 'This short name is already in use.' },
    takenShortName(3),
  ],
  // The project exists, so another try would create a second one.
  [
    'create_project',
    { name: 'Mobile app (new)', status: ' hold ' },
    {
      sent: [
        `${ACTION} {"action":"create","name":"Mobile app (new)","shortName":"MAN","description":"","status":2}`,
        'GET /scrum/api/projects/resolve?uniq_id=qd-project-13',
      ],
      answer: { uniq_id: 'qd-project-13', short_name: 'MAN' },
    },
    server => server.fail({ path: '/scrum/api/projects/resolve' }, { status: 500, error: 'Too short.' }),
  ],
  [
    'create_project',
    { name: 'x', status: 'Open' },
    { sent: [], error: 'Project status must be Started, Hold, Stack or Completed.' },
  ],
  [
    'update_project',
    { project_id: 11, description: '', start_date: '2026-01-02', status: 'Completed' },
    {
      sent: [
        `${ACTION} {"action":"patch","projectId":11,"description":"","startDate":"2026-01-02"}`,
        `${ACTION} {"action":"complete","projectId":11}`,
      ],
      answer: { project_id: 11, changed: ['description', 'startDate', 'status'] },
    },
  ],
  ['update_project', { project_id: 11 }, { sent: [], error: 'Nothing to change: pass at least one field.' }],
  ['get_project_context', {}, { sent: ['GET /ai-chat/api/context-entries'], answer: [{ id: 1, project_id: null }] }, withEntries],
  [
    'get_project_context',
    { project_id: '11' },
    { sent: ['GET /ai-chat/api/context-entries'], answer: [{ id: 1 }, { id: 3, project_id: 11 }] },
    withEntries,
  ],
  [
    'add_project_context',
    { title: 'a', body: 'b' },
    { sent: ['POST /ai-chat/api/context-entries {"title":"a","body":"b","project_id":null}'], answer: { id: 5, source: 'qd' } },
    savedAs({ entry: { id: 5 } }),
  ],
  [
    'add_project_context',
    { title: 'a', body: 'b', project_id: '11' },
    {
      sent: ['POST /ai-chat/api/context-entries {"title":"a","body":"b","project_id":11}'],
      error:
        'The server did not save the entry: a routing issue in its AI Chat plugin sends this request to the list action, so entries cannot be added yet.',
    },
    savedAs({ entries }),
  ],
  [
    'list_users',
    { page: 2 }, // the servers' pages have 50 people
    { sent: ['GET /users/api/members?page=2'], answer: { items: { length: 40 }, total: 90 } },
    ({ world: { people } }) => {
      // Fills the company up to 90 people, so the second page of 50 has the remaining 40. The loop
      // ends because each added copy counts as another person.
      while (people.size < 90) people.add(people.need(8));
    },
  ],
  ['get_user', { user_id: '9' }, { sent: ['GET /users/api/member-detail?user_id=9'], answer: { is_client: true, phone: null } }],
  [
    'get_user',
    { user_id: 'qd-person-8' },
    { sent: ['GET /users/api/member-detail?uniq_id=qd-person-8'], answer: { id: 8, projects: [{ id: 11 }, { id: 12 }] } },
  ],
  [
    'get_current_user',
    {},
    {
      sent: ['GET /settings/api/my-profile', 'GET /users/api/members?search=ann.lee@quorvel.test'],
      answer: { id: 7, name: 'Ann Lee', role: 'Admin', language: 'en' },
    },
  ],
];

testCalls(cases);

test('a user who is missing among the members still has a profile', async () => {
  const { answer } = await table.run('get_current_user', {}, s => s.fail({ path: '/users/api/members' }, { status: 500 }));
  // Compares all the field names, so it also shows that `id` and `role`, which the case above
  // expects, are left out and not given as empty.
  expect(Object.keys(answer as object)).toEqual(['name', 'email', 'timezone_id', 'language', 'time_format', 'source']);
  // Without an e-mail address there is nothing to search the members by.
  const withoutEmail = await table.run('get_current_user', {}, server =>
    server.reply({ path: '/settings/api/my-profile' }, 200, { success: true, data: { firstName: 'Ann', language: 'en' } }),
  );
  // The list in `sent` has to match in length too, so a second request would fail the test.
  expect(withoutEmail).toMatchObject({ sent: ['GET /settings/api/my-profile'], answer: { name: 'Ann', language: 'en' } });
});
