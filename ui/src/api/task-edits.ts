// How each field of a task is saved, wherever it is edited.
import type { BacklogTask } from './backlog.js';
import type { Source } from './source.js';
import type { TaskDetail } from './task-detail.js';
import { parseDuration } from './task-fields.js';
import { notifyTaskUpdated, patchTaskField, setTaskStatus, type TaskStatus, type TaskType } from './tasks.js';

/** What a saved edit changes in the task that is shown, on its own or in a list. */
export type TaskChange = Partial<TaskDetail & BacklogTask>;

export interface TaskEdit {
  send: (taskId: number, source: Source) => Promise<unknown>;
  change: TaskChange;
}

/** `field` is the last part of the path. Most fields are sent as the task then has them. */
const edit = (field: string, change: TaskChange, body: object = change): TaskEdit => ({
  send: (taskId, source) => patchTaskField(taskId, field, body, source),
  change,
});

const idOf = (choice: string | null) => (choice === null ? null : Number(choice));

/** Each takes what the field's control gives: the text, or the id of what was chosen, which is null for "none". */
export const taskEdits = {
  title: (text: string) => edit('title', { title: text.trim() }),
  status(choice: string | null, statuses: readonly TaskStatus[]): TaskEdit {
    const { id, name } = statuses.find(status => String(status.id) === choice)!;
    return { send: (taskId, source) => setTaskStatus(taskId, id, source), change: { custom_status_id: id, status_name: name } };
  },
  priority: (choice: string | null) => edit('priority', { priority: Number(choice) }),
  /** A single task is sent 0 for nobody. The call for several tasks wants null. */
  assignee: (choice: string | null) => edit('assignee', { assign_to: idOf(choice) }, { assign_to: Number(choice) }),
  type(choice: string | null, types: readonly TaskType[]): TaskEdit {
    const { id, short_name } = types.find(type => String(type.id) === choice)!;
    return edit('type', { type_id: id, type_short_name: short_name }, { type_id: id });
  },
  sprint: (choice: string | null) => edit('sprint', { milestone_id: idOf(choice) }),
  dueDate: (day: string | null) => edit('due-date', { due_date: day }, { due_date: day ?? '' }),
  storyPoints: (text: string) => edit('story-point', { story_point: Number(text) }),
  estimate: (text: string) => edit('estimate', { estimated_hours: parseDuration(text) }, { estimated_hours: text.trim() }),
};

/** `onSaved` patches what is shown, before the other screens are told to load the task again. */
export async function saveTaskEdit(
  taskId: number,
  source: Source,
  { send, change }: TaskEdit,
  onSaved: (change: TaskChange) => void,
): Promise<void> {
  await send(taskId, source);
  onSaved(change);
  notifyTaskUpdated(taskId, source);
}
