// The checklist of one work item. Each of these tools returns the whole checklist as it is after the call.
import { z } from 'zod';
import type { ToolName } from '../../contract/tool-verbs.js';
import { isRecord, recordOf } from '../../contract/values.js';
import { checklistCatalogueTools, workItemType } from './checklist-catalogue.js';
import { NO_RECORD } from './client.js';
import { text, whole } from './inputs.js';
import { tool, toolKind } from './tool.js';

/**
 * Turns a table of entries into tools that read and change a work item's checklist. `action` sends
 * an entry's input, renamed where needed, as one POST and passes the answer through
 * `checklistView`, so a read and a change come back in the same shape. This interface is the
 * answer as the server sends it, and the view fills its gaps. The small input shapes are spread
 * into the entries, and the catalogue's tools join the same list at the end.
 */
interface Checklist {
  enabled?: boolean;
  frameworkGroups?: {
    /**
     * Renaming or deleting a group goes by this id, as `checklist_group_id` may be null.
     */
    work_item_group_id: number;
    checklist_group_id: number | null;
    name: string;
    required?: unknown;
    done: number;
    total: number;
    items?: { id: number; label?: string; title?: string; is_checked?: unknown }[];
  }[];
  /** Whether the company's rules allow the work item's next step. */
  frameworkGate?: unknown;
}

/**
 * Only an explicit false turns `enabled` off, so an empty answer becomes enabled true, no groups
 * and completion null. An item's empty label gives way to its title, and an `is_checked` of 1 or 0
 * becomes true or false.
 */
const checklistView = ({ enabled, frameworkGroups, frameworkGate }: Checklist) => ({
  enabled: enabled !== false,
  groups: (frameworkGroups ?? []).map(({ work_item_group_id, checklist_group_id, name, required, done, total, items }) => ({
    work_item_group_id,
    checklist_group_id,
    name,
    required: Boolean(required),
    done,
    total,
    items: (items ?? []).map(i => ({ id: i.id, label: i.label || i.title, is_completed: Boolean(i.is_checked) })),
  })),
  completion: frameworkGate ?? null,
});

/** A tool that calls one action of the server. `bodyOf` renames inputs for which the server has other names. */
const action = <S extends z.ZodRawShape>(
  name: ToolName,
  description: string,
  path: string,
  input: S,
  bodyOf: (input: z.infer<z.ZodObject<S>>) => object = given => given,
) =>
  tool({
    name,
    description,
    input,
    async run(given, client) {
      // Even the read is a POST. `api` looks for a missing record only on GET and would return an
      // empty one here, so `call` is used and the next line checks.
      const checklist = await client.call({ method: 'POST', path: `/check-lists/ajax-${path}`, body: bodyOf(given) });
      // A change whose answer lacks the checklist may still have been made, so only a read fails.
      // A change goes on with an empty record.
      if (!isRecord(checklist) && toolKind(name) === 'read') throw new Error(NO_RECORD);
      return checklistView(recordOf(checklist));
    },
  });

const workItem = { work_item_type: workItemType, work_item_id: whole().describe('Numeric id of the work item') };
const item = { item_id: whole() };
const group = { work_item_group_id: whole() };

/**
 * Without a `bodyOf`, the input names are the field names that the server gets, so renaming an
 * input changes the request. Two entries translate: an omitted `is_completed` is sent as
 * `is_checked` 1, and `group_ids` [7, 3] as `ordered_ids` [7, 3].
 */
export const checklistTools = [
  action(
    'get_work_item_checklist',
    "Read a work item's checklist: groups with their items and completion.",
    'fetch-work-item-checklist',
    workItem,
  ),
  action(
    'add_checklist_item',
    'Add an item to a checklist group on a work item (work_item_group_id from get_work_item_checklist).',
    'add-work-item-checklist-item',
    { ...workItem, ...group, label: text(1) },
  ),
  action('update_checklist_item', "Change a checklist item's text.", 'edit-work-item-checklist-item', {
    ...item,
    label: text(1),
  }),
  action(
    'complete_checklist_item',
    'Mark a checklist item complete (default) or, with is_completed false, incomplete.',
    'toggle-work-item-checklist-item',
    { ...item, is_completed: z.boolean().optional() },
    ({ item_id, is_completed }) => ({ item_id, is_checked: is_completed === false ? 0 : 1 }),
  ),
  action('delete_checklist_item', 'Delete a checklist item from a work item.', 'delete-work-item-checklist-item', item),
  action(
    'add_checklist_group',
    'Attach a catalogue checklist group (source_group_id from list_checklist_groups) to a work item.',
    'add-work-item-checklist-group',
    { ...workItem, source_group_id: whole() },
  ),
  action(
    'add_checklist_group_from_template',
    'Copy a checklist template (its group and items) onto a work item.',
    'add-work-item-checklist-group-from-template',
    { ...workItem, template_id: whole() },
  ),
  action(
    'create_custom_checklist_group',
    'Create a one-off checklist group on a work item (when the company allows custom groups).',
    'create-custom-work-item-checklist-group',
    { ...workItem, name: text(1) },
  ),
  action(
    'delete_work_item_checklist_group',
    'Remove a checklist group and its items from one work item (the catalogue group stays).',
    'delete-work-item-checklist-group',
    group,
  ),
  action('rename_checklist_group', 'Rename a checklist group on one work item.', 'rename-work-item-checklist-group', {
    ...group,
    name: text(1),
  }),
  action(
    'reorder_checklist_groups',
    "Set the order of a work item's checklist groups (work_item_group_id values in order).",
    'reorder-work-item-checklist-groups',
    { ...workItem, group_ids: z.array(whole()).min(1) },
    ({ group_ids, ...owner }) => ({ ...owner, ordered_ids: group_ids }),
  ),
  ...checklistCatalogueTools,
];
