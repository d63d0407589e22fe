import { expect, test } from 'vitest';
import type { StandIn } from '../../../dev/server/stand-in.js';
import { table, testCalls, type ToolCall } from '../../../dev/tool-table.js';

const FRAMEWORK = '/settings/api/checklist-framework';
const RULES = `GET ${FRAMEWORK}`;
/**
 * The first page of templates. The paging test derives the later pages from this string, so the
 * page number must stay the only 1 in it.
 */
const TEMPLATES = `${RULES}/templates?page=1`;
/**
 * The request that reads one template's items. It follows the page reads, because the tools take
 * the id from a row or check it against the rows first.
 */
const itemsOf = (id: number) => `${RULES}/template-items?id=${id}`;
/**
 * JSON.stringify keeps the order of the keys, so a body must list its fields in the order in which
 * the tool builds them. For a group update that is id, name, color, active.
 */
const save = (what: string, body: object) => `POST ${FRAMEWORK}/save-${what} ${JSON.stringify(body)}`;
/**
 * Returns an array, because the tools for a work item's own checklist send a single request, which
 * is then the whole of sent. The other helpers return one string, to be combined with others in a
 * list.
 */
const act = (action: string, body: object) => [`POST /check-lists/ajax-${action} ${JSON.stringify(body)}`];
/**
 * The work item that most checklist calls refer to. It is spread into inputs and expected bodies
 * alike, so that both name the same item.
 */
const task = { work_item_type: 'task', work_item_id: 4 };
/**
 * The items stored for template 1. Renaming the template must send all three back unchanged, since
 * the save replaces the list.
 */
const bugFix = ['A test fails without the fix', 'Somebody else has tried it', 'The release notes name it'];
/**
 * Gives the work item a second group, Release, so that there is something to reorder: the order 2,
 * 1 puts it ahead of To do. The void drops the result of add, as a set-up function returns
 * nothing.
 */
const withSecondGroup = ({ world }: StandIn) =>
  void world.checklistGroups.add({ ...task, checklist_group_id: 2, name: 'Release', required: true });

/**
 * Expected answers name just the fields that matter, and an empty object holds the place of an
 * entry whose content is not at issue. The list of requests matters as much as the answer: an
 * update reads before it saves, and when the group or template is unknown, or its items cannot be
 * read, the list ends without a save. Templates are read again after a save, so there the same two
 * reads appear before and after it.
 */
const cases: ToolCall[] = [
  [
    'get_work_item_checklist',
    task,
    {
      sent: act('fetch-work-item-checklist', task),
      answer: {
        enabled: true,
        groups: [
          {
            work_item_group_id: 1,
            required: false,
            done: 1,
            total: 3,
            items: [{ is_completed: true }, { is_completed: false }, {}],
          },
        ],
        completion: { passed: true },
      },
    },
  ],
  [
    'get_work_item_checklist',
    task,
    {
      sent: act('fetch-work-item-checklist', task),
      answer: { enabled: true, groups: [{ items: [{ id: 1, label: 'Old' }] }], completion: null },
    },
    server => {
      // Here the server names the list frameworkGroups and the label title, and sends no
      // completion. The tool must still answer with groups, label and a completion of null.
      const data = { frameworkGroups: [{ items: [{ id: 1, title: 'Old' }] }] };
      server.reply({ path: '/check-lists/ajax-fetch-work-item-checklist' }, 200, { success: true, data });
    },
  ],
  [
    'add_checklist_item',
    { ...task, work_item_group_id: 1, label: 'Ask Cy' },
    {
      sent: act('add-work-item-checklist-item', { ...task, work_item_group_id: 1, label: 'Ask Cy' }),
      answer: { groups: [{ total: 4 }] },
    },
  ],
  [
    'update_checklist_item',
    { item_id: 1, label: 'New' },
    {
      sent: act('edit-work-item-checklist-item', { item_id: 1, label: 'New' }),
      answer: { groups: [{ items: [{ label: 'New' }, {}, {}] }] },
    },
  ],
  [
    'complete_checklist_item',
    { item_id: 2 },
    { sent: act('toggle-work-item-checklist-item', { item_id: 2, is_checked: 1 }), answer: { groups: [{ done: 2 }] } },
  ],
  [
    'complete_checklist_item',
    { item_id: 1, is_completed: false },
    { sent: act('toggle-work-item-checklist-item', { item_id: 1, is_checked: 0 }), answer: { groups: [{ done: 0 }] } },
  ],
  [
    'delete_checklist_item',
    { item_id: 1 },
    { sent: act('delete-work-item-checklist-item', { item_id: 1 }), answer: { groups: [{ total: 2 }] } },
  ],
  [
    'add_checklist_group',
    { ...task, source_group_id: 2 },
    {
      sent: act('add-work-item-checklist-group', { ...task, source_group_id: 2 }),
      answer: { groups: [{}, { name: 'Release' }] },
    },
  ],
  [
    'add_checklist_group_from_template',
    { ...task, template_id: 1 },
    {
      sent: act('add-work-item-checklist-group-from-template', { ...task, template_id: 1 }),
      answer: { groups: [{}, { total: 3 }] },
    },
  ],
  [
    'create_custom_checklist_group',
    { ...task, name: 'Mine' },
    {
      sent: act('create-custom-work-item-checklist-group', { ...task, name: 'Mine' }),
      error: 'Your company allows no checklists of your own.',
    },
    ({ world }) => void (world.checklistRules.allowCustomGroups = false),
  ],
  [
    'delete_work_item_checklist_group',
    { work_item_group_id: 1 },
    { sent: act('delete-work-item-checklist-group', { work_item_group_id: 1 }), answer: { groups: [] } },
  ],
  [
    'rename_checklist_group',
    { work_item_group_id: 1, name: 'Later' },
    {
      sent: act('rename-work-item-checklist-group', { work_item_group_id: 1, name: 'Later' }),
      answer: { groups: [{ name: 'Later' }] },
    },
  ],
  [
    'reorder_checklist_groups',
    { ...task, group_ids: [2, 1] },
    {
      sent: act('reorder-work-item-checklist-groups', { ...task, ordered_ids: [2, 1] }),
      answer: { groups: [{ name: 'Release' }, { name: 'To do' }] },
    },
    withSecondGroup,
  ],
  [
    'get_checklist_config',
    {},
    {
      sent: [RULES],
      answer: { allow_system_group_rename: false, required_groups: [{ group_id: 1, work_item_type: 'story' }] },
    },
  ],
  [
    'get_checklist_config',
    { work_item_type: 'task' },
    { sent: [RULES], answer: { enforcement: { task: 'warn' }, required_groups: [] } },
  ],
  [
    'list_checklist_groups',
    { active_only: true },
    { sent: [RULES], answer: [{ id: 1, name: 'Definition of done' }] },
    ({ world }) => void (world.catalogueGroups.need(2).active = false),
  ],
  [
    'create_checklist_group',
    { name: 'Security', color: '#112233' },
    { sent: [save('group', { name: 'Security', color: '#112233', active: true })], answer: [{}, {}, { id: 3 }] },
  ],
  [
    'update_checklist_group',
    { group_id: 2, is_active: false },
    {
      sent: [RULES, save('group', { id: 2, name: 'Release', color: '#2f6fde', active: false })],
      answer: { id: 2, active: false },
    },
  ],
  ['update_checklist_group', { group_id: 9 }, { sent: [RULES], error: 'Checklist group 9 was not found.' }],
  ['delete_checklist_group', { group_id: 2 }, { sent: [`POST ${FRAMEWORK}/delete-group {"id":2}`], answer: [{ id: 1 }] }],
  [
    'list_checklist_templates',
    {},
    {
      sent: [TEMPLATES, itemsOf(1)],
      answer: [{ id: 1, name: 'Bug fix', checklist_group_id: 1, auto_attach: false, is_active: true, items: [] }],
    },
    server => server.fail({ path: `${FRAMEWORK}/template-items` }, { status: 500 }),
  ],
  [
    'create_checklist_template',
    { checklist_group_id: 2, name: 'Keys', items: ['Rotate'] },
    {
      sent: [
        save('template', { name: 'Keys', groupId: 2, items: ['Rotate'], autoAttach: false, active: true }),
        TEMPLATES,
        itemsOf(2),
      ],
      answer: { id: 2, items: ['Rotate'] },
    },
  ],
  [
    'create_checklist_template',
    { checklist_group_id: 2, name: 'Keys' },
    { sent: expect.any(Array) as string[], answer: { ok: true } },
    server => server.reply({ path: `${FRAMEWORK}/templates` }, 200, { success: true, data: { templates: { rows: [] } } }),
  ],
  [
    'update_checklist_template',
    { template_id: 1, name: 'Fix' },
    {
      sent: [
        ...[TEMPLATES, itemsOf(1)],
        save('template', { id: 1, name: 'Fix', groupId: 1, items: bugFix, autoAttach: false, active: true }),
        ...[TEMPLATES, itemsOf(1)],
      ],
      answer: { name: 'Fix', items: bugFix },
    },
  ],
  // Saved without its items, the template would lose them.
  [
    'update_checklist_template',
    { template_id: 1, name: 'Fix' },
    { sent: [TEMPLATES, itemsOf(1)], error: 'Too busy.' },
    server => server.fail({ path: `${FRAMEWORK}/template-items` }, { status: 500, error: 'Too busy.' }),
  ],
  ['update_checklist_template', { template_id: 9 }, { sent: [TEMPLATES], error: 'Checklist template 9 was not found.' }],
  [
    'delete_checklist_template',
    { template_id: 1 },
    { sent: [`POST ${FRAMEWORK}/delete-template {"id":1}`], answer: { deleted: 1 } },
  ],
];

testCalls(cases);

// With 24 templates the first page is not full, so reading stops there. With 25 it is full and a
// second page has to be asked for. 600 would fill 24 pages, but the limit ends the reading after
// 20.
test.each([
  [24, 1],
  [25, 2],
  [600, 20],
])('of %i templates %i pages are read', async (size, pages) => {
  // No template has this id, so the tool goes through every page it may read and then fails before
  // any save. That leaves nothing but page reads in sent.
  const { sent } = await table.run('update_checklist_template', { template_id: 9999 }, server => {
    // Sets the number of templates before the call, so the page count follows from the size in the
    // table.
    server.grow('checklistTemplates', size);
  });
  // Builds the expected requests by putting 1, 2, 3 and so on in place of the page number.
  // Comparing the whole array also checks that the pages are asked for in order and none twice.
  expect(sent).toEqual(Array.from({ length: pages }, (_, i) => TEMPLATES.replace('1', `${i + 1}`)));
});
