/*
 * Words the dates of a task for display. Server times are parsed first, and a missing or
 * unreadable one gets a fixed fallback. The due summary compares calendar days and takes the
 * current time as an argument, so its result depends on what the caller passes.
 */
import { counted } from '#contract/counted.js';
import { CLOSED_LEGEND } from '../../api/tasks.js';
import { formatDate } from '../../kit/dates.js';
import { daysBetween, localDay, parseServerTime, today } from '../../shared/format/dates.js';
import { formatMoment } from '../../shared/format/format-time.js';
import type { TaskDetail } from '../../api/task-detail.js';

/** The date of a server's time; "-" if there is none. */
export function formatShortDate(value: string | null | undefined): string {
  const time = parseServerTime(value);
  return time === null ? '-' : formatDate(time);
}

/** Returns, for example, "Jun 18, 10:30 AM"; empty if there is no time. */
export function formatCommentTime(value: string | null | undefined): string {
  const time = parseServerTime(value);
  return time === null ? '' : formatMoment(time);
}

const days = (count: number) => counted(count, 'day');

export interface DueSummary {
  label: string;
  hint: string;
  late: boolean;
}

export function dueSummary(task: Pick<TaskDetail, 'due_date' | 'legend'>, now: number): DueSummary {
  const day = localDay(task.due_date);
  if (!day) return { label: 'No due date', hint: 'Set one in Details', late: false };
  // Negative once the day has passed: on March 28, a task due on March 26 gives -2 and reads "2
  // days overdue".
  const left = daysBetween(today(now), day);
  const label = formatDate(day);
  // Has to come before the check for lateness, or a closed task with a past date would be shown as
  // overdue.
  if (task.legend === CLOSED_LEGEND) return { label, hint: 'Task closed', late: false };
  if (left < 0) return { label, hint: `${days(-left)} overdue`, late: true };
  return { label, hint: left === 0 ? 'Due today' : `${days(left)} left`, late: false };
}
