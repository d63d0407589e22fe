/*
 * Checks checklists through the actions of a work item's page, the detail of a task and the
 * settings of the company, which must all show the same stored groups and items. Most actions
 * answer with the whole checklist, so a test reads the effect from the answer itself. Ann acts as
 * the admin and Bo as somebody without that right. The last test is about the texts that admins
 * write for agents.
 */
import { expect, test } from 'vitest';
import type { ChecklistFramework, ChecklistState, ChecklistTemplate, ContextEntry, TaskDetail, TaskRow } from './records.js';
import { ann, bo, server } from './test-server.js';

const act = (action: string, body: object) => ann.post<ChecklistState>(`/check-lists/ajax-${action}`, body);
const task4 = { work_item_type: 'task', work_item_id: 4 };
const names = ({ data }: { data: ChecklistState }) => data.frameworkGroups.map(group => group.name);

test('a task has one checklist, on its own page and here', async () => {
  // Group 1 is already on task 4, with three items of which one is done.
  const added = await act('add-work-item-checklist-item', { ...task4, work_item_group_id: 1, label: 'Ask Cy' });
  const item = added.data.frameworkGroups[0]?.items.at(-1);
  expect(item).toMatchObject({ label: 'Ask Cy', is_checked: 0 });
  await act('edit-work-item-checklist-item', { item_id: item?.id, label: 'Ask Bo' });
  // This sets the mark and does not flip it.
  for (let times = 0; times < 2; times += 1) await act('toggle-work-item-checklist-item', { item_id: item?.id, is_checked: 1 });
  // Three items and the new one make 4, and 1 + 1 are done. The detail page has true where the
  // actions have 1.
  const { data } = await ann.get<TaskDetail>('/scrum/api/tasks/4/detail');
  expect(data.checklist).toMatchObject({ total: 4, done: 2 });
  expect(data.checklist?.groups[0]?.items.at(-1)).toMatchObject({ label: 'Ask Bo', is_completed: true });
  await act('delete-work-item-checklist-item', { item_id: item?.id });
  // Epics and stories are tasks too.
  const same = await act('fetch-work-item-checklist', { work_item_type: 'story', work_item_id: 4 });
  expect(same.data.frameworkGroups).toMatchObject([{ work_item_group_id: 1, done: 1, total: 3 }]);
});

test('groups come from the catalogue, from a template or from neither, in the order that people choose', async () => {
  const story = { work_item_type: 'story', work_item_id: 3 };
  // Adding a group of the catalogue brings no items. It is required because the rules demand group
  // 1 on stories.
  const first = await act('add-work-item-checklist-group', { ...story, source_group_id: 1 });
  expect(first.data.frameworkGroups).toMatchObject([{ name: 'Definition of done', required: 1, total: 0 }]);
  // A work item has a group of the catalogue once at most.
  expect((await act('add-work-item-checklist-group', { ...story, source_group_id: 1 })).status).toBe(409);
  // The template puts its three items into the group that is already there and adds no second one.
  // With none of them done, the gate is not passed.
  const filled = await act('add-work-item-checklist-group-from-template', { ...story, template_id: 1 });
  expect(filled.data).toMatchObject({ frameworkGate: { passed: false }, frameworkGroups: [{ total: 3, done: 0 }] });
  const own = await act('create-custom-work-item-checklist-group', { ...story, name: 'Mine' });
  const ids = own.data.frameworkGroups.map(group => group.work_item_group_id);
  // The order must name the groups without repeating one, as the 400 below shows.
  expect(names(await act('reorder-work-item-checklist-groups', { ...story, ordered_ids: ids.toReversed() }))).toEqual([
    'Mine',
    'Definition of done',
  ]);
  expect((await act('reorder-work-item-checklist-groups', { ...story, ordered_ids: [ids[0], ids[0]] })).status).toBe(400);
  const rename = (id?: number) => act('rename-work-item-checklist-group', { work_item_group_id: id, name: 'Other' });
  // A group from the catalogue keeps its name, and one made by hand may be renamed. Being required
  // does not keep the first from being deleted, as the next step shows.
  expect([(await rename(ids[0])).status, names(await rename(ids[1]))]).toEqual([403, ['Other', 'Definition of done']]);
  expect(names(await act('delete-work-item-checklist-group', { work_item_group_id: ids[0] }))).toEqual(['Other']);
  // Sets the rule directly in the data of the server. From then on no group can be made by hand.
  server.world.checklistRules.allowCustomGroups = false;
  expect((await act('create-custom-work-item-checklist-group', { ...story, name: 'Second' })).status).toBe(403);
});

// Number 4 exists but is no defect, so it is not found under that type. A test case and a program
// are known types without such an item, hence 404, while a sprint cannot have a checklist at all,
// hence 400.
test.each([
  ['defect', 31, 200],
  ['test_defect', 31, 200],
  ['project', 11, 200],
  ['defect', 4, 404],
  ['test_case', 1, 404],
  ['program', 1, 404],
  ['sprint', 21, 400],
])('the checklist of %s %i answers %i', async (work_item_type, work_item_id, status) => {
  expect((await act('fetch-work-item-checklist', { work_item_type, work_item_id })).status).toBe(status);
  // Writing must answer as reading does, so that no group can be added to something that is not
  // there.
  const created = await act('create-custom-work-item-checklist-group', { work_item_type, work_item_id, name: 'Steps' });
  expect(created.status).toBe(status);
});

test('a locked task keeps its checklist', async () => {
  server.refuse([4], 'This task is locked.');
  for (const [action, body] of [
    ['toggle-work-item-checklist-item', { item_id: 1, is_checked: 0 }],
    ['delete-work-item-checklist-group', { work_item_group_id: 1 }],
  ] as const) {
    // The refusal arrives with its own text, whether an item or a whole group is to be changed.
    expect(await act(action, body)).toMatchObject({ status: 403, error: 'This task is locked.' });
  }
  // Reading still works, and the counts show that neither call did anything.
  expect((await act('fetch-work-item-checklist', task4)).data.frameworkGroups).toMatchObject([{ done: 1, total: 3 }]);
});

const SETTINGS = '/settings/api/checklist-framework';

test('only admins change the catalogue', async () => {
  expect(await bo.get(SETTINGS)).toMatchObject({ status: 403, error: 'FORBIDDEN' });
  const save = (body: object) =>
    ann.post<Pick<ChecklistFramework, 'groups'>>(`${SETTINGS}/save-group`, { active: true, ...body });
  const id = (await save({ name: 'Security' })).data.groups.at(-1)?.id;
  // Names are compared without regard to case.
  expect((await save({ name: 'SECURITY' })).status).toBe(409);
  // Group 1 is fixed, even for an admin. It can be neither renamed here nor deleted at the end.
  expect((await save({ id: 1, name: 'Renamed' })).status).toBe(403);
  await save({ id, name: 'Safety', color: '#112233', active: false });
  const { data } = await ann.get<ChecklistFramework>(SETTINGS);
  expect(data).toMatchObject({ enabled: true, allowCustomGroups: true, matrix: { 1: { story: true } } });
  expect(data.groups.at(-1)).toEqual({ id, name: 'Safety', color: '#112233', active: false });
  // This template is there to be lost: deleting its group must take it along and leave the one of
  // another group.
  await ann.post(`${SETTINGS}/save-template`, { name: 'Keys', groupId: id, items: ['Rotate'], autoAttach: false, active: true });
  expect((await ann.post<ChecklistFramework>(`${SETTINGS}/delete-group`, { id })).data.groups).toHaveLength(2);
  expect([...server.world.checklistTemplates].map(template => template.name)).toEqual(['Bug fix']);
  expect((await ann.post(`${SETTINGS}/delete-group`, { id: 1 })).status).toBe(403);
});

test('a template may be added to every new task', async () => {
  // Saving with an id that exists replaces that template, so this is now the content of template
  // 1.
  const template = { id: 1, name: 'Each task', groupId: 1, items: ['Test it'], autoAttach: true, active: true };
  await ann.post(`${SETTINGS}/save-template`, template);
  expect((await ann.get(`${SETTINGS}/template-items?id=1`)).data).toEqual({ items: ['Test it'] });
  // The new task has no group yet, so the template brings its group along with the item.
  const task = await ann.post<TaskRow>('/scrum/api/tasks', { project_id: 11, title: 'New', description: '' });
  const { data } = await ann.get<TaskDetail>(`/scrum/api/tasks/${task.data.id}/detail`);
  expect(data.checklist).toMatchObject({ total: 1, groups: [{ name: 'Definition of done', items: [{ label: 'Test it' }] }] });
});

// A full page must not spill over: 25 leave the second page empty, and 26 put one there.
test.each([
  [25, [25, 0]],
  [26, [25, 1]],
])('%i templates come in pages of 25', async (size, pages) => {
  // The size is the total, with the templates that were there before.
  server.grow('checklistTemplates', size);
  const page = async (at: number) =>
    (await ann.get<{ rows: ChecklistTemplate[] }>(`${SETTINGS}/templates?page=${at}`)).data.rows.length;
  expect([await page(1), await page(2)]).toEqual(pages);
});

test('admins tell agents about the company or one project', async () => {
  const path = '/ai-chat/api/context-entries';
  const add = (body: object) => ann.post<{ entry: ContextEntry }>(path, { title: 'Tone', body: 'Be brief.', ...body });
  // Null stands for the whole company, a number for one project.
  const entries = [(await add({ project_id: null })).data.entry, (await add({ project_id: 11 })).data.entry];
  expect(entries).toMatchObject([
    { project_id: null, is_active: true },
    { project_id: 11, title: 'Tone' },
  ]);
  // The list gives both kinds together, in the order in which they were added.
  expect((await ann.get(path)).data).toEqual({ entries });
  expect(await bo.get(path)).toMatchObject({ status: 403, error: 'FORBIDDEN' });
});
