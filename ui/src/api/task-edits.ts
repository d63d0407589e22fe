// How each field of a task is saved, wherever it is edited.
import { plainDigits } from '#contract/text.js';
import type { BacklogTask } from './backlog.js';
import type { TaskDetail } from './task-detail.js';
import { parseDuration } from './task-fields.js';
import { statusFields, type TaskStatus, type TaskType } from './tasks.js';

/** What a saved edit changes in the task on the screen, be it in a list or by itself. */
export type TaskChange = Partial<TaskDetail & BacklogTask>;

export interface TaskEdit {
  /** The end of the request's path, such as "due-date". */
  field: string;
  body: object;
  change: TaskChange;
  /** The typed text; missing for a choice. */
  text?: string;
}

const idOf = (choice: string | null) => (choice === null ? null : Number(choice));

/** Each function takes the value of the field's control: the text, or the id of the choice, which is null for "none". */
export const taskEdits = {
  title(text: string): TaskEdit {
    const change = { title: text.trim() };
    return { field: 'title', body: change, change, text };
  },
  status(choice: string | null, statuses: readonly TaskStatus[]): TaskEdit {
    const status = statuses.find(({ id }) => String(id) === choice)!;
    return { field: 'status', body: { custom_status_id: status.id }, change: statusFields(status) };
  },
  priority(choice: string | null): TaskEdit {
    const change = { priority: Number(choice) };
    return { field: 'priority', body: change, change };
  },
  /** To remove the assignee of a single task, the server expects 0, and for several tasks null. */
  assignee: (choice: string | null): TaskEdit => ({
    field: 'assignee',
    body: { assign_to: Number(choice) },
    change: { assign_to: idOf(choice) },
  }),
  type(choice: string | null, types: readonly TaskType[]): TaskEdit {
    const { id, short_name, name } = types.find(type => String(type.id) === choice)!;
    const change = { type_id: id, type_short_name: short_name, type_name: name };
    return { field: 'type', body: { type_id: id }, change };
  },
  sprint(choice: string | null): TaskEdit {
    const change = { milestone_id: idOf(choice) };
    return { field: 'sprint', body: change, change };
  },
  dueDate: (day: string | null): TaskEdit => ({
    field: 'due-date',
    body: { due_date: day ?? '' },
    change: { due_date: day },
    text: day ?? '',
  }),
  storyPoints(text: string): TaskEdit {
    const change = { story_point: Number(plainDigits(text)) };
    return { field: 'story-point', body: change, change, text };
  },
  estimate: (text: string): TaskEdit => ({
    field: 'estimate',
    body: { estimated_hours: plainDigits(text) },
    change: { estimated_hours: parseDuration(text) },
    text,
  }),
};
