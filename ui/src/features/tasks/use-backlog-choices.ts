import { useCallback, useMemo, useState } from 'react';
import { useStoredChoice } from '../../stores/use-stored-choice.js';
import { DEFAULT_FILTERS, type BacklogFilters } from './backlog-query.js';
import type { GroupBy } from './task-groups.js';

const VIEWS = [{ value: 'list' }, { value: 'spreadsheet' }] as const;

/** What the toolbar sets. Only the view is kept when the tab is closed. */
export interface BacklogChoices {
  view: (typeof VIEWS)[number]['value'];
  filters: BacklogFilters;
  groupBy: GroupBy;
  hideClosed: boolean;
}

export type Choose = (change: Partial<Omit<BacklogChoices, 'filters'>> & { filters?: Partial<BacklogFilters> }) => void;

export function useBacklogChoices(): [BacklogChoices, Choose] {
  const [view, setView] = useStoredChoice('qv.taskList.view', VIEWS, 'list');
  const [others, setOthers] = useState<Omit<BacklogChoices, 'view'>>({
    filters: DEFAULT_FILTERS,
    groupBy: 'sprint',
    hideClosed: false,
  });
  const choose = useCallback<Choose>(
    ({ view: newView, ...change }) => {
      if (newView) setView(newView);
      setOthers(now => ({ ...now, ...change, filters: { ...now.filters, ...change.filters } }));
    },
    [setView],
  );
  return [useMemo(() => ({ view, ...others }), [view, others]), choose];
}
