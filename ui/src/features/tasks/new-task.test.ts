// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { NEW_TASK_DEFAULTS, newTaskBody, newTaskProblems, offeredTypes, type NewTaskForm } from './new-task.js';

/**
 * The title is filled in by default, so a case that doesn't set one passes the title check and can
 * test another field.
 */
const form = (fields: Partial<NewTaskForm>): NewTaskForm => ({ ...NEW_TASK_DEFAULTS, title: 'A', ...fields });
/**
 * The JSON round trip drops keys whose value is undefined, so the expectations describe the body
 * as it looks once serialised.
 */
const sent = (fields: Partial<NewTaskForm>) => JSON.parse(JSON.stringify(newTaskBody(11, form(fields)))) as object;

test('empty fields are left to the server', () => {
  expect(sent({ title: ' A ', storyPoints: ' ', estimate: ' ' })).toEqual({
    project_id: 11,
    title: 'A',
    description: '',
    priority: '1',
  });
  const ids = { typeId: '1', assignee: '7', sprint: '21', agent: '2' };
  // Full-width digits and the full-width colon are turned into plain ones, and the hours may have
  // more than two digits.
  expect(sent({ ...ids, dueDate: '2026-05-10', storyPoints: '３', estimate: ' 100：00 ' })).toMatchObject({
    type_id: 1,
    assign_to: 7,
    milestone_id: 21,
    due_date: '2026-05-10',
    story_point: 3,
    estimated_hours: '100:00',
  });
});

test('a description is sent as HTML that looks as it was typed, without links, which would not follow a correction', () => {
  // The blank line becomes a paragraph of its own, the two leading spaces of a line are kept as
  // non-breaking ones, and the final line break adds no paragraph.
  expect(sent({ description: ' Steps:\n\n1. open <Login>\n  & wait\nhttps://a.test/17\n' })).toMatchObject({
    description: '<p>Steps:</p><p><br></p><p>1. open &lt;Login&gt;</p><p>&nbsp;&nbsp;&amp; wait</p><p>https://a.test/17</p>',
  });
});

// Each failing case but the last also has a later field that is wrong, such as the estimate 1:5 or
// the missing type.
test.each<[Partial<NewTaskForm>, boolean, string | undefined]>([
  [{}, true, undefined],
  [{ title: ' ', estimate: '1:5' }, false, 'Title cannot be empty'],
  [{ description: 'x'.repeat(20_001) }, false, 'Keep the description under 20000 characters.'],
  [{ estimate: '1:5' }, false, 'Choose a type. This project has no default task type.'],
  [{ typeId: '1', storyPoints: '5.5', estimate: '1:5' }, false, 'Story points must be a whole number (0 or more)'],
  [{ estimate: '1:5' }, true, 'Use HH:MM, e.g. 2:30'],
])('of all errors, the first one is shown: case %#', (fields, hasDefaultType, problem) => {
  // This relies on the key order of the object that newTaskProblems returns. When nothing is
  // wrong, find gives undefined.
  expect(Object.values(newTaskProblems(form(fields), hasDefaultType)).find(Boolean)).toBe(problem);
});

test('features are not offered as a type', () => {
  // The second is caught by its name in any letter case, the third by its short name. The fourth
  // stays, as only the start of either text counts.
  const types = [
    { id: 1, name: 'Bug', short_name: 'bug' },
    { id: 2, name: 'FEATURE', short_name: 'x' },
    { id: 3, name: 'Big thing', short_name: 'Feat' },
    { id: 4, name: 'No feature', short_name: 'nof' },
  ];
  expect(offeredTypes(types).map(type => type.id)).toEqual([1, 4]);
});
