// What the fields of a task can be set to: choices that look like the badges they become.
import { PRIORITY_OPTIONS } from '../../api/task-fields.js';
import type { TaskStatus, TaskType } from '../../api/tasks.js';
import type { SelectOption } from '../fields/InlineSelectField.js';
import { PriorityBadge, StatusBadge, TaskTypeBadge } from './task-badges.js';

export const statusOptions = (statuses: readonly TaskStatus[]): SelectOption[] =>
  statuses.map(({ id, name, color }) => ({ value: String(id), label: <StatusBadge name={name} color={color} /> }));

export const priorityOptions: readonly SelectOption[] = PRIORITY_OPTIONS.map(({ value }) => ({
  value: String(value),
  label: <PriorityBadge priority={value} />,
}));

export const typeOptions = (types: readonly TaskType[]): SelectOption[] =>
  types.map(({ id, name, short_name }) => ({
    value: String(id),
    label: <TaskTypeBadge shortName={short_name} name={name} />,
  }));
