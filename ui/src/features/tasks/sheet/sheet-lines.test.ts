// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { BacklogPage, BacklogTask } from '../../../api/backlog.js';
import { sheetLines } from './sheet-lines.js';

const task = (id: number, fields: Partial<BacklogTask>) => ({ id, case_no: id, title: `T${id}`, ...fields }) as BacklogTask;
/**
 * Covers the ways in which a value can be missing: null, an empty date, the assignee 0, and sprint
 * 99, which is not in the list.
 */
const tasks = [
  task(1, { assign_to: 7, due_date: null, milestone_id: 12 }),
  task(2, { assign_to: 0, due_date: '2026-05-10', milestone_id: null }),
  task(3, { assign_to: 9, due_date: '2026-05-09', milestone_id: 9 }),
  task(4, { assign_to: 8, due_date: '', milestone_id: 99 }),
];
/**
 * Member 7 counts as Émile, not zoe. The sprint titles differ in case and in their number of
 * digits, so plain text order would put Sprint 10 first.
 */
const lists = {
  members: [
    { user_id: 7, name: 'zoe', raw_name: 'Émile' },
    { user_id: 8, name: 'Adam' },
    { user_id: 9, name: 'emile' },
  ] as BacklogPage['members'],
  types: [],
  statuses: [],
  sprints: [
    { id: 9, title: 'Sprint 10' },
    { id: 12, title: 'sprint 9' },
  ] as unknown as BacklogPage['sprints'],
};
const group = { key: 'a', label: 'A', count: 9, tasks, hasMore: true };
const grouped = { placeOf: (row: BacklogTask) => row, grouped: true, collapsed: new Set<string>(), sort: [], lists };
const keys = (lines: readonly { key: string }[]) => lines.map(line => line.key.replace('task ', '')).join(' ');

// Tasks 1 and 3 have names that compare as equal, so they keep their given order in both
// directions. The agent column has no sort value and leaves the order alone.
test.each([
  ['assignee', false, '4 1 3 2'],
  ['assignee', true, '1 3 4 2'],
  ['due_date', false, '3 2 1 4'],
  ['due_date', true, '2 3 1 4'],
  ['sprint', false, '1 3 2 4'],
  ['agent', false, '1 2 3 4'],
])('by %s, descending %s: names count, not ids, and missing values come last', (id, desc, order) => {
  const lines = sheetLines([{ ...group, hasMore: false }], { ...grouped, grouped: false, sort: [{ id, desc }] });
  expect(keys(lines)).toBe(order);
});

test('a row keeps its place while it is edited', () => {
  const [first, ...others] = tasks;
  const edited = { ...group, hasMore: false, tasks: [{ ...first!, due_date: '2026-05-08' }, ...others] };
  // For task 1 this returns the row from before the edit, which has no date. It therefore stays
  // behind 3 and 2, though its new date would put it first.
  const placeOf = (row: BacklogTask) => (row.id === 1 ? first! : row);
  const sort = [{ id: 'due_date', desc: false }];
  expect(keys(sheetLines([edited], { ...grouped, grouped: false, sort }))).toBe('1 3 2 4');
  expect(keys(sheetLines([edited], { ...grouped, grouped: false, sort, placeOf }))).toBe('3 2 1 4');
});

test('only the heading of a folded group is left; without groups nothing can be folded', () => {
  // The key stays in the set for the ungrouped case too, where it must have no effect: there would
  // be no heading to unfold the group with.
  const collapsed = new Set(['a']);
  expect(keys(sheetLines([group], grouped))).toBe('group a 1 2 3 4 more a');
  expect(keys(sheetLines([group], { ...grouped, collapsed }))).toBe('group a');
  expect(keys(sheetLines([group], { ...grouped, collapsed, grouped: false }))).toBe('1 2 3 4 more a');
});
