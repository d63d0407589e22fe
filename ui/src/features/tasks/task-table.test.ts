// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { beforeEach, describe, expect, test } from 'vitest';
import type { BacklogPage, BacklogTask } from '../../api/backlog.js';
import { applyVisibleOrder, mergeColumnOrder, readColumnPrefs } from './column-prefs.js';
import { fitColumns } from './list-columns.js';
import { nextSort, sortedBy, type TableSort } from './sort.js';
import { taskGroups, type GroupBy, type TaskGroup } from './task-groups.js';
import { useTaskSelection } from './use-task-selection.js';

describe('the columns of the list', () => {
  test.each([
    [['updated', 'key'], 'select updated key title type'],
    [['title', 'key'], 'select title type updated key'],
    [['type', 'only in the other table', 'select', 'type'], 'select key title type updated'],
  ])('are arranged by the stored order %j', (stored, order) => {
    expect(mergeColumnOrder(['select', 'key', 'title', 'type', 'updated'], stored).join(' ')).toBe(order);
  });

  test('that are hidden keep their places when others are moved past them', () => {
    expect(applyVisibleOrder(['select', 'a', 'hidden', 'b', 'c'], ['select', 'c', 'a', 'b'])).toEqual([
      'select',
      'c',
      'hidden',
      'a',
      'b',
    ]);
  });

  test.each([
    [584, [], 'title status type updated', ''],
    [583, [], 'title status type', 'updated'],
    [504, [], 'title status type', 'updated'],
    [503, [], 'title status', 'updated type'],
    [100, [], 'title status', 'updated type'],
    [484, ['type'], 'title status updated', ''],
    [484, ['type', 'status'], 'title status updated', ''], // the menu of the list could not bring the status back
    [0, [], 'title status type updated', ''], // not known yet
  ])('are hidden to fit into %i pixels, with %j hidden by the user', (width, hidden: string[], shown, gone) => {
    const columns = [
      { id: 'title' },
      { id: 'status', width: 132 },
      { id: 'type', option: 'Type', width: 100, givesWay: 2 },
      { id: 'updated', option: 'Updated', width: 80, givesWay: 1 },
    ];
    const { visible, autoHidden } = fitColumns(columns, hidden, width);
    expect(visible.map(({ id }) => id).join(' ')).toBe(shown);
    expect(autoHidden.join(' ')).toBe(gone);
  });
});

describe('the stored settings of the columns', () => {
  beforeEach(() => (globalThis.qvStored = {}));
  test.each([
    [{ 'qv.taskList.columns': '{"order":5,"hidden":["type",7]}' }, { order: [], hidden: ['type'] }],
    [
      { 'qv.taskList.columns': 'null', 'qv.taskList.hiddenColumns': '["type",null]' },
      { order: [], hidden: ['type'] },
    ],
    [
      { 'qv.taskList.columns': '{"order":["key"]}', 'qv.taskList.hiddenColumns': '["type"]' },
      { order: ['key'], hidden: [] },
    ],
    [
      { 'qv.taskList.columns': '{"order', 'qv.taskList.hiddenColumns': '["type"]' },
      { order: [], hidden: [] },
    ],
    [{}, { order: [], hidden: [] }],
  ])('%j', (stored, prefs) => {
    for (const [key, text] of Object.entries(stored)) qvStored[key] = text;
    expect(readColumnPrefs()).toEqual(prefs);
  });
});

test("a third click on a header restores the server's order", () => {
  let sort: TableSort = [{ id: 'key', desc: true }];
  const clicks = [1, 2, 3].map(() => (sort = nextSort(sort, 'title')));
  expect(clicks).toEqual([[{ id: 'title', desc: false }], [{ id: 'title', desc: true }], []]);
});

test('rows without a value come last in both directions, and equal ones keep their order', () => {
  const rows = [
    ['a', 10],
    ['b', null],
    ['c', 9],
    ['d', 10],
    ['e', ''],
  ] as const;
  const order = (desc: boolean) =>
    sortedBy(rows, row => row[1], desc)
      .map(row => row[0])
      .join('');
  expect([order(false), order(true)]).toEqual(['cadbe', 'adcbe']);
});

test.each<[GroupBy, string[], string[]]>([
  ['sprint', ['12', 'backlog', '9', '15'], ['Backlog', 'Nine', 'Twelve']],
  ['status', ['done', 'todo', 'other'], ['To do', 'Done']],
  ['priority', ['2', '0'], ['High', 'Low']],
  ['assignee', ['unassigned', '31', '7'], ['Ann Lee', '31', 'Unassigned']],
  ['none', ['all'], ['All tasks']],
])('the groups by %s have their order and names', (groupBy, keys, labels) => {
  const page = {
    tasksByGroup: Object.fromEntries(keys.map(key => [key, []])),
    ...{ countsByGroup: {}, hasMore: {} },
    sprints: [
      { id: 9, title: 'Nine' },
      { id: 12, title: 'Twelve' },
    ],
    members: [{ user_id: 7, raw_name: 'Ann Lee' }],
  };
  expect(taskGroups(groupBy, page as unknown as BacklogPage).map(group => group.label)).toEqual(labels);
});

test('while the list loads, a ticked heading waits for it, and an unticked one clears the rows in sight', () => {
  const group = (key: string, ...ids: number[]): TaskGroup => ({
    key,
    label: key,
    count: ids.length,
    tasks: ids.map(id => ({ id }) as BacklogTask),
    hasMore: false,
  });
  const [s1, s2, s3] = [group('1', 10, 11), group('2', 20), group('3', 30)];
  const nothing = () => {};
  const select = (groups: TaskGroup[] | null) => useTaskSelection(null, groups, nothing);
  const { result, rerender } = renderHook(select, { initialProps: [s1, s2, s3] as Parameters<typeof select>[0] });
  const { onSelectGroup, onSelectOnly } = result.current.actions;
  const selected = () => [...result.current.selected];
  act(() => onSelectGroup(s1, true));
  expect(selected()).toEqual([10, 11]);

  rerender(null);
  act(() => onSelectGroup(s1, false));
  act(() => onSelectGroup(s2, true));
  act(() => onSelectGroup(s3, true));
  expect(selected()).toEqual([]);
  rerender([group('1', 10), group('2', 20, 21), group('3', 11)]);
  expect(selected()).toEqual([20, 21, 11]);

  rerender(null);
  act(() => onSelectGroup(s1, true));
  act(() => onSelectOnly([]));
  rerender([s1, s2, s3]);
  expect(selected()).toEqual([]);
});
