// The company's catalogue of checklist groups and templates, and its rules for checklists.
import { z } from 'zod';
import { NO_RECORD, type ToolClient } from './client.js';
import { optionalText, text, whole } from './inputs.js';
import { tool } from './tool.js';

const FRAMEWORK = '/settings/api/checklist-framework';
/**
 * Must equal the number of rows the server puts on a full page. If it were larger than that,
 * templateRows would take the first page for the last and stop.
 */
const TEMPLATE_PAGE_SIZE = 25;
/**
 * Bounds the reading to 20 pages, which is 500 rows at 25 a page, even if the server keeps sending
 * full pages.
 */
const TEMPLATE_PAGES_MAX = 20;

export const workItemType = z
  .enum(['epic', 'feature', 'story', 'task', 'defect', 'test_scenario', 'test_case', 'test_defect', 'project', 'program'])
  .describe('Work item type');

interface Group {
  id: number;
  name: string;
  color?: string;
  active?: boolean;
}
/**
 * The server's answer as the tools expect it. Nothing checks it at run time, so each field is
 * optional and readers must cope with its absence.
 */
interface Framework {
  enabled?: boolean;
  allowCustomGroups?: boolean;
  allowSystemGroupRename?: boolean;
  /** By work item type. */
  enforcement?: Record<string, unknown>;
  /** Which groups are required, by the group's id and the work item's type. */
  matrix?: Record<string, Record<string, unknown>>;
  groups?: Group[];
}
/**
 * autoAttach has no fixed type in the answer, so it goes through Boolean before it is shown or
 * saved again.
 */
interface TemplateRow {
  id: number;
  name: string;
  groupId: number;
  autoAttach?: unknown;
  active?: boolean;
}

const readFramework = (client: ToolClient) => client.api<Framework>({ path: FRAMEWORK });

/** Makes one change, and returns the catalogue's groups after it. */
async function changeGroups(client: ToolClient, action: 'save-group' | 'delete-group', body: object): Promise<Group[]> {
  // An answer with null or no groups becomes an empty list, so callers can search it directly.
  return (await client.api<{ groups?: Group[] | null }>({ method: 'POST', path: `${FRAMEWORK}/${action}`, body })).groups ?? [];
}

/**
 * Collects the pages one after another, because only the length of a page tells whether another
 * follows. An error on any page rejects the whole read.
 */
async function templateRows(client: ToolClient): Promise<TemplateRow[]> {
  type Answer = { rows?: TemplateRow[]; templates?: { rows?: TemplateRow[] } };
  const all: TemplateRow[] = [];
  for (let page = 1; page <= TEMPLATE_PAGES_MAX; page++) {
    const answer = await client.api<Answer>({ path: `${FRAMEWORK}/templates`, query: { page } });
    // The rows come either at the top level or under templates; both forms are accepted.
    const rows = answer.rows ?? answer.templates?.rows ?? [];
    all.push(...rows);
    // A page that is not full is the last. With 24 templates one request is enough; with exactly
    // 25 a second one is needed, which comes back empty.
    if (rows.length < TEMPLATE_PAGE_SIZE) break;
  }
  return all;
}

async function itemsOf(client: ToolClient, id: number): Promise<unknown[]> {
  const { items } = await client.api<{ items?: unknown }>({ path: `${FRAMEWORK}/template-items`, query: { id } });
  // Null means a template without items and becomes an empty list. A missing or malformed field is
  // an error instead, because update_checklist_template would otherwise save an empty list over
  // the stored items.
  if (items !== null && !Array.isArray(items)) throw new Error(NO_RECORD);
  return items ?? [];
}

/** A template whose items cannot be read is shown without them. */
const templateView = async (client: ToolClient, row: TemplateRow) => ({
  id: row.id,
  name: row.name,
  checklist_group_id: row.groupId,
  auto_attach: Boolean(row.autoAttach),
  is_active: row.active !== false,
  items: await itemsOf(client, row.id).catch(() => []),
});

/** Reads a template again after a change. Never fails, or the agent would make the change a second time. */
async function savedTemplate(client: ToolClient, isIt: (row: TemplateRow) => boolean) {
  // A failed read counts as no rows, and the answer is then just ok, as it is when no row matches.
  // By this time the change has been saved.
  const rows = await templateRows(client).catch(() => []);
  const row = rows.find(isIt);
  return row ? templateView(client, row) : { ok: true };
}

const flag = z.boolean().optional();
const name = text(1);
/**
 * Omitted and empty differ on update: without items the stored list is kept, while an empty array
 * replaces it with nothing.
 */
const items = z.array(text(1)).optional();

export const checklistCatalogueTools = [
  tool({
    name: 'get_checklist_config',
    description:
      'Read the company checklist settings: enabled, custom-group policy, and which groups are required per work item type. Company admins only.',
    input: { work_item_type: workItemType.optional() },
    async run({ work_item_type: type }, client) {
      const { enforcement, matrix, ...rules } = await readFramework(client);
      // The matrix is turned into a flat list of required pairs. For {"1": {"story": true, "task":
      // false}} that is group 1 with story; asked for task only, the list is empty. Object keys
      // are strings, so the group's id is turned back into a number.
      return {
        enabled: rules.enabled,
        allow_custom_groups: rules.allowCustomGroups,
        allow_system_group_rename: rules.allowSystemGroupRename,
        enforcement: type ? { [type]: enforcement?.[type] } : enforcement,
        required_groups: Object.entries(matrix ?? {}).flatMap(([group, types]) =>
          Object.keys(types ?? {})
            .filter(key => types[key] && (!type || key === type))
            .map(key => ({ group_id: Number(group), work_item_type: key })),
        ),
      };
    },
  }),
  tool({
    name: 'list_checklist_groups',
    description: 'List the company catalogue checklist groups (system and custom). Company admins only.',
    input: { active_only: flag },
    async run({ active_only }, client) {
      const groups = (await readFramework(client)).groups ?? [];
      // A group without an active field is left out here, whereas templateView treats a template
      // without one as active.
      return active_only ? groups.filter(g => g.active === true) : groups;
    },
  }),
  tool({
    name: 'create_checklist_group',
    description: 'Create a custom catalogue checklist group (unique name).',
    input: { name, color: optionalText.describe('Hex colour, e.g. #3366ff'), is_active: flag },
    run: async ({ name, color, is_active = true }, client) =>
      changeGroups(client, 'save-group', { name, color, active: is_active }),
  }),
  tool({
    name: 'update_checklist_group',
    description: "Change a catalogue checklist group's name (custom groups only), colour or active state.",
    input: { group_id: whole(), name: name.optional(), color: optionalText, is_active: flag },
    async run({ group_id: id, name, color, is_active }, client) {
      // Reading the old values and saving must stay in one turn. Otherwise two updates of the same
      // group could both start from the same old state, and the later save would undo the earlier
      // one.
      return client.inTurn(`checklist group ${id}`, async () => {
        // The conversion also matches an id that arrives as a string.
        const isIt = (group: Group) => Number(group.id) === id;
        const old = (await readFramework(client)).groups?.find(isIt);
        // Thrown before the save, so an unknown id changes nothing.
        if (!old) throw new Error(`Checklist group ${id} was not found.`);
        // The save sends the group in full, so omitted fields are filled in from the stored group.
        // Since ?? replaces only null and undefined, is_active false is kept: for group 2 the body
        // has its old name and colour with active false.
        const body = { id, name: name ?? old.name, color: color ?? old.color, active: is_active ?? old.active };
        const groups = await changeGroups(client, 'save-group', body);
        // If the answer does not contain the group, the agent gets the whole list, not an error.
        return groups.find(isIt) ?? groups;
      });
    },
  }),
  tool({
    name: 'delete_checklist_group',
    description: 'Delete a custom catalogue checklist group and its templates.',
    input: { group_id: whole() },
    run: async ({ group_id: id }, client) => changeGroups(client, 'delete-group', { id }),
  }),
  tool({
    name: 'list_checklist_templates',
    description: 'List the company checklist templates with their items.',
    input: {},
    // The items are read in parallel, one request per template, and the result keeps the order of
    // the rows.
    run: async (_, client) => Promise.all((await templateRows(client)).map(async row => templateView(client, row))),
  }),
  tool({
    name: 'create_checklist_template',
    description: 'Create a checklist template for a catalogue group with item labels; auto_attach applies it to new work items.',
    input: { checklist_group_id: whole(), name, items, auto_attach: flag, is_active: flag },
    async run({ checklist_group_id: groupId, name, items = [], auto_attach: autoAttach = false, is_active = true }, client) {
      const body = { name, groupId, items, autoAttach, active: is_active };
      await client.call({ method: 'POST', path: `${FRAMEWORK}/save-template`, body });
      // The save's own answer is not used, so the new template is looked up by its name.
      return savedTemplate(client, t => t.name === name);
    },
  }),
  tool({
    name: 'update_checklist_template',
    description: 'Change a checklist template. When items is given, the item list is replaced.',
    input: {
      template_id: whole(),
      name: name.optional(),
      checklist_group_id: whole().optional(),
      items,
      auto_attach: flag,
      is_active: flag,
    },
    async run({ template_id: id, ...fields }, client) {
      return client.inTurn(`checklist template ${id}`, async () => {
        const isIt = (t: TemplateRow) => Number(t.id) === id;
        const old = (await templateRows(client)).find(isIt);
        if (!old) throw new Error(`Checklist template ${id} was not found.`);
        // Defaults come from the stored row, as for groups. In the last field !== binds tighter
        // than ??, so a row without active is saved as active unless is_active says otherwise.
        const body = {
          id,
          name: fields.name ?? old.name,
          groupId: fields.checklist_group_id ?? old.groupId,
          // The server saves the whole list, so without the stored items nothing may be saved.
          items: fields.items ?? (await itemsOf(client, id)),
          autoAttach: fields.auto_attach ?? Boolean(old.autoAttach),
          active: fields.is_active ?? old.active !== false,
        };
        await client.call({ method: 'POST', path: `${FRAMEWORK}/save-template`, body });
        // Looks the template up by id, since this very change may have given it a new name.
        return savedTemplate(client, isIt);
      });
    },
  }),
  tool({
    name: 'delete_checklist_template',
    description: 'Delete a checklist template and its items.',
    input: { template_id: whole() },
    async run({ template_id: id }, client) {
      await client.call({ method: 'POST', path: `${FRAMEWORK}/delete-template`, body: { id } });
      return { deleted: id };
    },
  }),
];
