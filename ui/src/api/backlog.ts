// The tasks of a project. The server sends each group of them in pages of its own.
import { numberOf } from '#contract/values.js';
import { anyText, flagOf, integer, keyed, list, record, textOrNull, type Reader } from './readers.js';
import { apiRecord } from './request.js';
import type { Source } from './source.js';
import { readPriority } from './task-fields.js';
import { readSprint, readStatus, readTaskType } from './tasks.js';

/** A task in lists and boards. */
const readBacklogTask = record({
  id: integer,
  uniq_id: anyText,
  /** Its number in the project. */
  case_no: integer,
  title: anyText,
  type_id: integer,
  type_short_name: anyText,
  type_name: anyText,
  custom_status_id: integer,
  status_name: anyText,
  status_master_id: integer,
  /** `CLOSED_LEGEND` when the task is closed. */
  legend: integer,
  /** 0 High, 1 Medium, 2 Low. */
  priority: readPriority,
  /** The user's id; 0 or null if the task is not assigned. */
  assign_to: numberOf,
  /** The id of its sprint; null for the backlog. */
  milestone_id: numberOf,
  parent_task_id: numberOf,
  /** Begins with the date: 2025-05-10. */
  due_date: textOrNull,
  story_point: numberOf,
  /** In seconds, although the user enters "H:MM". */
  estimated_hours: numberOf,
  last_updated_at: textOrNull,
  comment_count: integer,
});
/** A task with its server. */
export type BacklogTask = ReturnType<typeof readBacklogTask> & { source: Source };

/** Reads tasks by group, all from one server. */
export const readTasksBy = (source: Source): Reader<Record<string, BacklogTask[]>> =>
  keyed(list(task => ({ ...readBacklogTask(task), source })));

export const readMember = record({
  user_id: integer,
  name: anyText,
  raw_name: anyText,
  short_name: anyText,
  photo: textOrNull,
});
export type Member = ReturnType<typeof readMember>;

export const readFilterOption = record({
  /** An id, or a name such as "unassigned". */
  value: anyText,
  label: anyText,
  /** Six hex digits. */
  color: textOrNull,
});
export type FilterOption = ReturnType<typeof readFilterOption>;

const readBacklogPage = record({
  /** The number of tasks in each group, whether loaded or not. */
  countsByGroup: keyed(integer),
  hasMore: keyed(flagOf),
  /** The position of the next rows in each group. */
  offsets: keyed(integer),
  /** The number of tasks in all groups. */
  grandTotal: integer,
  members: list(readMember),
  types: list(readTaskType),
  statuses: list(readStatus),
  sprints: list(readSprint),
  filterOptions: record({
    status: list(readFilterOption),
    assignee: list(readFilterOption),
    task_type: list(readFilterOption),
  }),
});
/** The records are by group: "backlog" and sprint ids, "todo", user ids and so on, or "all" without groups. */
export type BacklogPage = ReturnType<typeof readBacklogPage> & { tasksByGroup: Record<string, BacklogTask[]> };

export async function fetchBacklog(query: Record<string, unknown>, source: Source): Promise<BacklogPage> {
  const answer = await apiRecord('/scrum/api/backlog', source, query);
  return { ...readBacklogPage(answer), tasksByGroup: readTasksBy(source)(answer['tasksByGroup']) };
}
