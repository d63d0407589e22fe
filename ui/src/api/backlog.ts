// The tasks of a project as the server pages them: each group on its own.
import { numberOf } from '#contract/values.js';
import { anyText, flagOf, integer, keyed, list, record, textOrNull, type Reader } from './readers.js';
import { apiGet, dueRecord } from './request.js';
import type { Source } from './source.js';
import { readPriority } from './task-fields.js';
import { readSprint, readStatus, readTaskType, type Sprint, type TaskStatus, type TaskType } from './tasks.js';

/** A task as lists and boards get it. */
export interface BacklogTask {
  id: number;
  uniq_id: string;
  /** Its number in the project. */
  case_no: number;
  title: string;
  type_id: number;
  type_short_name: string;
  custom_status_id: number;
  status_name: string;
  status_master_id: number;
  /** `CLOSED_LEGEND` when the task is closed. */
  legend: number;
  /** 0 High, 1 Medium, 2 Low. */
  priority: number;
  /** A user id; 0 or null for nobody. */
  assign_to: number | null;
  /** Its sprint; null for the backlog. */
  milestone_id: number | null;
  parent_task_id: number | null;
  /** Begins with the day: 2025-05-10. */
  due_date: string | null;
  story_point: number | null;
  /** In seconds, although it is written as "H:MM". */
  estimated_hours: number | null;
  last_updated_at: string | null;
  comment_count: number;
  /** The server it was read from. */
  source: Source;
}

export interface Member {
  user_id: number;
  name: string;
  raw_name: string;
  short_name: string;
  photo: string | null;
}

export interface FilterOption {
  value: number | string;
  label: string;
  /** Six hex digits. */
  color?: string | null;
}

/** The records are by group: "backlog" and sprint ids, "todo", user ids, ..., and "all" when nothing is grouped. */
export interface BacklogPage {
  tasksByGroup: Record<string, BacklogTask[]>;
  /** How many tasks each group has, loaded or not. */
  countsByGroup: Record<string, number>;
  hasMore: Record<string, boolean>;
  /** Where the next rows of the group begin. */
  offsets: Record<string, number>;
  /** How many tasks all groups have together. */
  grandTotal: number;
  members: Member[];
  types: TaskType[];
  statuses: TaskStatus[];
  sprints: Sprint[];
  filterOptions: { status: FilterOption[]; assignee: FilterOption[]; task_type: FilterOption[] };
}

const readBacklogTask = record<Omit<BacklogTask, 'source'>>({
  id: integer,
  uniq_id: anyText,
  case_no: integer,
  title: anyText,
  type_id: integer,
  type_short_name: anyText,
  custom_status_id: integer,
  status_name: anyText,
  status_master_id: integer,
  legend: integer,
  priority: readPriority,
  assign_to: numberOf,
  milestone_id: numberOf,
  parent_task_id: numberOf,
  due_date: textOrNull,
  story_point: numberOf,
  estimated_hours: numberOf,
  last_updated_at: textOrNull,
  comment_count: integer,
});
/** Tasks by group, as lists and boards get them from one server. */
export const readTasksBy = (source: Source): Reader<Record<string, BacklogTask[]>> =>
  keyed(list(task => ({ ...readBacklogTask(task), source })));

export const readMembers = list(
  record<Member>({ user_id: integer, name: anyText, raw_name: anyText, short_name: anyText, photo: textOrNull }),
);
export const readFilterOptions = list(record<FilterOption>({ value: anyText, label: anyText, color: textOrNull }));

const readBacklogPage = record<Omit<BacklogPage, 'tasksByGroup'>>({
  countsByGroup: keyed(integer),
  hasMore: keyed(flagOf),
  offsets: keyed(integer),
  grandTotal: integer,
  members: readMembers,
  types: list(readTaskType),
  statuses: list(readStatus),
  sprints: list(readSprint),
  filterOptions: record({ status: readFilterOptions, assignee: readFilterOptions, task_type: readFilterOptions }),
});

export async function fetchBacklog(query: Record<string, unknown>, source: Source): Promise<BacklogPage> {
  const answer = dueRecord(await apiGet('/scrum/api/backlog', source, query));
  return { ...readBacklogPage(answer), tasksByGroup: readTasksBy(source)(answer['tasksByGroup']) };
}
