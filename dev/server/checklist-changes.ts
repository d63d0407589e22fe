import { EPIC, FEATURE, STORY } from './data/projects.js';
import type { StoredTemplate } from './data/checklist-framework.js';
import type { ChecklistGroup, Task } from './data/tasks.js';
import type { Id } from './records.js';
import type { World } from './world.js';

/** The work item that a checklist belongs to. */
export type Owner = Pick<ChecklistGroup, 'work_item_type' | 'work_item_id'>;

export const groupsOf = ({ checklistGroups }: World, { work_item_type, work_item_id }: Owner) =>
  checklistGroups.where(group => group.work_item_type === work_item_type && group.work_item_id === work_item_id);

/** Puts a group of the catalogue on a work item. `kind` decides whether it is required there. */
export function addCatalogueGroup(world: World, owner: Owner, groupId: Id, kind: string): ChecklistGroup {
  const { id, name } = world.catalogueGroups.need(groupId);
  const required = world.checklistRules.matrix[id]?.[kind] ?? false;
  return world.checklistGroups.add({ ...owner, checklist_group_id: id, name, required });
}

/** Copies the items of a template into its group, which is added if the work item does not have it. */
export function copyTemplate(world: World, owner: Owner, { groupId, items }: StoredTemplate, kind: string): void {
  const group =
    groupsOf(world, owner).find(item => item.checklist_group_id === groupId) ?? addCatalogueGroup(world, owner, groupId, kind);
  for (const label of items) world.checklistItems.add({ group_id: group.id, label, is_checked: false });
}

const KINDS: Record<Id, string> = { [EPIC]: 'epic', [FEATURE]: 'feature', [STORY]: 'story' };

/** A new task starts with the checklists that the company wants on all of them. */
export function attachTemplates(world: World, { id, type_id }: Task): void {
  if (!world.checklistRules.enabled) return;
  const owner = { work_item_type: 'task', work_item_id: id };
  for (const template of world.checklistTemplates) {
    if (template.autoAttach && template.active) copyTemplate(world, owner, template, KINDS[type_id] ?? 'task');
  }
}
