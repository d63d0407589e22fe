/*
 * Builds the starting checklist settings, groups and templates. Each call creates a new object and
 * new tables, so changes to one result do not reach another.
 */
import { Table } from '../core/table.js';
import type { CatalogueGroup, ChecklistFramework, ChecklistTemplate } from '../records.js';

/** A group that came with the product keeps its name and cannot be deleted. */
export interface StoredCatalogueGroup extends CatalogueGroup {
  /**
   * True for the first group below and false for the second, so both cases are in the starting
   * data.
   */
  system: boolean;
}

export interface StoredTemplate extends ChecklistTemplate {
  /**
   * The texts of the items, in order. The template's `groupId` is the number of a record in
   * `catalogueGroups`, so the two tables must be kept in step.
   */
  items: string[];
}

/** What the company has settled about checklists. */
export const startChecklistFramework = () => ({
  checklistRules: {
    enabled: true,
    allowCustomGroups: true,
    allowSystemGroupRename: false,
    enforcement: { story: 'warn', task: 'warn' },
    matrix: { 1: { story: true, task: false } },
  } as Omit<ChecklistFramework, 'groups'>,
  catalogueGroups: new Table<StoredCatalogueGroup>('Checklist group', [
    { id: 1, name: 'Definition of done', color: '#2e9e5b', active: true, system: true },
    { id: 2, name: 'Release', color: '#2f6fde', active: true, system: false },
  ]),
  checklistTemplates: new Table<StoredTemplate>('Checklist template', [
    {
      id: 1,
      name: 'Bug fix',
      groupId: 1,
      autoAttach: false,
      active: true,
      items: ['A test fails without the fix', 'Somebody else has tried it', 'The release notes name it'],
    },
  ]),
});
