// Changes a task. The servers take one field per call, so each given field is a step of its own, in this order.
import { requireRecord, type ToolClient } from './client.js';
import type { Status, TaskRow } from './records.js';
import { descriptionText, hoursToClock, priorityCode, SECONDS_PER_HOUR, taskView } from './views.js';

export interface TaskFields {
  title?: string | undefined;
  /** HTML. */
  description?: string | undefined;
  priority?: string | undefined;
  assigned_to?: number | undefined;
  due_date?: string | undefined;
  start_date?: string | undefined;
  estimated_hours?: number | undefined;
  story_points?: number | undefined;
  type_id?: number | undefined;
  /** 0 removes the link. */
  epic_id?: number | undefined;
  feature_id?: number | undefined;
  /** The name of a workflow status. If `custom_status_id` is given too, that one counts. */
  status?: string | undefined;
  custom_status_id?: number | undefined;
}

type Body = Record<string, unknown>;
const given = <T>(value: T | undefined, body: (value: T) => Body) => (value === undefined ? undefined : body(value));

/** What is changed, the end of the request's path, and its body if the field is given. */
const STEPS: [label: string, path: string, body: (fields: TaskFields) => Body | undefined][] = [
  ['title', 'title', f => given(f.title, v => ({ title: v.trim() }))],
  ['description', 'description', f => given(f.description, v => ({ description: v, description_format: 'html' }))],
  ['priority', 'priority', f => given(f.priority, v => ({ priority: priorityCode(v) }))],
  ['assignee', 'assignee', f => given(f.assigned_to, v => ({ assign_to: v }))],
  ['due date', 'due-date', f => given(f.due_date, v => ({ due_date: v }))],
  ['estimate', 'estimate', f => given(f.estimated_hours, v => ({ estimated_hours: hoursToClock(v) }))],
  ['story points', 'story-point', f => given(f.story_points, v => ({ story_point: v }))],
  ['type', 'type', f => given(f.type_id, v => ({ type_id: v }))],
  ['epic', 'epic', f => given(f.epic_id, v => ({ epic_id: v || null }))],
  ['feature', 'feature', f => given(f.feature_id, v => ({ feature_id: v || null }))],
];

/** Returns the labels of the changed fields. A failed step ends the change; earlier steps are kept. */
export const patchTask = (client: ToolClient, id: number, fields: TaskFields): Promise<string[]> =>
  client.inTurn(`task ${id}`, () => patchFields(client, id, fields));

async function patchFields(client: ToolClient, id: number, fields: TaskFields): Promise<string[]> {
  const changed: string[] = [];
  const patch = async (label: string, path: string, body: Body) => {
    await client.call({ method: 'PATCH', path: `/scrum/api/tasks/${id}/${path}`, body });
    changed.push(label);
  };
  for (const [label, path, bodyOf] of STEPS) {
    const body = bodyOf(fields);
    if (body) await patch(label, path, body);
  }
  if (fields.start_date !== undefined) {
    await setStartDate(client, id, fields.start_date);
    changed.push('start date');
  }
  const { status, custom_status_id: statusId } = fields;
  if (statusId !== undefined) await patch('status', 'status', { custom_status_id: statusId });
  else if (status !== undefined) await patch('status', 'status', { custom_status_id: await statusIdByName(client, id, status) });
  return changed;
}

/** Creates a task. Its agent then knows the description. */
export async function createTask(client: ToolClient, body: Body & { description: string }) {
  const task = taskView(await client.api<TaskRow>({ method: 'POST', path: '/scrum/api/tasks', body }));
  descriptionText(client, { id: task.id, message: body.description }, Infinity);
  return task;
}

/** The same for a task below another one. The server takes only a few fields at once, so the others follow. */
export async function createChild(client: ToolClient, parentId: number, body: Body, fields: TaskFields) {
  const path = `/scrum/api/tasks/${parentId}/subtask`;
  const { id } = requireRecord(await client.api<TaskRow>({ method: 'POST', path, body }));
  await patchTask(client, id, fields);
  descriptionText(client, { id, message: fields.description ?? '' }, Infinity);
  return changedTask(client, id);
}

/** Reads a task again after a change. Never fails, or the agent would make the change a second time. */
export const changedTask = (client: ToolClient, id: number) =>
  client.task(id).then(taskView, () => ({ id, note: 'This was done, but the task could not be read back.' }));

/** Only the server's full edit accepts a start date, and it resets every missing field. So all other fields are sent unchanged. */
async function setStartDate(client: ToolClient, id: number, date: string): Promise<void> {
  const task = await client.task(id);
  await client.call({
    method: 'PUT',
    path: `/scrum/api/tasks/${id}`,
    body: {
      title: task.title,
      type_id: task.type_id,
      story_point: task.story_point || 0,
      estimated_hours: hoursToClock((Number(task.estimated_hours) || 0) / SECONDS_PER_HOUR),
      assign_to: task.assign_to,
      priority: String(task.priority ?? 2),
      description: task.message || '',
      start_date: date,
      due_date: (task.due_date || '').slice(0, 10),
      epic_id: task.epic_id || 0,
      feature_id: task.feature_id || 0,
      team_id: task.team_id || 0,
      labels: (task.labels ?? []).map(l => l.id),
    },
  });
}

export const statusesOf = async (client: ToolClient, project_id: number | undefined) =>
  client.list<Status>({ path: '/scrum/api/statuses', query: { project_id } });

/** Also finds "In Progress" for "in_progress". */
async function statusIdByName(client: ToolClient, id: number, name: string): Promise<number> {
  const { project } = await client.task(id);
  const statuses = await statusesOf(client, project?.id);
  const wanted = name.trim().toLowerCase();
  const found =
    statuses.find(s => s.name.toLowerCase() === wanted) ??
    statuses.find(s => s.name.toLowerCase().replace(/\s+/g, '_') === wanted);
  if (!found) throw new Error(`Unknown status "${name}". Available: ${statuses.map(s => s.name).join(', ')}`);
  return found.id;
}
