// The tasks of a project as the server pages them: each group on its own.
import { numberOf } from '#contract/values.js';
import { anyText, flagOf, integer, keyed, list, record, textOrNull, type Reader } from './readers.js';
import { apiRecord } from './request.js';
import type { Source } from './source.js';
import { readPriority } from './task-fields.js';
import { readSprint, readStatus, readTaskType } from './tasks.js';

/** A task as lists and boards get it. */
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
  /** A user id; 0 or null for nobody. */
  assign_to: numberOf,
  /** Its sprint; null for the backlog. */
  milestone_id: numberOf,
  parent_task_id: numberOf,
  /** Begins with the day: 2025-05-10. */
  due_date: textOrNull,
  story_point: numberOf,
  /** In seconds, although it is written as "H:MM". */
  estimated_hours: numberOf,
  last_updated_at: textOrNull,
  comment_count: integer,
});
/** With the server that it was read from. */
export type BacklogTask = ReturnType<typeof readBacklogTask> & { source: Source };

/** Tasks by group, as lists and boards get them from one server. */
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
  /** How many tasks each group has, loaded or not. */
  countsByGroup: keyed(integer),
  hasMore: keyed(flagOf),
  /** Where the next rows of the group begin. */
  offsets: keyed(integer),
  /** How many tasks all groups have together. */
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
/** The records are by group: "backlog" and sprint ids, "todo", user ids, ..., and "all" when nothing is grouped. */
export type BacklogPage = ReturnType<typeof readBacklogPage> & { tasksByGroup: Record<string, BacklogTask[]> };

export async function fetchBacklog(query: Record<string, unknown>, source: Source): Promise<BacklogPage> {
  const answer = await apiRecord('/scrum/api/backlog', source, query);
  return { ...readBacklogPage(answer), tasksByGroup: readTasksBy(source)(answer['tasksByGroup']) };
}
