/*
 * Checks the tool catalogue and the helpers that describe it: the kind derived from a name, the
 * sentence for the activity log, the keyword search and the JSON schema given to agents. One
 * catalogue is built up front and only read, so the tests do not depend on their order. The exact
 * counts in the search test depend on the real tools, so adding or renaming a tool can change
 * them.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { buildCatalog } from './catalog.js';
import { findTools } from './find-tools.js';
import { text } from './inputs.js';
import { summarize } from './summary.js';
import { jsonSchemaOf, toolKind } from './tool.js';

const catalog = buildCatalog({ wikiPageLimit: () => undefined });

test('a name says what a tool may do', () => {
  // The first verb alone does not decide: add_task_comment is a comment, while
  // add_checklist_group_from_template is a create.
  const kinds = {
    get_task_comment: 'read',
    list_wiki_comments: 'read',
    resolve_wiki_comment: 'comment',
    add_task_comment: 'comment',
    delete_test_step: 'delete',
    add_checklist_group_from_template: 'create',
    find_wiki_people: 'update',
    link_defect: 'update',
  };
  // The name is compared along with the kind so that a failure shows which tool it was.
  for (const [name, kind] of Object.entries(kinds)) expect([name, toolKind(name)]).toEqual([name, kind]);
});

// Ids such as task_id do not appear in the sentences, and a comment of 300 characters is told with
// its first 120. The fourth column is the wording for a call still pending, and is checked where
// given.
test.each<[name: string, input: Record<string, unknown>, done: string, pending?: string]>([
  ['create_task', { project_id: '12', title: 'Review notes' }, 'Created task "Review notes"', 'Create task "Review notes"'],
  [
    'update_task',
    { task_id: '5', priority: 'high', due_date: '2026-10-09', source: 'v4' },
    'Updated task: priority high, due date 2026-10-09, source v4',
  ],
  ['start_sprint', { sprint_id: '3' }, 'Started sprint', 'Start sprint'],
  ['resolve_wiki_comment', { comment_id: 9 }, 'resolve wiki comment', 'Resolve wiki comment'],
  ['update_task', { task_id: '5', custom_status_id: 3 }, 'Updated task', 'Update task'],
  ['reorder_checklist_groups', { group_ids: [1], work_item: { a: null } }, 'Reordered checklist groups: work item {"a":null}'],
  [
    'create_handoff',
    { task_id: '5', state: 'ready_for_qa', summary: 'All of it' },
    'Created handoff: state ready_for_qa, summary All of it',
    'Create handoff: state ready_for_qa, summary All of it',
  ],
  ['list_task_comments', { task_id: '5' }, 'List task comments', 'List task comments'],
  ['add_task_comment', { body: 'x'.repeat(300) }, `Added task comment "${'x'.repeat(120)}"`],
])('%s %j is told as %s', (name, input, done, pending) => {
  expect(summarize(name, input)).toBe(done);
  if (pending) expect(summarize(name, input, true)).toBe(pending);
});

test('tools are found by keywords, best first', () => {
  const names = (query?: string, limit?: number) => findTools(catalog, query, limit).map(t => t.name);
  // A query of nothing but separators counts as no query and returns the whole catalogue.
  expect(names(' ,- ')).toHaveLength(catalog.length);
  expect(findTools(catalog)[0]).toEqual({ name: 'list_projects', kind: 'read' });
  expect(names('task comments')).toHaveLength(5);
  // A limit of 50 still gives 10 tools, so the search has its own ceiling.
  expect(names('task', 50)).toHaveLength(10);
  expect(names('dependencies', 1)).toEqual(['list_task_dependencies']);
  expect(findTools(catalog, 'subtask')[0]).toMatchObject({
    name: 'create_subtask',
    input: { type: 'object', required: ['parent_task_id', 'title'] },
  });
});

test('every tool has a description and a schema that agents accept', () => {
  for (const { name, description, input } of catalog) {
    expect(name).toMatch(/^[a-z0-9_]+$/);
    expect(description).not.toBe('');
    expect(jsonSchemaOf(input)['properties']).toHaveProperty('source');
  }
  // A name used twice would make the set smaller than the catalogue.
  expect(new Set(catalog.map(t => t.name)).size).toBe(catalog.length);
});

test('lengths count UTF-16 units, and the schema contains them', () => {
  const schema = text(2, 3);
  // The emoji is one character but two units, so it meets the minimum of 2; two of them make 4 and
  // exceed the maximum of 3.
  expect(['a', '😀', 'abc', '😀😀'].map(v => schema.safeParse(v).success)).toEqual([false, true, true, false]);
  expect(jsonSchemaOf(z.object({ v: schema.optional().describe('Why') }))).toEqual({
    type: 'object',
    properties: { v: { type: 'string', minLength: 2, maxLength: 3, description: 'Why' } },
  });
});
