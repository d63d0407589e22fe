// The records of the project servers that several families of tools read. Old servers leave fields out.

export interface ProjectRow {
  id: number;
  uniqId: string;
  name?: string;
  shortName?: string;
  description?: string | null;
  status?: unknown;
  isActive?: unknown;
  userId?: number;
  startDateIso?: string | null;
  endDateIso?: string | null;
  progressPct?: number;
  totalTasks?: number;
  totalUsers?: number;
  role?: string;
}

export interface TaskRow {
  id: number;
  uniq_id?: string;
  case_no?: number;
  title?: string;
  project_id?: number;
  project?: { id: number; uniq_id?: string; name?: string; short_name?: string } | null;
  status_name?: string | null;
  custom_status_id?: number | null;
  status_master_id?: number | null;
  effective_master_id?: number | null;
  priority?: number | string | null;
  type_id?: number | null;
  type_short_name?: string | null;
  type_name?: string | null;
  assign_to?: number | null;
  start_date?: string | null;
  gantt_start_date?: string | null;
  due_date?: string | null;
  /** In seconds, despite the name. */
  estimated_hours?: number | string | null;
  story_point?: number | null;
  /** The id of the sprint. */
  milestone_id?: number | null;
  epic_id?: number | null;
  feature_id?: number | null;
  parent_task_id?: number | null;
}

/** Another task on which this one waits (`type` says how), or to which it is linked (`type` is the relation's slug). */
export interface RelatedTask {
  id?: number;
  type: string;
  task_id: number;
  uniq_id?: string;
  case_no?: number;
  title?: string;
}

export interface Comment {
  id: number;
  user_id?: number;
  user_name?: string | null;
  author_name?: string | null;
  author_last_name?: string | null;
  body?: string | null;
  message?: string | null;
  dt_created?: string | null;
  created?: string | null;
}

export interface TaskDetail extends TaskRow {
  /** The description, as HTML. */
  message?: string | null;
  parent?: { id: number; case_no: number; title: string } | null;
  subtasks?: (TaskRow | { items: TaskRow[] })[];
  children?: (TaskRow | { items: TaskRow[] })[];
  dependencies?: RelatedTask[];
  taskLinks?: RelatedTask[];
  checklist?: unknown;
  /** Oldest first. */
  comments?: Comment[];
  files?: { id: number; name?: string; file_name?: string; original_name?: string }[];
  filesTotal?: number | null;
  labels?: { id: number }[];
  team_id?: number | null;
}

export interface TaskType {
  id: number;
  name: string;
  short_name?: string;
  /** Only on the types that belong to one project. */
  project_id?: number;
}

export interface Status {
  id: number;
  name: string;
  status_master_id: number;
}
