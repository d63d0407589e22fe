// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { readChecklist, readTaskDetail } from '../../api/task-detail.js';
import { formatActiveTime, formatSessionTokens } from './AgentSessionList.js';
import { countLanes } from './ProjectAgentActivity.js';
import { taskProgress } from './TaskSummary.js';

// Both formatters show a dash for zero, so that a session without data does not look measured.
test('a session says how long it was active and how many tokens it took', () => {
  // The times are seconds and are rounded down: 59 gives "0m", which differs from the dash for 0,
  // and 3660 gives one hour and one minute.
  expect([undefined, 0, 59, 3600, 3660].map(formatActiveTime)).toEqual(['-', '-', '0m', '1h 0m', '1h 1m']);
  // There is no unit above thousands, so a million stays "1000.0k".
  expect([0, 999, 1000, 1500, 1e6].map(formatSessionTokens)).toEqual(['-', '999', '1.0k', '1.5k', '1000.0k']);
});

test('a lane that only a card names comes after the others', () => {
  const cards = ['done', 'paused', 'done'].map(lane => ({ lane, task: {}, sessions: [] }));
  // The cast allows cards without real tasks, as countLanes reads nothing but their lane.
  const snapshot = { lanes: ['working', 'done'], cards } as unknown as Parameters<typeof countLanes>[0];
  expect(countLanes(snapshot)).toEqual([
    ['working', 0],
    ['done', 2],
    ['paused', 1],
  ]);
});

test("if a task's checklist is empty, its progress is that of its subtasks", () => {
  // Two of the three subtasks have the legend that counts as closed, hence 2 of 3.
  const task = readTaskDetail({ subtasks: [{ legend: 3 }, { legend: 1 }, { legend: 3 }] });
  const checklist = readChecklist({ enabled: true, total: 4, done: 1 });
  expect(taskProgress(task)).toEqual({ label: 'Subtasks', done: 2, total: 3 });
  // The subtasks are still there, so this also shows that a filled checklist takes precedence over
  // them.
  expect(taskProgress({ ...task, checklist })).toMatchObject({
    label: 'Checklist',
    done: 1,
  });
});
