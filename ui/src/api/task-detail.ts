// A task with everything that belongs to it, and how it is read from a server's answer.
import { numberOf, textOf } from '#contract/values.js';
import { anyText, flagOf, integer, list, record, textOrNull } from './readers.js';
import type { Source } from './source.js';
import { readPriority } from './task-fields.js';

export const readTaskComment = record({
  id: integer,
  author_name: textOrNull,
  author_last_name: textOrNull,
  author_photo: textOrNull,
  /** HTML or Markdown, depending on the editor. */
  body: anyText,
  dt_created: textOrNull,
  /** Older comments have this instead of `dt_created`. */
  created: textOrNull,
});
export type TaskComment = ReturnType<typeof readTaskComment>;

const readActivity = record({
  id: integer,
  user_name: textOrNull,
  user_last_name: textOrNull,
  user_photo: textOrNull,
  /** What the person did, such as "changed the status". */
  action: textOf,
  at: textOf,
});
export type TaskActivity = ReturnType<typeof readActivity>;

export const readTaskFile = record({
  id: integer,
  file_name: textOrNull,
  name: textOrNull,
  /** A web address, or a path on the task's server. */
  url: textOrNull,
  /** In bytes. */
  size: numberOf,
});
export type TaskFile = ReturnType<typeof readTaskFile>;

/** The server sends a checklist with its task, and after each change of an item. */
export const readChecklist = record({
  enabled: flagOf,
  total: integer,
  done: integer,
  groups: list(
    record({ id: numberOf, name: anyText, items: list(record({ id: integer, label: anyText, is_completed: flagOf })) }),
  ),
});
export type TaskChecklistData = ReturnType<typeof readChecklist>;

export const readTaskDetail = record({
  id: integer,
  uniq_id: anyText,
  case_no: integer,
  title: anyText,
  project: record({ id: integer, uniq_id: anyText, name: anyText, short_name: anyText }),
  /** The description, as HTML. */
  message: textOrNull,
  custom_status_id: integer,
  status_name: anyText,
  /** `CLOSED_LEGEND` when the task is closed. */
  legend: integer,
  /** 0 High, 1 Medium, 2 Low. */
  priority: readPriority,
  /** The user's id; 0 or null if the task is not assigned. */
  assign_to: numberOf,
  type_id: numberOf,
  type_short_name: textOrNull,
  type_name: textOrNull,
  /** The id of its sprint; null for the backlog. */
  milestone_id: numberOf,
  /** Begins with the date: 2025-05-10. */
  due_date: textOrNull,
  /** In seconds, although the user enters "H:MM". */
  estimated_hours: numberOf,
  story_point: numberOf,
  labels: list(record({ id: integer, name: anyText })),
  dt_created: textOrNull,
  last_updated_at: textOrNull,
  checklist: readChecklist,
  subtasks: list(record({ id: integer, case_no: integer, title: anyText, status_name: anyText, legend: integer })),
  /** Oldest first. */
  comments: list(readTaskComment),
  activities: list(readActivity),
  /** The newest first, as many as fit on the server's first page. */
  files: list(readTaskFile),
  filesTotal: integer,
});

/** A task with its server, since the other server may have a task with the same id. */
export type TaskDetail = ReturnType<typeof readTaskDetail> & { source: Source };

/** Replaces the given fields of the task that is shown. */
export type PatchTask = (change: Partial<TaskDetail>) => void;
