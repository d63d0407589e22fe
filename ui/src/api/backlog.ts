// The tasks of a project as the server pages them: each group on its own.
import { apiGet } from './request.js';
import type { Source } from './source.js';
import type { Sprint, TaskStatus, TaskType } from './tasks.js';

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
  /** 0 High, 1 Medium, 2 Low; some servers send the digit as text. */
  priority: number | string;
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
  /** Of the whole group. */
  countsByGroup: Record<string, number>;
  hasMore: Record<string, boolean>;
  /** Where the next rows of the group begin. */
  offsets: Record<string, number>;
  /** In all groups. */
  grandTotal: number;
  members: Member[];
  types: TaskType[];
  statuses: TaskStatus[];
  sprints: Sprint[];
  filterOptions: { status: FilterOption[]; assignee: FilterOption[]; task_type: FilterOption[] };
}

/** Without a source, the current project's server is asked. */
export const fetchBacklog = (query: Record<string, unknown>, source?: Source): Promise<BacklogPage> =>
  apiGet<BacklogPage>('/scrum/api/backlog', query, source);
