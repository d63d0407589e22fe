/*
 * Writes a fortnight of time logs by rotating through the tasks of two people. The tasks must
 * already be in the world, with their assignees and statuses set.
 */
import type { Clock } from '../core/clock.js';
import type { World } from '../world.js';

/**
 * The empty entry gives some logs no description.
 */
const DONE = [
  'Looked into the cause',
  'First version',
  'Tests',
  'Answered questions of the review',
  'Talked it through with the team',
  '',
];
const HOURS = [
  ['09:00:00', '12:00:00', 3],
  ['13:00:00', '15:30:00', 2.5],
] as const;

/** Two logs of Ann and of Bo for each working day of the last two weeks. */
export function addTimeLogs(world: World, clock: Clock): void {
  for (let days = 14; days >= 1; days -= 1) {
    const task_date = clock.day(-days);
    // Skips Sunday (0) and Saturday (6). The date is read and asked in UTC, so the time zone of
    // the machine cannot shift the weekday.
    if ([0, 6].includes(new Date(`${task_date}T00:00:00Z`).getUTCDay())) continue;
    for (const user_id of [7, 8]) {
      const tasks = world.tasks.where(task => task.assign_to === user_id && task.custom_status_id !== 1);
      for (const [half, [start_time, end_time, hours]] of HOURS.entries()) {
        // Counts up by one within a day: 14 days ago gives 28 and 29, which with three tasks picks
        // the second and the third.
        const at = days * 2 + half;
        const task = tasks[at % tasks.length];
        // Without tasks the remainder is NaN, so nothing is found and the person gets no logs.
        if (!task) continue;
        world.timeLogs.add({
          user_id,
          project_id: task.project_id,
          task_id: task.id,
          task_date,
          start_time,
          end_time,
          total_hours: hours * 3600,
          break_time: 0,
          is_billable: half ? 0 : 1,
          description: DONE[at % DONE.length] ?? '',
        });
      }
    }
  }
}
