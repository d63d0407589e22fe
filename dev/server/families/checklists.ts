/*
 * Reads and changes the checklists attached to work items. A call names its target by work item,
 * by group or by item, and each of these ways leads to an owner, the pair of record type and id
 * under which groups are stored. Access to the owner is checked before a handler changes anything.
 * Handlers return that owner to a common wrapper, which marks a task as touched and builds the
 * answer from the tables, so the answer reflects the change just made.
 */
import { editableTask, projectFor } from '../access.js';
import { addCatalogueGroup, copyTemplate, groupsOf, type Owner } from '../checklist-changes.js';
import { Refusal } from '../core/refusal.js';
import { post, type Call, type Family } from '../core/route.js';
import type { ChecklistState, Id } from '../records.js';
import { touch } from '../task-changes.js';
import type { World } from '../world.js';

/** The checklists of work items of any type. Every call returns the whole checklist after the change. */
export const checklists: Family = {
  answers: 'data',
  routes: [
    post('/check-lists/ajax-fetch-work-item-checklist', call => stateOf(call.world, named(call))),
    post('/check-lists/ajax-add-work-item-checklist-item', change(addItem)),
    post('/check-lists/ajax-edit-work-item-checklist-item', change(editItem)),
    post('/check-lists/ajax-toggle-work-item-checklist-item', change(tickItem)),
    post('/check-lists/ajax-delete-work-item-checklist-item', change(deleteItem)),
    post('/check-lists/ajax-add-work-item-checklist-group', change(addGroup)),
    post('/check-lists/ajax-add-work-item-checklist-group-from-template', change(addTemplate)),
    post('/check-lists/ajax-create-custom-work-item-checklist-group', change(addCustomGroup)),
    post('/check-lists/ajax-delete-work-item-checklist-group', change(deleteGroup)),
    post('/check-lists/ajax-rename-work-item-checklist-group', change(renameGroup)),
    post('/check-lists/ajax-reorder-work-item-checklist-groups', change(reorder)),
  ],
};

/** The types of work items, and the records behind them. An epic is a task too: both names lead to the one checklist. */
const RECORDS = {
  epic: 'task',
  feature: 'task',
  story: 'task',
  task: 'task',
  defect: 'defect',
  test_defect: 'defect',
  test_scenario: 'scenario',
  test_case: 'case',
  project: 'project',
  program: 'program',
};

/**
 * Gives the type as it was sent, such as story, while the owner holds the record type, here task.
 * Adding a catalogue group or a template needs both.
 */
const kindOf = ({ body }: Call) => body.one('work_item_type', Object.keys(RECORDS) as (keyof typeof RECORDS)[]);

/** The work item that a call names. */
const named = (call: Call) =>
  visible(call, { work_item_type: RECORDS[kindOf(call)], work_item_id: call.body.id('work_item_id') });

/**
 * Refuses owners that the caller may not see, and otherwise returns the same object, so that calls
 * can be nested. Programs are always refused.
 */
function visible<T extends Owner>(call: Call, owner: T): T {
  const { tasks, defects, scenarios, cases } = call.world;
  const { work_item_type: type, work_item_id: id } = owner;
  if (type === 'program') throw new Refusal(404, 'Program not found.');
  const tables: Record<string, { need(id: Id): { project_id: Id } }> = {
    task: tasks,
    defect: defects,
    scenario: scenarios,
    case: cases,
  };
  // A project has no entry among the tables, so its own id serves as the project id. For the other
  // types the project comes from the record.
  projectFor(call, tables[type]?.need(id).project_id ?? id);
  return owner;
}

/**
 * Only tasks have a check of their own for editing. For the other types, seeing the project is
 * enough.
 */
function editable<T extends Owner>(call: Call, owner: T): T {
  if (owner.work_item_type === 'task') editableTask(call, owner.work_item_id);
  return visible(call, owner);
}

/** Runs a change, which returns whose checklist it was. */
function change(act: (call: Call) => Owner) {
  // The change runs first, so one that is refused with an exception leaves no trace on the task.
  return (call: Call) => {
    const owner = act(call);
    if (owner.work_item_type === 'task') touch(call, call.world.tasks.need(owner.work_item_id), 'changed the checklist');
    return stateOf(call.world, owner);
  };
}

/**
 * Builds the answer from the stored groups and items. Flags are kept as booleans but sent as 1 or
 * 0.
 */
function stateOf(world: World, owner: Owner): ChecklistState {
  const frameworkGroups = groupsOf(world, owner).map(({ id, checklist_group_id, name, required }) => {
    const items = world.checklistItems.where(item => item.group_id === id);
    return {
      work_item_group_id: id,
      checklist_group_id,
      name,
      required: required ? (1 as const) : (0 as const),
      done: items.filter(item => item.is_checked).length,
      total: items.length,
      items: items.map(item => ({ id: item.id, label: item.label, is_checked: item.is_checked ? (1 as const) : (0 as const) })),
    };
  });
  // A required group holds the gate shut while items remain: 2 done of 3 is open, 3 of 3 is not. A
  // required group without items counts as passed, since 0 is not less than 0.
  const open = frameworkGroups.filter(group => group.required && group.done < group.total).map(group => group.name);
  return { enabled: world.checklistRules.enabled, frameworkGate: { passed: open.length === 0, open }, frameworkGroups };
}

const groupOf = (call: Call) => editable(call, call.world.checklistGroups.need(call.body.id('work_item_group_id')));

/**
 * An item has no owner of its own, so the right to edit it comes from its group.
 */
function itemOf(call: Call) {
  const item = call.world.checklistItems.need(call.body.id('item_id'));
  return { item, group: editable(call, call.world.checklistGroups.need(item.group_id)) };
}

function addItem(call: Call): Owner {
  // This checks only that the work item is visible. The right to edit is checked on the group in
  // the next step.
  const owner = named(call);
  const group = groupOf(call);
  // The call names both a work item and a group, and they must belong together. Otherwise the
  // answer would show one work item while the item went to another.
  if (!groupsOf(call.world, owner).includes(group)) throw new Refusal(404, 'Checklist not found.');
  call.world.checklistItems.add({ group_id: group.id, label: call.body.line('label', 500), is_checked: false });
  return owner;
}

function editItem(call: Call): Owner {
  const { item, group } = itemOf(call);
  item.label = call.body.line('label', 500);
  return group;
}

function tickItem(call: Call): Owner {
  const { item, group } = itemOf(call);
  item.is_checked = call.body.one('is_checked', [0, 1]) === 1;
  return group;
}

function deleteItem(call: Call): Owner {
  const { item, group } = itemOf(call);
  call.world.checklistItems.remove(item.id);
  return group;
}

function addGroup(call: Call): Owner {
  const { world, body } = call;
  const owner = editable(call, named(call));
  const id = body.id('source_group_id');
  // Custom checklists have a null source, so they never count as the same checklist here.
  if (groupsOf(world, owner).some(group => group.checklist_group_id === id)) {
    throw new Refusal(409, 'This work item has the checklist already.');
  }
  return addCatalogueGroup(world, owner, id, kindOf(call));
}

function addTemplate(call: Call): Owner {
  const owner = editable(call, named(call));
  copyTemplate(call.world, owner, call.world.checklistTemplates.need(call.body.id('template_id')), kindOf(call));
  return owner;
}

function addCustomGroup(call: Call): Owner {
  const { world, body } = call;
  if (!world.checklistRules.allowCustomGroups) throw new Refusal(403, 'Your company allows no checklists of your own.');
  const owner = editable(call, named(call));
  // The owner's type and id are spread into the new group, which is how it is found again later.
  // The null marks it as having no catalogue group behind it.
  return world.checklistGroups.add({ ...owner, checklist_group_id: null, name: body.line('name', 255), required: false });
}

function deleteGroup(call: Call): Owner {
  const group = groupOf(call);
  // The items go together with their group, or they would point to a group that no longer exists.
  // The group object still serves as the owner for the answer.
  call.world.checklistItems.removeWhere(item => item.group_id === group.id);
  call.world.checklistGroups.remove(group.id);
  return group;
}

function renameGroup(call: Call): Owner {
  const { world, body } = call;
  const group = groupOf(call);
  // The rule applies only while the group is linked to a system group in the catalogue. Others can
  // be renamed freely.
  if (world.catalogueGroups.get(group.checklist_group_id)?.system && !world.checklistRules.allowSystemGroupRename) {
    throw new Refusal(403, 'This checklist keeps the name that it has in the catalogue.');
  }
  group.name = body.line('name', 255);
  return group;
}

function reorder(call: Call): Owner {
  const { world, body } = call;
  const owner = editable(call, named(call));
  const wanted = body.numbers('ordered_ids');
  const groups = groupsOf(world, owner);
  // Equal length together with every group being present also rules out duplicates: for groups 5
  // and 6, the list 5, 5 fails because 6 is missing.
  if (wanted.length !== groups.length || groups.some(group => !wanted.includes(group.id))) {
    throw new Refusal(400, 'ordered_ids must name every checklist of this work item once.');
  }
  // A table keeps its records in the order in which they were added.
  for (const group of wanted.map(id => world.checklistGroups.need(id))) {
    // Taking a record out and putting it back moves it to the end. With 5, 6 stored and 6, 5
    // wanted, moving 6 leaves 5, 6, and moving 5 then gives 6, 5. The records were all looked up
    // before the first removal.
    world.checklistGroups.remove(group.id);
    world.checklistGroups.put(group);
  }
  return owner;
}
