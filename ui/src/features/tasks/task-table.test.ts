// @vitest-environment happy-dom
import { beforeEach, describe, expect, test } from 'vitest';
import type { BacklogPage } from '../../api/backlog.js';
import { applyVisibleOrder, mergeColumnOrder, readColumnPrefs } from './column-prefs.js';
import { buildListColumns, fitColumns } from './list-columns.js';
import { nextSort, sortedBy, type TableSort } from './sort.js';
import { taskGroups, type GroupBy } from './task-groups.js';

const none = new Map<never, never>();
const columns = buildListColumns({ members: none, types: none, statusColors: none, agents: none, qaAgents: none, now: 0 });
const ids = columns.map(column => column.id);

describe('the columns of the list', () => {
  test.each([
    [['updated', 'key'], 'select updated key title status priority assignee agent qa_agent type due_date story_point'],
    [['title', 'key'], 'select title status priority assignee agent qa_agent type due_date story_point updated key'],
    [
      ['type', 'sprint', 'estimate', 'select', 'type'],
      'select key title status priority assignee agent qa_agent type due_date story_point updated',
    ],
  ])('take their places around a stored order %j', (stored, order) => {
    expect(mergeColumnOrder(ids, stored).join(' ')).toBe(order);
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
    [1326, [], ''],
    [1325, [], 'updated'],
    [1241, [], 'updated type'],
    [1137, [], 'updated type story_point'],
    [1093, [], 'updated type story_point due_date'],
    [1009, [], 'updated type story_point due_date qa_agent'],
    [881, [], 'updated type story_point due_date qa_agent agent'],
    [300, [], 'updated type story_point due_date qa_agent agent priority'],
    [1198, ['agent'], ''],
    [26, [], ''],
  ])('give way in a pane %i pixels wide, with %j hidden by the user', (width, hidden, gone) => {
    const { visible, autoHidden } = fitColumns(columns, hidden, width - 26);
    expect(autoHidden.join(' ')).toBe(gone);
    expect(visible.map(column => column.id)).toEqual(ids.filter(id => !hidden.includes(id as never) && !autoHidden.includes(id)));
  });
});

describe('what is stored about columns', () => {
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

test('a third click on a header brings the order of the server back', () => {
  let sort: TableSort = [{ id: 'key', desc: true }];
  const clicks = [1, 2, 3].map(() => (sort = nextSort(sort, 'title')));
  expect(clicks).toEqual([[{ id: 'title', desc: false }], [{ id: 'title', desc: true }], []]);
});

test('rows without a value come last either way, and equal ones keep their order', () => {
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
])('groups by %s have their order and names', (groupBy, keys, labels) => {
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
