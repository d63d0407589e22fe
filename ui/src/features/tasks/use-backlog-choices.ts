import { useCallback, useState } from 'react';
import { DEFAULT_FILTERS, type BacklogFilters } from './backlog-query.js';
import type { GroupBy } from './task-groups.js';
import { readTaskListView, writeTaskListView, type TaskListMode } from './task-list-mode.js';

/** What the toolbar sets. Only the view is kept when the tab is closed. */
export interface BacklogChoices {
  view: TaskListMode;
  filters: BacklogFilters;
  groupBy: GroupBy;
  hideClosed: boolean;
}

export type Choose = (change: Partial<Omit<BacklogChoices, 'filters'>> & { filters?: Partial<BacklogFilters> }) => void;

export function useBacklogChoices(): [BacklogChoices, Choose] {
  const [choices, setChoices] = useState((): BacklogChoices => ({
    view: readTaskListView(),
    filters: DEFAULT_FILTERS,
    groupBy: 'sprint',
    hideClosed: false,
  }));
  const choose = useCallback<Choose>(change => {
    if (change.view) writeTaskListView(change.view);
    setChoices(now => ({ ...now, ...change, filters: { ...now.filters, ...change.filters } }));
  }, []);
  return [choices, choose];
}
