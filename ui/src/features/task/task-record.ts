// A task as its own screen and the details pane show it.
import type { TaskDetail } from '../../api/tasks.js';
import type { TaskChecklistData } from './TaskChecklist.js';
import type { TaskFile } from './TaskFileRow.js';

export interface TaskComment {
  id: number;
  author_name?: string | null;
  author_last_name?: string | null;
  author_photo?: string | null;
  /** HTML or markdown, as its editor left it. */
  body: string;
  dt_created?: string | null;
  /** In place of the other on older ones. */
  created?: string | null;
}

export interface TaskActivity {
  id: number;
  user_name?: string | null;
  user_last_name?: string | null;
  user_photo?: string | null;
  /** What they did: "changed the status". */
  action: string;
  at: string;
}

export interface TaskRecord extends TaskDetail {
  /** The description, as HTML. */
  message?: string | null;
  status_name: string;
  /** `CLOSED_LEGEND` when the task is closed. */
  legend: number;
  /** 0 High, 1 Medium, 2 Low; some servers send the digit as text, or nothing. */
  priority?: number | string | null;
  /** A user id; 0 or nothing for nobody. */
  assign_to?: number | null;
  type_id?: number | null;
  type_short_name?: string | null;
  /** Its sprint; nothing for the backlog. */
  milestone_id?: number | null;
  /** Begins with the day: 2025-05-10. */
  due_date?: string | null;
  /** In seconds, although it is written as "H:MM". */
  estimated_hours?: number | null;
  story_point?: number | null;
  labels: { id: number; name: string }[];
  dt_created?: string | null;
  last_updated_at?: string | null;
  checklist?: TaskChecklistData;
  subtasks: { id: number; case_no?: number; title: string; status_name?: string; legend?: number }[];
  /** Oldest first. */
  comments: TaskComment[];
  activities: TaskActivity[];
  /** Newest first, and no more than the server puts on one page. */
  files: TaskFile[];
  filesTotal?: number;
}

/** Lays what was saved over the task that is shown. */
export type PatchTask = (change: Partial<TaskRecord>) => void;
