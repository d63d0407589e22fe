/*
 * Pins down how due dates and comment times are worded. The first test holds the clock at one late
 * evening and varies the due date, the second applies a status edit to a closed task, and the
 * third feeds in unusable times.
 */
import { expect, test } from 'vitest';
import { taskEdits } from '../../api/task-edits.js';
import { dueSummary, formatCommentTime, formatShortDate } from './task-dates.js';

test('how long until a task is due', () => {
  const due = (due_date: string | null, legend = 1) => {
    // Months count from 0, so this is March 28 at 23:30 local time. With half an hour left in the
    // day, March 29 must still read "1 day left", which shows that calendar days are counted, not
    // hours.
    const { label, hint, late } = dueSummary({ due_date, legend }, new Date(2026, 2, 28, 23, 30).getTime());
    return [label, hint, late];
  };
  expect(due(null)).toEqual(['No due date', 'Set one in Details', false]);
  expect(due('2026-03-28')).toEqual(['Mar 28, 2026', 'Due today', false]);
  expect(due('2026-03-29T00:00:00Z')).toEqual(['Mar 29, 2026', '1 day left', false]);
  expect(due('2026-03-31')).toEqual(['Mar 31, 2026', '3 days left', false]); // across the change to summer time
  expect(due('2026-03-27')).toEqual(['Mar 27, 2026', '1 day overdue', true]);
  expect(due('2026-03-26')).toEqual(['Mar 26, 2026', '2 days overdue', true]);
  expect(due('2026-03-26', 3)).toEqual(['Mar 26, 2026', 'Task closed', false]);
});

test('a task that is reopened is due again at once', () => {
  const statuses = [{ id: 8, name: 'Open', color: '', status_master_id: 1, seq: 1 }];
  // The edit is spread last so that it can replace the closed legend of 3.
  const task = { due_date: '2026-03-28', legend: 3, ...taskEdits.status('8', statuses).change };
  expect(dueSummary(task, new Date(2026, 2, 28).getTime()).hint).toBe('Due today');
});

test('missing and invalid times', () => {
  expect([null, '', 'soon'].map(formatShortDate)).toEqual(['-', '-', '-']);
  expect([undefined, '', 'soon'].map(formatCommentTime)).toEqual(['', '', '']);
});
