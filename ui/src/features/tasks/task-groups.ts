// The groups of the tasks tab, in the order and with the names in which they are shown.
import type { BacklogPage, BacklogTask } from '../../api/backlog.js';
import { priorityStyle } from '../../shared/tasks/task-badges.js';

export const GROUP_BY_OPTIONS = [
  { value: 'none', label: 'None' },
  { value: 'sprint', label: 'Sprint' },
  { value: 'status', label: 'Status' },
  { value: 'assignee', label: 'Assignee' },
  { value: 'priority', label: 'Priority' },
] as const;
export type GroupBy = (typeof GROUP_BY_OPTIONS)[number]['value'];

export interface TaskGroup {
  key: string;
  label: string;
  /** The number of the group's tasks, including those that are not loaded yet. */
  count: number;
  /** The loaded ones, in the order of the server. */
  tasks: readonly BacklogTask[];
  hasMore: boolean;
}

const statusGroups: Record<string, string> = { todo: 'To do', inProgress: 'In Progress', done: 'Done' };
const PRIORITIES = ['0', '1', '2'];

/** A sprint that the server does not list has neither a name nor a position, so its tasks are not shown. */
function groupOrder(groupBy: GroupBy, { tasksByGroup, sprints }: BacklogPage): string[] {
  const present = (keys: string[]) => keys.filter(key => Object.hasOwn(tasksByGroup, key));
  if (groupBy === 'sprint') return present(['backlog', ...sprints.map(sprint => String(sprint.id))]);
  if (groupBy === 'status') return present(Object.keys(statusGroups));
  if (groupBy === 'priority') return present(PRIORITIES);
  return Object.keys(tasksByGroup);
}

function groupLabel(groupBy: GroupBy, key: string, { sprints, members }: BacklogPage): string {
  const labels: Record<GroupBy, () => string | undefined> = {
    none: () => (key === 'all' ? 'All tasks' : undefined),
    sprint: () => (key === 'backlog' ? 'Backlog' : sprints.find(sprint => String(sprint.id) === key)?.title),
    status: () => (Object.hasOwn(statusGroups, key) ? statusGroups[key] : undefined),
    assignee: () => (key === 'unassigned' ? 'Unassigned' : members.find(member => String(member.user_id) === key)?.raw_name),
    priority: () => (PRIORITIES.includes(key) ? priorityStyle(key).label : undefined),
  };
  return labels[groupBy]() || key;
}

export const taskGroups = (groupBy: GroupBy, page: BacklogPage): TaskGroup[] =>
  groupOrder(groupBy, page).map(key => {
    const tasks = page.tasksByGroup[key] ?? [];
    return {
      key,
      label: groupLabel(groupBy, key, page),
      count: page.countsByGroup[key] ?? tasks.length,
      tasks,
      hasMore: page.hasMore[key] ?? false,
    };
  });
