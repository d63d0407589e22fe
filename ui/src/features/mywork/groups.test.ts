/*
 * Checks groupMyTasks with a fixed time, so that the results do not depend on the day of the run.
 * A small factory builds tasks, and a helper turns the groups into strings such as "Today: 06", so
 * one comparison covers the groups, their order and the order of tasks inside them. The cases go
 * through the four groupings and the sorting within a group.
 */
import { describe, expect, test } from 'vitest';
import type { MyTaskItem } from '../../api/my-tasks.js';
import { groupMyTasks, type MyWorkGroupBy } from './groups.js';

/**
 * Months count from zero, so 4 is May. The time is local, like the days that tasks are due.
 */
const WEDNESDAY = new Date(2026, 4, 6, 15).getTime();
/**
 * One minute into Sunday, when no day of the week is left: the 11th must be "Later", although it
 * is tomorrow.
 */
const SUNDAY = new Date(2026, 4, 10, 0, 1).getTime();

/**
 * Sets just the fields that grouping reads, hence the cast. The project id is 5 on both servers,
 * so the source alone has to keep their projects apart.
 */
const item = (title: string, o: { due?: string; priority?: number | string; source?: string; sprint?: object } = {}) => {
  const { due = null, priority = 1, source = 'qd', sprint = null } = o;
  const projectName = source === 'v4' ? 'Vega' : 'Alpha';
  const task = { title, due_date: due, priority };
  return { task, projectId: 5, projectName, source, sprint } as unknown as MyTaskItem;
};
/** "Label: titles" of each group. */
const grouped = (items: MyTaskItem[], by: MyWorkGroupBy, now = WEDNESDAY) =>
  groupMyTasks(items, by, now).map(({ label, items }) => `${label}: ${items.map(({ task }) => task.title).join(' ')}`);

/**
 * The title is the day of the month, cut from the date. "soon" is too short for that and becomes
 * its own title; as it is no date, it must end up under "No due date".
 */
const days = ['2026-05-05', '2026-05-06', '2026-05-07 09:30:00', '2026-05-10', '2026-05-11', 'soon'].map(due =>
  item(due.slice(8, 10) || due, { due }),
);

describe('tasks are grouped', () => {
  test('by due day, the week ending on Sunday', () => {
    expect(grouped(days, 'due')).toEqual(['Overdue: 05', 'Today: 06', 'This week: 07 10', 'Later: 11', 'No due date: soon']);
    expect(grouped(days, 'due', SUNDAY)).toEqual(['Overdue: 05 06 07', 'Today: 10', 'Later: 11', 'No due date: soon']);
  });

  test('by sprint: running ones first, each of its own project, the backlog last', () => {
    // The id is 3 for both running sprints, so a key made from the sprint id alone would merge
    // them.
    const sprint = (start_date: string | null, is_started: number) => ({ id: 3, title: 'S1', start_date, is_started });
    const items = [
      item('none'),
      item('next', { sprint: { ...sprint('2026-05-20', 0), id: 4, title: 'S2' } }),
      item('undated', { sprint: { ...sprint(null, 0), id: 6, title: 'S0' } }),
      item('v4', { source: 'v4', sprint: sprint('2026-05-04', 1) }),
      item('desktop', { sprint: sprint('2026-05-01', 1) }),
    ];
    // Both S1 run, and the one that started on 1 May precedes the one of 4 May. S0 follows S2
    // despite its label, because a sprint without a start date sorts after dated ones.
    expect(grouped(items, 'sprint')).toEqual(['S1: desktop', 'S1: v4', 'S2: next', 'S0: undated', 'Backlog: none']);
    expect(groupMyTasks(items, 'sprint', WEDNESDAY).map(({ hint }) => hint)).toEqual([
      'Alpha',
      'Vega',
      'Alpha',
      'Alpha',
      'Not in a sprint',
    ]);
  });

  test('by project, although both servers count theirs from one', () => {
    expect(grouped([item('v4', { source: 'v4' }), item('desktop')], 'project')).toEqual(['Alpha: desktop', 'Vega: v4']);
  });

  test('by priority, within a group by due day and then by priority', () => {
    // One priority is a string, and "high" has no due date, which puts it behind the two dated
    // tasks of its group.
    const items = [
      item('low', { priority: '2' }),
      item('high', { priority: 0 }),
      item('late', { priority: 0, due: '2026-06-01' }),
      item('soon', { priority: 0, due: '2026-05-07' }),
    ];
    expect(grouped(items, 'priority')).toEqual(['High priority: soon late high', 'Low priority: low']);
    expect(grouped(items, 'project')).toEqual(['Alpha: soon late high low']);
  });
});
