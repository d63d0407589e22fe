// The choices for the fields of a task. They look like the badges of their values.
import { PRIORITY_OPTIONS } from '../../api/task-fields.js';
import type { TaskStatus, TaskType } from '../../api/tasks.js';
import type { Option } from '../../kit/select.js';
import { PriorityBadge, StatusBadge, TaskTypeBadge } from './task-badges.js';

export const statusOptions = (statuses: readonly TaskStatus[]): Option[] =>
  statuses.map(({ id, name, color }) => ({ value: String(id), label: name, content: <StatusBadge name={name} color={color} /> }));

export const priorityOptions: readonly Option[] = PRIORITY_OPTIONS.map(({ value, label }) => ({
  value: String(value),
  label,
  content: <PriorityBadge priority={value} />,
}));

export const typeOptions = (types: readonly TaskType[]): Option[] =>
  types.map(({ id, name, short_name }) => ({
    value: String(id),
    label: name,
    content: <TaskTypeBadge shortName={short_name} name={name} />,
  }));
