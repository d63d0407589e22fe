// The calls about one task that several screens share.
import { tellPage } from './page-events.js';
import { apiGet, requestApi } from './request.js';
import { currentSource, type Source } from './source.js';

export const STATUS_MASTER_TO_DO = 1;
export const STATUS_MASTER_IN_PROGRESS = 2;
export const STATUS_MASTER_DONE = 3;
/** The `legend` of a closed task. */
export const CLOSED_LEGEND = 3;

export interface TaskStatus {
  id: number;
  name: string;
  /** Six hex digits. */
  color: string;
  status_master_id: number;
  seq?: number;
}
/** The one that a task is in: by its id, or by its name when the list does not know the id. */
export const currentStatus = (
  task: { custom_status_id: number; status_name: string },
  statuses: readonly TaskStatus[],
): TaskStatus | undefined =>
  statuses.find(({ id }) => id === task.custom_status_id) ?? statuses.find(({ name }) => name === task.status_name);

export interface TaskType {
  id: number;
  name: string;
  short_name: string;
}
export interface Sprint {
  id: number;
  title: string;
  start_date: string | null;
  end_date: string | null;
  /** 0 or 1 */
  is_started?: number | boolean;
  /** Missing for open ones. */
  completed_date?: string | null;
}

/** The fields of a task's record that more than one screen reads; the task's own screen knows the rest. */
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

/** Every screen that shows tasks reads them again. */
export const notifyTaskUpdated = (taskId: number, source?: Source): void => tellPage('qv:task-updated', { taskId, source });

/** "PAX-412", or "#412" in a project without a short name. */
export const taskKeyOf = (task: { case_no: number; project?: { short_name?: string | null } | null }): string =>
  task.project?.short_name ? `${task.project.short_name}-${task.case_no}` : `#${task.case_no}`;

/** `field` is the last part of the path, such as "due-date". */
export const patchTaskField = <T>(taskId: number, field: string, body: object, source?: Source): Promise<T> =>
  requestApi<T>({ method: 'PATCH', path: `/scrum/api/tasks/${taskId}/${field}`, body, ...(source && { source }) });

export const saveTaskDescription = (taskId: number, html: string, source?: Source) =>
  patchTaskField(taskId, 'description', { description: html, description_format: 'html', mention_ids: [] }, source);

export const setTaskStatus = (taskId: number, statusId: number, source?: Source) =>
  patchTaskField(taskId, 'status', { custom_status_id: statusId }, source);

const listOf =
  <T>(path: string) =>
  (projectId: number, source?: Source): Promise<T[]> =>
    apiGet<T[]>(path, { project_id: projectId }, source);
export const fetchTaskTypes = listOf<TaskType>('/scrum/api/types');
export const fetchSprints = listOf<Sprint>('/scrum/api/sprints');
/** In the order of the workflow. */
export const fetchStatuses = listOf<TaskStatus>('/scrum/api/statuses');

export async function fetchTaskDetail<Detail extends TaskDetail = TaskDetail>(
  taskId: number,
  source: Source = currentSource(),
): Promise<Detail> {
  return { ...(await apiGet<Detail>(`/scrum/api/tasks/${taskId}/detail`, undefined, source)), source };
}

/** Moves a task that nobody has begun to the first status in progress; true when it did. */
export async function startTaskIfNew({ id, custom_status_id, project, source }: TaskDetail): Promise<boolean> {
  const statuses = await fetchStatuses(project.id, source);
  if (statuses.find(status => status.id === custom_status_id)?.status_master_id !== STATUS_MASTER_TO_DO) return false;
  const [first] = statuses
    .filter(status => status.status_master_id === STATUS_MASTER_IN_PROGRESS)
    .sort((a, b) => (a.seq ?? 0) - (b.seq ?? 0));
  if (!first) return false;
  await setTaskStatus(id, first.id, source);
  return true;
}

export async function addTaskComment<Comment>(taskId: number, text: string, source: Source = currentSource()): Promise<Comment> {
  const body = { body: text, mention_ids: [] };
  const comment = await requestApi<Comment>({ method: 'POST', path: `/scrum/api/tasks/${taskId}/comments`, body, source });
  notifyTaskUpdated(taskId, source);
  return comment;
}
