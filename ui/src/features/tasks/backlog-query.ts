// What the user has chosen to see of a project's tasks, and the request that this makes to the server.
import type { BacklogPage, FilterOption } from '../../api/backlog.js';
import type { GroupBy } from './task-groups.js';

/** The server applies these and defines their values. */
export const QUICK_FILTERS = [
  { value: 'All', label: 'All tasks' },
  { value: 'Assigned to me', label: 'Assigned to me' },
  { value: 'Starred', label: 'Starred' },
  { value: 'Unassigned', label: 'Unassigned' },
] as const;

/** Ids, and the priorities 0, 1 and 2, in the order in which they were chosen. */
export interface ChosenValues {
  status: readonly number[];
  assignee: readonly number[];
  task_type: readonly number[];
  priority: readonly number[];
}

export interface BacklogFilters extends ChosenValues {
  search: string;
  quick: (typeof QUICK_FILTERS)[number]['value'];
}

export const DEFAULT_FILTERS: BacklogFilters = {
  status: [],
  assignee: [],
  task_type: [],
  priority: [],
  search: '',
  quick: 'All',
};

/** Drops the chosen ids that a project does not know: they would hide every task, and its menus could not take them off. */
export function knownFilters({ status, assignee, task_type }: BacklogPage['filterOptions'], chosen: ChosenValues) {
  const known = (ids: readonly number[], options: readonly FilterOption[]) =>
    ids.filter(id => options.some(option => Number(option.value) === id));
  return {
    status: known(chosen.status, status),
    assignee: known(chosen.assignee, assignee),
    task_type: known(chosen.task_type, task_type),
  };
}

export const BACKLOG_PAGE_SIZE = 20;
export const SHEET_PAGE_SIZE = 100;

export function backlogQuery(
  projectId: number,
  groupBy: GroupBy,
  hideClosed: boolean,
  { search, quick, ...chosen }: BacklogFilters,
  offsets: Readonly<Record<string, number>> = {},
  pageSize: number,
): Record<string, unknown> {
  return {
    project_id: projectId,
    group_by: groupBy,
    page_size: pageSize,
    ...(hideClosed && { hide_closed: 1 }),
    ...(quick !== 'All' && { quick_filter: quick }),
    ...Object.fromEntries(Object.entries(chosen).filter(([, values]) => values.length > 0)),
    ...(search && { search }),
    ...Object.fromEntries(Object.entries(offsets).map(([group, offset]) => [`offsets[${group}]`, offset])),
  };
}
