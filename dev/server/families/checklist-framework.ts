/*
 * Answers the administrators' calls for the company's checklist settings: the rules, the catalogue
 * of groups and the templates filed under those groups. The route table wraps each handler in one
 * administrator check, so the handlers themselves contain none. They work directly on the shared
 * tables of the world, and a changed group is answered with the whole catalogue. Deleting a group
 * reaches further than the catalogue, into its templates and into the checklists of work items.
 */
import { needAdmin } from '../access.js';
import { Refusal } from '../core/refusal.js';
import { get, post, type Call, type Family } from '../core/route.js';
import type { CatalogueGroup, ChecklistFramework } from '../records.js';

const PAGE = 25;
const COLOR = '#8b919d';

/** The company's rules for checklists, with the catalogue of groups and templates. */
export const checklistFramework: Family = {
  answers: 'data',
  routes: [
    get('/settings/api/checklist-framework', admin(framework)),
    post('/settings/api/checklist-framework/save-group', admin(saveGroup)),
    post('/settings/api/checklist-framework/delete-group', admin(deleteGroup)),
    get('/settings/api/checklist-framework/templates', admin(templates)),
    get(
      '/settings/api/checklist-framework/template-items',
      admin(({ query, world }) => ({ items: world.checklistTemplates.need(query.id('id')).items })),
    ),
    post('/settings/api/checklist-framework/save-template', admin(saveTemplate)),
    post(
      '/settings/api/checklist-framework/delete-template',
      admin(({ body, world }) => world.checklistTemplates.remove(world.checklistTemplates.need(body.id('id')).id)),
    ),
  ],
};

/**
 * The check runs on each call, before the handler reads any input. Its result is not used, so a
 * refusal has to come as an exception.
 */
function admin<Answer>(run: (call: Call) => Answer) {
  return (call: Call) => {
    needAdmin(call, 'manage checklists');
    return run(call);
  };
}

const catalogue = ({ world }: Call): { groups: CatalogueGroup[] } => ({
  groups: [...world.catalogueGroups].map(({ id, name, color, active }) => ({ id, name, color, active })),
});

function framework(call: Call): ChecklistFramework {
  return { ...call.world.checklistRules, ...catalogue(call) };
}

function saveGroup(call: Call) {
  const { body, world } = call;
  const id = body.optionalId('id');
  // Without an id this stays undefined, which later means that a new group is added.
  const old = id ? world.catalogueGroups.need(id) : undefined;
  const name = body.line('name', 255).trim();
  // Leaving out the group itself lets it be saved under its own name, or with only the case
  // changed.
  const twin = world.catalogueGroups.find(group => group !== old && group.name.toLowerCase() === name.toLowerCase());
  if (twin) throw new Refusal(409, 'There is a checklist group of this name already.');
  if (old?.system && name !== old.name) throw new Refusal(403, 'This group came with the product and keeps its name.');
  // An empty colour keeps the stored one, and a new group falls back to the grey default.
  const color = body.text('color') || (old?.color ?? COLOR);
  if (!/^#[\da-f]{6}$/i.test(color)) throw new Refusal(400, 'color must be a colour such as #3366ff.');
  const fields = { name, color, active: body.flag('active') };
  // The fields leave out the system mark, so an edit cannot change it.
  if (old) Object.assign(old, fields);
  else world.catalogueGroups.add({ ...fields, system: false });
  return catalogue(call);
}

function deleteGroup(call: Call) {
  const { body, world } = call;
  const { id, system } = world.catalogueGroups.need(body.id('id'));
  if (system) throw new Refusal(403, 'This group came with the product and cannot be deleted.');
  world.catalogueGroups.remove(id);
  world.checklistTemplates.removeWhere(template => template.groupId === id);
  // The checklists stay on their work items, as groups of their own.
  for (const group of world.checklistGroups) if (group.checklist_group_id === id) group.checklist_group_id = null;
  return catalogue(call);
}

function templates({ query, world }: Call) {
  // Pages count from 1: page 2 starts at row 25 and ends before row 50.
  const from = (query.id('page') - 1) * PAGE;
  const rows = [...world.checklistTemplates].slice(from, from + PAGE);
  return { rows: rows.map(({ items: _items, ...template }) => template) };
}

function saveTemplate({ body, world }: Call) {
  const id = body.optionalId('id');
  // The group is looked up before anything is stored, so a template is not filed under an unknown
  // one.
  const fields = {
    name: body.line('name', 255),
    groupId: world.catalogueGroups.need(body.id('groupId')).id,
    items: body.texts('items'),
    autoAttach: body.flag('autoAttach'),
    active: body.flag('active'),
  };
  if (id) Object.assign(world.checklistTemplates.need(id), fields);
  else world.checklistTemplates.add(fields);
}
