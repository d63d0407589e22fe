import { expect, test } from 'vitest';
import type { StandIn } from '../../../dev/server/stand-in.js';
import { table, testCalls, type ToolCall } from '../../../dev/tool-table.js';

const LAB = '/test-lab/api';
/**
 * Requests are compared as text with the body as JSON, so the order of the keys in an expected
 * body matters.
 */
const save = (what: string, body: object) => `POST ${LAB}/${what}/save ${JSON.stringify(body)}`;
/**
 * JSON.stringify leaves out undefined fields, so a status without a resolution is expected as a
 * body without that key.
 */
const status = (body: object) => `POST ${LAB}/defects/status ${JSON.stringify(body)}`;
/**
 * Written for defect 31 and task 4. The entry that creates a defect replaces 31 with 32, the id of
 * the new one.
 */
const link = `POST ${LAB}/links/add {"entity_type":"defect","entity_id":31,"target_type":"workitem","target_id":4}`;
/**
 * Expected together with an empty list of requests: an id such as "TC-1" or "BUG-12" is refused
 * before anything is sent.
 */
const notNumeric = (what: string) => `Pass the ${what}'s numeric id (returned when it was created or listed).`;

/**
 * The form in which steps are stored and sent. The tools show the same steps as description and
 * expected_result, with an id that is the position counted from 1.
 */
const [open, enter, check] = [
  { step: 'Open', expected: '' },
  { step: 'Enter', expected: 'A map' },
  { step: 'Check', expected: 'Done' },
];
/** Scenario 1 with test case 1 of three steps. */
function withCase({ world }: StandIn) {
  // Shared by the scenario and the test case, so both are titled "Sign in" and belong to project
  // 11.
  const fields = { title: 'Sign in', description: '', priority: 'high', state: 'active', project_id: 11, archived: false };
  world.scenarios.add(fields);
  // The scenario_id of 1 relies on the scenario having been added just before to a world that had
  // none.
  const more = { scenario_id: 1, type: 'smoke', preconditions: '', expected_result: '', steps: [open, enter, check] };
  world.cases.add({ ...fields, ...more });
}
const READ_CASE = `GET ${LAB}/cases/detail/1`;
/**
 * Steps have no request of their own. Changing one means reading the case and saving its whole
 * list again, so the expected body holds the untouched steps too.
 */
const saveSteps = (...steps: object[]) => [READ_CASE, save('cases', { id: 1, steps })];

/**
 * Answers name just the fields that an entry is about, and {} stands for a step that merely has to
 * be there. Several inputs are written loosely on purpose, to show how words are mapped: severity
 * " Moderate" is sent as major, priority "Normal" as medium and "urgent" as critical. Step ids "0"
 * and "4" lie just outside a case of three steps, so the case is read but nothing is saved.
 */
const cases: ToolCall[] = [
  [
    'create_defect',
    { project_id: 'p-alpha', title: 'Blank', severity: ' Moderate', priority: 'Normal', task_id: '4', test_case_id: '1' },
    {
      sent: [
        'GET /scrum/api/tasks/4/detail',
        'GET /scrum/api/projects/resolve?uniq_id=p-alpha',
        save('defects', { project_id: 11, case_id: 1, title: 'Blank', severity: 'major', priority: 'medium' }),
        link.replace('31', '32'),
      ],
      answer: { id: 32, defect_no: 'BUG-2', status: 'new', case_id: 1, task_id: 4 },
    },
    withCase,
  ],
  ['create_defect', { project_id: '11', title: 'x', test_case_id: 'TC-1' }, { sent: [], error: notNumeric('test case') }],
  // If the defect were filed all the same, the agent would file it again.
  [
    'create_defect',
    { project_id: '11', title: 'x', task_id: 'N/A' },
    { sent: ['GET /view/resolve/N%2FA'], error: 'Task not found.' },
  ],
  [
    'create_defect',
    { project_id: '11', title: 'x', task_id: '999' },
    { sent: ['GET /scrum/api/tasks/999/detail'], error: 'Task not found.' },
  ],
  [
    'get_defect',
    { defect_id: ' 31 ' },
    {
      sent: [`GET ${LAB}/defects/detail/31`],
      answer: { id: 31, defect_no: 'BUG-1', environment: 'Firefox on Windows 11', comments: [], links: [{ target_id: 4 }] },
    },
  ],
  ['get_defect', { defect_id: 'BUG-12' }, { sent: [], error: notNumeric('defect') }],
  [
    'update_defect',
    { defect_id: '31', expected: '', severity: 'Cosmetic' },
    {
      sent: [save('defects', { id: 31, expected: '', severity: 'trivial' })],
      answer: { severity: 'trivial', actual: 'The form comes back with "Session expired".' },
    },
  ],
  ...(
    [
      ['Reopened', undefined, 'open', undefined],
      ['In-Progress', undefined, 'in_progress', undefined],
      ['retested', undefined, 'verified', 'fixed'],
      ["WON'T FIX", undefined, 'rejected', 'works_as_designed'],
      ['closed', 'Cannot reproduce', 'closed', 'cannot_reproduce'],
    ] as const
  ).map(([word, reason, key, resolution]): (typeof cases)[number] => [
    'set_defect_status',
    { defect_id: '31', status: word, resolution: reason },
    { sent: [status({ id: 31, status: key, resolution })], answer: { id: 31, status: key, source: 'qd' } },
  ]),
  [
    'set_defect_status',
    { defect_id: '31', status: 'Needs  Info' },
    {
      sent: [status({ id: 31, status: 'needs_info' })],
      error: 'status must be one of new, open, in_progress, fixed, retest, verified, closed, rejected, duplicate.',
    },
  ],
  ['link_defect', { defect_id: '31' }, { sent: [], error: 'Give task_id, test_case_id or both.' }],
  [
    'link_defect',
    { defect_id: '31', task_id: '4', test_case_id: '1' },
    { sent: [link, save('defects', { id: 31, case_id: 1 })], answer: { id: 31, task_id: 4, case_id: 1 } },
    withCase,
  ],
  [
    'add_defect_comment',
    { defect_id: '31', body: 'Fails' },
    {
      sent: [`POST ${LAB}/comments/add {"entity_type":"defect","entity_id":31,"body":"Fails"}`],
      answer: { defect_id: 31, commented: true },
    },
  ],
  [
    'create_test_scenario',
    { project_id: '11', title: 'Pay', priority: 'urgent', state: 'In review' },
    {
      sent: [save('scenarios', { project_id: 11, title: 'Pay', priority: 'critical', state: 'in_review' })],
      answer: { id: 1, cases: 0 },
    },
  ],
  [
    'list_test_scenarios',
    { project_id: '11', search: 'sign' },
    { sent: [`GET ${LAB}/scenarios?project_id=11&search=sign`], answer: [{ id: 1, title: 'Sign in', cases: 1 }] },
    withCase,
  ],
  [
    'update_test_scenario',
    { scenario_id: '1', title: 'Log in' },
    { sent: [save('scenarios', { id: 1, title: 'Log in' })], answer: { title: 'Log in', state: 'active' } },
    withCase,
  ],
  [
    'delete_test_scenario',
    { scenario_id: '1' },
    { sent: [`POST ${LAB}/scenarios/delete/1`], answer: { deleted: true } },
    withCase,
  ],
  [
    'create_test_case',
    { project_id: '11', title: 'Pay', scenario_id: '1', steps: [{ description: 'Open' }], type: 'API', priority: 'normal' },
    {
      sent: [
        save('cases', {
          project_id: 11,
          title: 'Pay',
          priority: 'medium',
          type: 'api',
          steps: [open],
          scenario_id: 1,
        }),
      ],
      answer: { id: 2, scenario_id: 1, steps: [{ id: 1, description: 'Open', expected_result: '' }] },
    },
    withCase,
  ],
  [
    'list_test_cases',
    { project_id: '11' },
    { sent: [`GET ${LAB}/cases?project_id=11`], answer: [{ id: 1, type: 'smoke' }] },
    withCase,
  ],
  ['get_test_case', { test_case_id: '1' }, { sent: [READ_CASE], answer: { steps: [{}, { id: 2 }, {}] } }, withCase],
  [
    'update_test_case',
    { test_case_id: '1', state: 'Deprecated' },
    { sent: [save('cases', { id: 1, state: 'deprecated' })], answer: { state: 'deprecated', steps: [{}, {}, {}] } },
    withCase,
  ],
  ['delete_test_case', { test_case_id: '1' }, { sent: [`POST ${LAB}/cases/delete/1`], answer: { deleted: true } }, withCase],
  [
    'create_test_step',
    { test_case_id: '1', description: 'Leave' },
    {
      sent: saveSteps(open, enter, check, { step: 'Leave', expected: '' }),
      answer: { test_case_id: 1, step: { id: 4, description: 'Leave', expected_result: '' } },
    },
    withCase,
  ],
  [
    'create_test_step',
    { test_case_id: '1', description: 'Open' },
    { sent: saveSteps(open) },
    server => {
      // The case must exist before its steps can be set to null. A null list has to count as
      // empty, so the save is expected to hold the new step alone.
      withCase(server);
      Object.assign(server.world.cases.need(1), { steps: null });
    },
  ],
  ['list_test_steps', { test_case_id: '1' }, { sent: [READ_CASE], answer: [{}, { expected_result: 'A map' }, {}] }, withCase],
  [
    'update_test_step',
    { test_case_id: '1', step_id: '2', expected_result: '' },
    { sent: saveSteps(open, { step: 'Enter', expected: '' }, check), answer: { test_case_id: 1, steps: [{}, {}, {}] } },
    withCase,
  ],
  ...['0', '4'].map((step_id): (typeof cases)[number] => [
    'update_test_step',
    { test_case_id: '1', step_id, description: 'x' },
    { sent: [READ_CASE], error: `Test case 1 has 3 steps; step ${step_id} does not exist.` },
    withCase,
  ]),
  [
    'delete_test_step',
    { test_case_id: '1', step_id: '1' },
    {
      sent: saveSteps(enter, check),
      answer: {
        steps: [
          { id: 1, description: 'Enter' },
          { id: 2, description: 'Check' },
        ],
      },
    },
    withCase,
  ],
];

testCalls(cases);

test('a long title of a defect is cut', async () => {
  // 600 characters go in and 500 must come back, so a long title is shortened rather than refused.
  const { answer } = await table.run('update_defect', { defect_id: '31', title: 'x'.repeat(600) });
  expect(answer).toMatchObject({ title: 'x'.repeat(500) });
});

test('of many defects the first 30 are read in full, as far as they can be', async () => {
  const { sent, answer } = await table.run('list_task_defects', { task_id: 'qd-task-4' }, server => {
    // Gives the task more defects than the 30 that are read in full, so that the limit shows.
    server.grow('defects', 45);
    // Defect 31 is BUG-1, the first of the list. Its failed read must not fail the whole call.
    server.fail({ path: `${LAB}/defects/detail/31` }, { status: 500 });
  });
  // The failed read counts among the 30, as its request was sent too.
  expect(sent.filter(line => line.includes('/defects/detail/'))).toHaveLength(30);
  // The index starts at 0 and the defect numbers at 1, hence BUG-1 to BUG-45.
  const numbers = Array.from({ length: 45 }, (_, i) => ({ defect_no: `BUG-${i + 1}` }));
  // toMatchObject also compares the length of arrays, so all 45 defects must be listed in this
  // order, including BUG-1 and the 15 that were not read in full.
  expect(answer).toMatchObject(numbers);
});
