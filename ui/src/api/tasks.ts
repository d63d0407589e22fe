// Requests for one task that several screens use.
import type { ApiRequest } from '#contract/data.js';
import { isHtml, typedToLinkedHtml } from '#contract/html-text.js';
import { tellPage } from './page-events.js';
import { anyText, flagOf, integer, record, textOrNull, type Reader } from './readers.js';
import { apiList, apiWithId, requireRecord, requestApi } from './request.js';
import type { Source } from './source.js';
import { readTaskComment, readTaskDetail, type TaskComment, type TaskDetail } from './task-detail.js';

const STATUS_MASTER_TO_DO = 1;
export const STATUS_MASTER_IN_PROGRESS = 2;
export const STATUS_MASTER_DONE = 3;
/** The `legend` of a closed task. */
export const CLOSED_LEGEND = 3;

export const readStatus = record({
  id: integer,
  name: anyText,
  /** Six hex digits. */
  color: anyText,
  status_master_id: integer,
  /** The status's position in the workflow. */
  seq: integer,
});
export type TaskStatus = ReturnType<typeof readStatus>;

/** A task's status in the project's list: by its id, or by its name if the list does not have that id. */
export const currentStatus = (
  task: { custom_status_id: number; status_name: string },
  statuses: readonly TaskStatus[],
): TaskStatus | undefined =>
  statuses.find(({ id }) => id === task.custom_status_id) ?? statuses.find(({ name }) => name === task.status_name);

/** The fields of a task with this status. */
export const statusFields = ({ id, name, status_master_id }: TaskStatus) => ({
  custom_status_id: id,
  status_name: name,
  status_master_id,
  legend: status_master_id,
});

export const readTaskType = record({ id: integer, name: anyText, short_name: anyText });
export type TaskType = ReturnType<typeof readTaskType>;

export const readSprint = record({
  id: integer,
  title: anyText,
  start_date: textOrNull,
  end_date: textOrNull,
  is_started: flagOf,
  /** Null for open tasks. */
  completed_date: textOrNull,
});
export type Sprint = ReturnType<typeof readSprint>;

/** Makes all screens with this task load it again. Without a task id, all screens with any task do so. */
export const notifyTaskUpdated = (taskId: number | undefined, source: Source, isComment = false): void =>
  tellPage('qv:task-updated', { taskId, source, isComment });

/** `field` is the end of the path, such as "due-date". */
export const taskFieldRequest = (taskId: number, field: string, body: object, source: Source): ApiRequest => ({
  method: 'PATCH',
  path: `/scrum/api/tasks/${taskId}/${field}`,
  body,
  source,
});

const patchTaskField = (...field: Parameters<typeof taskFieldRequest>) => requestApi(taskFieldRequest(...field));

export const saveTaskDescription = (taskId: number, html: string, source: Source) =>
  patchTaskField(taskId, 'description', { description: html, description_format: 'html', mention_ids: [] }, source);

const projectList =
  <T>(path: string, read: Reader<T>) =>
  (projectId: number, source: Source): Promise<T[]> =>
    apiList(path, source, read, { project_id: projectId });
export const fetchTaskTypes = projectList<TaskType>('/scrum/api/types', readTaskType);
export const fetchSprints = projectList<Sprint>('/scrum/api/sprints', readSprint);
/** In the order of the workflow. */
export const fetchStatuses = projectList<TaskStatus>('/scrum/api/statuses', readStatus);

export async function fetchTaskDetail(taskId: number, source: Source): Promise<TaskDetail> {
  const answer = await apiWithId(`/scrum/api/tasks/${taskId}/detail`, source);
  return { ...readTaskDetail(answer), source };
}

const readNewTask = record({ id: integer, uniq_id: anyText, case_no: integer, title: anyText });
/** The server's answer for a new task. */
export type NewTask = Pick<TaskDetail, 'id' | 'uniq_id' | 'case_no' | 'title' | 'source'>;

/** For fields that are missing in `body`, the project's defaults are used. */
export async function addTask(body: { project_id: number; title: string }, source: Source): Promise<NewTask> {
  const answer = await requestApi({ method: 'POST', path: '/scrum/api/tasks', body, source });
  return { ...readNewTask(requireRecord(answer)), source };
}

/** If nobody has begun the task, gives it the first status in progress. Returns whether it did. */
export async function startTaskIfNew({ id, custom_status_id, project, source }: TaskDetail): Promise<boolean> {
  const statuses = await fetchStatuses(project.id, source);
  if (statuses.find(status => status.id === custom_status_id)?.status_master_id !== STATUS_MASTER_TO_DO) return false;
  const [first] = statuses.filter(status => status.status_master_id === STATUS_MASTER_IN_PROGRESS).sort((a, b) => a.seq - b.seq);
  if (!first) return false;
  await patchTaskField(id, 'status', { custom_status_id: first.id }, source);
  return true;
}

export async function addHtmlComment(taskId: number, html: string, source: Source): Promise<TaskComment> {
  const body = { body: html, mention_ids: [] };
  const comment = await requestApi({ method: 'POST', path: `/scrum/api/tasks/${taskId}/comments`, body, source });
  notifyTaskUpdated(taskId, source, true);
  return readTaskComment(comment);
}

/** For a comment that the app writes. As Markdown, the names of files and the lines of code in it would look different. */
export const addPlainComment = (taskId: number, text: string, source: Source): Promise<TaskComment> =>
  addHtmlComment(taskId, typedToLinkedHtml(text), source);

/** For a comment as it was typed, in Markdown or not. Tags in it are part of the text. */
export const addTaskComment = (taskId: number, text: string, source: Source): Promise<TaskComment> =>
  isHtml(text) ? addPlainComment(taskId, text, source) : addHtmlComment(taskId, text, source);
