// The tools with servers that answer late, wrongly or not at all, and with agents that call at the same time.
import { rm } from 'node:fs/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { connectAgent, openBridge, type Agent } from '../../../dev/bridge.js';
import type { Failure, Rule } from '../../../dev/server/core/rules.js';
import { desktop, v4 } from '../../../dev/server/both-servers.js';
import type { StandIn } from '../../../dev/server/stand-in.js';

let agent: Agent;
let userData: string;

beforeEach(async () => {
  const opened = await openBridge(desktop.url, v4.url);
  userData = opened.userData;
  await opened.bridge.startBridge();
  const { mcpUrl, token } = opened.bridge.bridgeInfo()!;
  agent = await connectAgent(mcpUrl, { Authorization: `Bearer ${token}` });
  // Cleared last, so that requests made while opening and connecting do not count as the test's
  // own.
  desktop.clearLog();
  v4.clearLog();
});
afterEach(async () => {
  await agent.client.close();
  await rm(userData, { recursive: true });
});

const ALL = { path: '/**' };
/**
 * Goes by method alone, so a read sent as POST, like that of a work item's checklist, would count
 * as a write.
 */
const writes = (server: StandIn) => server.log().filter(({ method }) => method !== 'GET');
/**
 * `source` comes after the spread and so wins over one in `args`. The result type is a cast and is
 * not checked.
 */
const onDesktop = <T>(name: string, args: object) => agent.call(name, { ...args, source: 'qd' }) as Promise<T>;

// None of these answers proves that task 4 is missing on the failing server. Even the 404 is no
// refusal to `isRefusal`, because it is text and not JSON.
test.each<Failure>([
  'login',
  'drop',
  { status: 429, error: 'Slow down' },
  { status: 200, text: 'Back soon' },
  { status: 404, text: 'A proxy' },
  { redirect: '/elsewhere' },
])('a write to a number does not go to the other server while one fails with %j', async failure => {
  // Each server fails in turn, as the write must not slip through to the other in either
  // direction.
  for (const server of [desktop, v4]) {
    server.fail(ALL, failure);
    await expect(agent.call('update_task', { task_id: '4', title: 'Mine' })).rejects.toThrow('Say which server task_id');
    expect([...writes(desktop), ...writes(v4)]).toEqual([]);
    // Without this, the first server would still be failing in the second round.
    server.reset();
  }
});

test('if v4 is connected but down, lists say so, and numbers have no known server', async () => {
  v4.fail(ALL, 'drop');
  expect(await agent.call('list_projects')).toMatchObject({ note: expect.stringContaining('v4 production could not be read') });
  await expect(agent.call('update_task', { task_id: '4', title: 'Mine' })).rejects.toThrow('Say which server');
  // A uniq id, unlike a number, still leads to its server while the other is down.
  expect(await agent.call('create_task', { project_id: 'p-alpha', title: 'New' })).toMatchObject({ source: 'qd' });
});

test('a project may be among the completed ones that could not be read', async () => {
  const { id } = (await agent.call('create_project', { name: 'Only here', source: 'v4' })) as { id: number };
  // A 500 is no refusal, so `projectList` reports its rows as incomplete, and the number might
  // belong to a completed project on the desktop server.
  desktop.fail({ path: '/projects/api/projects', query: { tab: 'completed' } }, { status: 500, error: 'Broken' });
  await expect(agent.call('create_task', { project_id: String(id), title: 'New' })).rejects.toThrow(/Say which|exists on/);
});

test('the number of a new project is not taken for that of a project on the other server', async () => {
  const { items } = (await agent.call('list_projects')) as { items: { id: number; source: string }[] };
  // The number that the desktop server is expected to give its next project: after 11 and 12 it
  // would be 13. The check on `create_project` below confirms it.
  const next = Math.max(...items.filter(row => row.source === 'qd').map(row => row.id)) + 1;
  v4.reply({ path: '/projects/api/projects' }, 200, { success: true, data: { projects: [{ id: next, uniqId: 'p-other' }] } });
  // Makes the bridge look up a project before the new one exists, so a list kept from this call
  // would lack it.
  await agent.call('list_task_statuses', { project_id: 'p-alpha' });
  expect(await agent.call('create_project', { name: 'Fresh' })).toMatchObject({ id: next });
  await expect(agent.call('create_task', { project_id: String(next), title: 'New' })).rejects.toThrow(
    'exists on the desktop server and on v4',
  );
});

test('calls that read, change and write the same record at the same time lose nothing and create nothing twice', async () => {
  const { id } = await onDesktop<{ id: number }>('create_test_case', { project_id: '11', title: 'Login', scenario_id: '' });
  const test_case_id = String(id);
  // Each call reads the steps, adds its own and writes them back. If they did not take turns, the
  // last write would drop the others' steps.
  await Promise.all(['a', 'b', 'c'].map(description => onDesktop('create_test_step', { test_case_id, description })));
  expect(await onDesktop('list_test_steps', { test_case_id })).toHaveLength(3);

  // Both calls start before either has answered, so the second cannot rely on a result that its
  // agent has seen.
  const twice = <T>(name: string, args: object) => Promise.all([onDesktop<T>(name, args), onDesktop<T>(name, args)]);
  const handoffs = await twice<{ page_id: number }>('create_handoff', { task_id: '4', state: 'done', summary: 'Done' });
  expect(handoffs[0].page_id).toBe(handoffs[1].page_id);

  // A new project, so that both calls below find no wiki space and need one. They must end up in
  // the same one.
  const project = await onDesktop<{ id: number }>('create_project', { name: 'No space yet' });
  const pages = await twice<{ space_id: number }>('create_wiki_page', {
    project_id: String(project.id),
    title: 'A',
    content: 'B',
  });
  expect(pages[0].space_id).toBe(pages[1].space_id);
});

// In each case something may be saved by the time of the failure. For `create_defect`, the link is
// refused with a 403 only after the defect is filed, so even a clear refusal needs the warning.
test.each<[tool: string, args: object, failing: Rule, failure?: Failure]>([
  ['create_task', { project_id: 'p-alpha', title: 'New' }, { method: 'POST', path: '/scrum/api/tasks', after: true }],
  ['add_task_comment', { task_id: '4', body: 'Hi' }, { path: '/scrum/api/tasks/*/comments' }, { status: 504, text: 'Late' }],
  ['create_subtask', { parent_task_id: '4', title: 'New', priority: 'low' }, { path: '/scrum/api/tasks/*/priority' }],
  ['create_defect', { project_id: '11', title: 'New', task_id: '4' }, { path: '/test-lab/api/links/add' }, { status: 403 }],
])('%s says that it may have been done when it fails too late', async (tool, args, failing, failure = 'drop') => {
  desktop.fail(failing, failure);
  await expect(onDesktop(tool, args)).rejects.toThrow('may be done already');
  desktop.clearRules();
  // Now the very first request is refused, so nothing can have been done, and the server's
  // sentence must come through without the warning.
  desktop.fail(ALL, { status: 403, error: 'No' });
  await expect(onDesktop(tool, args)).rejects.toThrow(/^No$/);
});

test.each([
  ['update_task', { task_id: '4', title: 'New' }, '/scrum/api/tasks/*/detail'],
  ['create_subtask', { parent_task_id: '4', title: 'New' }, '/scrum/api/tasks/*/detail'],
  ['assign_task_to_sprint', { task_id: '4' }, '/scrum/api/tasks/*/detail'],
  ['create_project', { name: 'New' }, '/scrum/api/projects/resolve'],
  ['create_checklist_template', { checklist_group_id: 1, name: 'New' }, '/settings/api/checklist-framework/templates'],
])('%s does not fail if only its result cannot be read again', async (tool, args, path) => {
  // Limited to GET, so that the write itself gets through.
  desktop.fail({ method: 'GET', path }, 'drop');
  expect(await onDesktop(tool, args)).toMatchObject({ source: 'qd' });
});

test.each([
  ['start_sprint', { sprint_id: '1' }, { id: 1 }],
  ['add_task_comment', { task_id: '4', body: 'Hi' }, { body: '' }],
])('%s succeeds if the server reports success without the record', async (tool, args, answer) => {
  // After a change, `api` turns missing data into an empty record, so the tools have to build
  // their result from what they were given.
  desktop.reply({ path: '/scrum/api/**' }, 200, { success: true });
  const said = await onDesktop(tool, args);
  expect(said).toMatchObject(answer);
  // The server sent no state, so none may be made up.
  expect(said).not.toHaveProperty('state');
});

// `get_work_item_checklist` matters here because it reads by POST, where the check in `api` does
// not apply and `action` has its own.
test.each([
  ['list_tasks', {}],
  ['search_tasks', { project_id: '11' }],
  ['list_projects', {}],
  ['list_task_attachments', { task_id: '4' }],
  ['list_checklist_templates', {}],
  ['get_work_item_checklist', { work_item_type: 'task', work_item_id: 4 }],
  ['create_sprint', { project_id: '11', title: 'S3' }],
])('%s does not take a missing record for an empty one', async (tool, args) => {
  desktop.reply(ALL, 200, { success: true, data: null });
  await expect(onDesktop(tool, args)).rejects.toThrow('without the record');
});

test('one comment without an id does not hide the others', async () => {
  const comments = [{ body: 'Old' }, { id: 2, body: 'New' }];
  desktop.reply({ path: '/scrum/api/tasks/*/detail' }, 200, { success: true, data: { id: 4, comments } });
  // The order counts as well: the comment with an id comes first, and the one without is kept
  // behind it.
  expect(await onDesktop('list_task_comments', { task_id: '4' })).toMatchObject({ items: [{ id: 2 }, { body: 'Old' }] });
});

test('a list that a server leaves out is empty', async () => {
  // Unlike null data, a record without its list is a valid answer. `total` is given twice because
  // `lab` returns the whole answer and `api` only `data`.
  desktop.reply(ALL, 200, { success: true, total: 0, data: { total: 0 } });
  expect(await onDesktop('search_tasks', { project_id: '11' })).toMatchObject({ items: [], total: 0 });
  expect(await onDesktop('list_projects', {})).toMatchObject({ items: [] });
  expect(await onDesktop('list_my_handoffs', {})).toEqual([]);
  expect(await onDesktop('list_test_cases', { project_id: '11' })).toEqual([]);
});

test('a record that could not be read is not overwritten', async () => {
  const [template] = await onDesktop<{ id: number }[]>('list_checklist_templates', {});
  desktop.fail({ path: '/settings/api/checklist-framework/template-items' }, { status: 200 });
  await expect(onDesktop('update_checklist_template', { template_id: template!.id, name: 'New' })).rejects.toThrow(
    'without the record',
  );
  // The steps come as plain text here, and the tool must refuse to add to them.
  desktop.reply({ path: '/test-lab/api/cases/detail/*' }, 200, { success: true, case: { id: 1, steps: '1. Open the page' } });
  await expect(onDesktop('create_test_step', { test_case_id: '1', description: 'Two' })).rejects.toThrow('left as they are');
  // Covers both calls above: neither got as far as a write.
  expect(writes(desktop)).toEqual([]);
});

interface Schema {
  type?: string;
  enum?: unknown[];
  pattern?: string;
  items?: Schema;
  required?: string[];
  properties?: Record<string, Schema>;
}

/** The smallest input that a schema accepts. */
function sampleOf({ type, enum: choices, pattern, items, required = [], properties }: Schema): unknown {
  if (choices) return choices.at(-1);
  // Optional inputs are left out, so a required `task_id` of type string gives { task_id: '11' }.
  if (type === 'object') return Object.fromEntries(required.map(name => [name, sampleOf(properties![name]!)]));
  if (type === 'array') return [sampleOf(items!)];
  // Assumes that any pattern is that of a date. '11' serves both as a text and as a numeric id.
  if (type === 'string') return pattern ? '2026-01-01' : '11';
  return type === 'boolean' ? true : 1;
}

const LISTS =
  'items rows groups projects users tasks comments files entries spaces documents results defects scenarios cases logs';
/**
 * Gives { items: null, rows: null, … }, which the last case below puts at the top, in `logtimes`
 * and in `data`.
 */
const nullLists = Object.fromEntries(LISTS.split(' ').map(name => [name, null]));

test.each([
  ['nothing', null],
  ['no data', { success: true, data: null }],
  ['a list for a record', { success: true, data: [] }],
  ['an empty record', { success: true, data: {} }],
  ['null for every list', { success: true, ...nullLists, logtimes: nullLists, data: { id: 1, case_no: 1, ...nullLists } }],
])('no tool crashes at an answer of %s', async (_, answer) => {
  desktop.reply(ALL, 200, answer);
  const stumbles: string[] = [];
  for (const { name, inputSchema } of (await agent.client.listTools()).tools.filter(tool => !tool.name.startsWith('browser_'))) {
    // Cleared for each tool, so that the paths seen below are its own.
    desktop.clearLog();
    // A failure is fine here as long as its sentence is a deliberate one, so results and errors
    // are both turned into text and searched.
    const said = await onDesktop(name, sampleOf(inputSchema as Schema) as object).then(JSON.stringify, String);
    // The paths are searched too, as a missing id may show only there, as in
    // /tasks/undefined/detail.
    const seen = [said, ...desktop.log().map(({ path }) => path)].join(' ');
    if (/Cannot (read|destructure|convert)|is not (a function|iterable)|undefined|NaN|Invalid arguments/.test(seen))
      stumbles.push(`${name}: ${seen}`);
  }
  // Compares the whole list, so that one run names every tool that stumbled.
  expect(stumbles).toEqual([]);
});

test('odd input: an emoji at the cut, an empty reference, an id of 26 digits, a flood of bad values', async () => {
  // 501 UTF-16 units, as the emoji takes two. A cut after 500 would leave half of it, so the whole
  // emoji has to go.
  const title = `${'x'.repeat(499)}😀`;
  expect(await onDesktop('create_defect', { project_id: '11', title, test_case_id: '' })).toMatchObject({
    title: 'x'.repeat(499),
  });
  // Passes as digits, but is beyond the safe integers, so `exactNumber` throws instead of sending
  // a rounded id.
  await expect(onDesktop('get_task', { task_id: '1'.repeat(26) })).rejects.toThrow('too long');
  // All 5000 values are invalid, and the error must still name the last, at index 4999.
  const group_ids = Array.from({ length: 5000 }, () => 0);
  await expect(onDesktop('reorder_checklist_groups', { work_item_type: 'task', work_item_id: 4, group_ids })).rejects.toThrow(
    /group_ids\.4999: /,
  );
});
