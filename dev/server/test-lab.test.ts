/*
 * Drives the defects, scenarios and test cases of the v4 server over HTTP, as one signed-in
 * person. The server and the client are shared by all tests, and the reset before each test brings
 * back the same data, so the tests can rely on fixed numbers such as defect 31 and task 4. Most
 * checks write through one endpoint and read back through another. A refused call does not throw:
 * its status and its error text are part of the answer.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { signIn, type Client } from './client.js';
import type { Defect, Scenario, TestCase } from './records.js';
import { startStandIn, type StandIn } from './stand-in.js';

let server: StandIn;
let ann: Client;
beforeAll(async () => {
  // The server with fewer calls.
  server = await startStandIn({ kind: 'v4' });
  ann = await signIn(server);
});
beforeEach(() => server.reset());
afterAll(() => server.close());

const API = '/test-lab/api';
const defectsOf = async (task: number) =>
  (await ann.get<{ defects: Defect[] }>(`${API}/links/workitem-defects?workitem_id=${task}`)).data.defects;
/**
 * Without an id the endpoint files a new defect. With an id it changes that defect, and fields
 * that are left out keep their values.
 */
const save = async (fields: object) => (await ann.post<{ defect: Defect }>(`${API}/defects/save`, fields)).data.defect;
const link = (defect: number, target_id: number) =>
  ann.post(`${API}/links/add`, { entity_type: 'defect', entity_id: defect, target_type: 'workitem', target_id });

test('a defect is filed, linked to a task, commented on and fixed', async () => {
  const defect = await save({ project_id: 11, title: 'Blank page', severity: 'minor', expected: 'A map' });
  // The number is 2 because the project already has defect 1, which is also linked to task 4. The
  // priority was not sent, so it falls back to medium.
  expect(defect).toMatchObject({ defect_no: 2, status: 'new', severity: 'minor', priority: 'medium', case_id: null });
  // The same link is added twice, and the list below must still show the defect once.
  for (let time = 0; time < 2; time += 1) await link(defect.id, 4);
  expect((await defectsOf(4)).map(item => item.defect_no)).toEqual([1, 2]);
  const { id } = defect;
  await ann.post(`${API}/comments/add`, { entity_type: 'defect', entity_id: id, body: 'Again' });
  // An empty text is a value of its own: it clears what was expected, while the severity, which is
  // not sent, stays.
  expect(await save({ id, title: 'Blank map', expected: '' })).toMatchObject({
    title: 'Blank map',
    expected: '',
    severity: 'minor',
  });
  await ann.post(`${API}/defects/status`, { id, status: 'closed', resolution: 'fixed' });
  const { data } = await ann.get<{ defect: Defect; comments: object[]; links: object[] }>(`${API}/defects/detail/${id}`);
  expect(data).toMatchObject({
    defect: { status: 'closed', resolution: 'fixed' },
    comments: [{ body: 'Again' }],
    links: [{ target_id: 4 }],
  });
  // Opening a closed defect again has to clear its resolution. The new defect is at index 1
  // because the list runs by number, 1 and then 2.
  await ann.post(`${API}/defects/status`, { id, status: 'open' });
  expect((await defectsOf(4))[1]).toMatchObject({ status: 'open', resolution: null });
  server.refuse([6], 'This task is locked.');
  expect((await link(id, 6)).error).toBe('This task is locked.');
  // Deleting a task also takes its links away from the defects. The empty list shows too that the
  // refused link to task 6 was not kept.
  await ann.post('/scrum/api/tasks/bulk-delete', { task_ids: [4] });
  expect((await ann.get<{ links: object[] }>(`${API}/defects/detail/${id}`)).data.links).toEqual([]);
});

// Each row breaks one rule: an unknown choice, an empty or absent title, a comment of 8,001
// characters, or a step that has an expected result but no action.
test.each<[string, object]>([
  ['defects/save', { id: 31, severity: 'awful' }],
  ['defects/save', { id: 31, priority: 'critical' }],
  ['defects/save', { id: 31, title: '' }],
  ['defects/save', { project_id: 11 }],
  ['defects/status', { id: 31, status: 'reopened' }],
  ['defects/status', { id: 31, status: 'closed', resolution: 'done' }],
  ['comments/add', { entity_type: 'defect', entity_id: 31, body: 'x'.repeat(8001) }],
  ['scenarios/save', { project_id: 11, title: 'S', priority: 'urgent' }],
  ['cases/save', { project_id: 11, title: 'C', type: 'manual' }],
  ['cases/save', { project_id: 11, title: 'C', steps: [{ expected: 'nothing to do' }] }],
])('%s refuses %j', async (path, body) => {
  // The copy is needed because a change made in place to the stored object would otherwise appear
  // on both sides of the last comparison, which would then pass.
  const before = structuredClone(server.world.defects.need(31));
  expect(await ann.post(`${API}/${path}`, body)).toMatchObject({ status: 400, error: expect.stringMatching(/\.$/) });
  expect(server.world.defects.need(31)).toEqual(before);
});

test('a scenario has cases, and a case keeps its steps until they are replaced', async () => {
  const scenarios = async (search = '') =>
    (await ann.get<{ scenarios: Scenario[] }>(`${API}/scenarios?project_id=11&search=${search}`)).data.scenarios;
  const cases = async () => (await ann.get<{ cases: TestCase[] }>(`${API}/cases?project_id=11`)).data.cases;
  const saveCase = async (fields: object) => (await ann.post<{ case: TestCase }>(`${API}/cases/save`, fields)).data.case;
  await ann.post(`${API}/scenarios/save`, { project_id: 11, title: 'Sign in' });
  const steps = [
    { step: 'Open', expected: '' },
    { step: 'Enter', expected: 'Done' },
  ];
  const { id } = await saveCase({ project_id: 11, scenario_id: 1, title: 'Right password', type: 'smoke', steps });
  expect(await saveCase({ id, state: 'active' })).toMatchObject({ scenario_id: 1, type: 'smoke', state: 'active', steps });
  // The search ignores case, so SIGN finds "Sign in", and "out" finds nothing.
  expect([await scenarios('SIGN'), await scenarios('out')]).toMatchObject([[{ case_count: 1 }], []]);
  // The list leaves the steps out; they come with the answer to a save and with the detail.
  expect((await cases())[0]).not.toHaveProperty('steps');
  // New steps replace the whole list, so only "Enter" is left. An empty scenario_id takes the case
  // out of its scenario and is read back as null.
  expect((await saveCase({ id, steps: steps.slice(1), scenario_id: '' })).steps).toEqual(steps.slice(1));
  const { data } = await ann.get<{ case: TestCase }>(`${API}/cases/detail/${id}`);
  expect(data.case).toMatchObject({ scenario_id: null, steps: steps.slice(1) });
  await ann.post(`${API}/scenarios/delete/1`, {});
  await ann.post(`${API}/cases/delete/${id}`, {});
  expect([await scenarios(), await cases()]).toEqual([[], []]);
});

test('a task can have more defects than anybody reads', async () => {
  server.grow('defects', 45);
  const numbers = (await defectsOf(4)).map(defect => defect.defect_no);
  // The set drops duplicates, so 45 twice means that the list is neither cut short nor repeats a
  // defect.
  expect([numbers.length, new Set(numbers).size]).toEqual([45, 45]);
});
