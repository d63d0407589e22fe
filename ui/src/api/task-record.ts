// A task with everything that belongs to it, and how it is read from a server's answer.
import { numberOf, textOf } from '#contract/values.js';
import { anyText, flagOf, integer, list, record, textOrNull } from './readers.js';
import type { Source } from './source.js';
import { readPriority } from './task-fields.js';

/** The fields that name a task: enough for most of what works on one. */
export interface TaskDetail {
  id: number;
  uniq_id: string;
  case_no: number;
  title: string;
  custom_status_id: number;
  project: { id: number; uniq_id: string; name: string; short_name: string };
  /** The server it was read from. */
  source: Source;
}

export interface TaskComment {
  id: number;
  author_name?: string | null;
  author_last_name?: string | null;
  author_photo?: string | null;
  /** HTML or markdown, as its editor left it. */
  body: string;
  dt_created?: string | null;
  /** Older comments have this in place of `dt_created`. */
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

export interface TaskFile {
  id: number;
  file_name?: string | null;
  name?: string | null;
  /** An address on the web, or a path on the task's server. */
  url?: string | null;
  /** In bytes. */
  size?: number | null;
}

/** The server sends it with the task, and after each change of an item. */
export interface TaskChecklistData {
  enabled: boolean;
  total: number;
  done: number;
  groups: { id?: number | null; name?: string; items: { id: number; label: string; is_completed: boolean }[] }[];
}

export interface TaskRecord extends TaskDetail {
  /** The description, as HTML. */
  message?: string | null;
  status_name: string;
  /** `CLOSED_LEGEND` when the task is closed. */
  legend: number;
  /** 0 High, 1 Medium, 2 Low. */
  priority?: number;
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

export const readTaskComment = record<Required<TaskComment>>({
  id: integer,
  author_name: textOrNull,
  author_last_name: textOrNull,
  author_photo: textOrNull,
  body: anyText,
  dt_created: textOrNull,
  created: textOrNull,
});

const readActivity = record<Required<TaskActivity>>({
  id: integer,
  user_name: textOrNull,
  user_last_name: textOrNull,
  user_photo: textOrNull,
  action: textOf,
  at: textOf,
});

export const readTaskFile = record<Required<TaskFile>>({
  id: integer,
  file_name: textOrNull,
  name: textOrNull,
  url: textOrNull,
  size: numberOf,
});

export const readChecklist = record<TaskChecklistData>({
  enabled: flagOf,
  total: integer,
  done: integer,
  groups: list(
    record({ id: numberOf, name: anyText, items: list(record({ id: integer, label: anyText, is_completed: flagOf })) }),
  ),
});

export const readTaskRecord = record<Required<Omit<TaskRecord, 'source'>>>({
  id: integer,
  uniq_id: anyText,
  case_no: integer,
  title: anyText,
  custom_status_id: integer,
  project: record({ id: integer, uniq_id: anyText, name: anyText, short_name: anyText }),
  message: textOrNull,
  status_name: anyText,
  legend: integer,
  priority: readPriority,
  assign_to: numberOf,
  type_id: numberOf,
  type_short_name: textOrNull,
  milestone_id: numberOf,
  due_date: textOrNull,
  estimated_hours: numberOf,
  story_point: numberOf,
  labels: list(record({ id: integer, name: anyText })),
  dt_created: textOrNull,
  last_updated_at: textOrNull,
  checklist: readChecklist,
  subtasks: list(record({ id: integer, case_no: integer, title: anyText, status_name: anyText, legend: integer })),
  comments: list(readTaskComment),
  activities: list(readActivity),
  files: list(readTaskFile),
  filesTotal: integer,
});
