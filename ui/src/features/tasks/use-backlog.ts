import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useNewest } from '../../api/answer.js';
import { fetchBacklog, type BacklogPage, type BacklogTask } from '../../api/backlog.js';
import { sentenceOf } from '../../api/sentence.js';
import { currentSource } from '../../api/source.js';
import { useTaskUpdated } from '../../shared/tasks/use-task-updated.js';
import { backlogQuery, type BacklogFilters } from './backlog-query.js';
import type { GroupBy } from './task-groups.js';

export interface BacklogChoice {
  /** Null while no project is known. */
  projectId: number | null;
  groupBy: GroupBy;
  hideClosed: boolean;
  filters: BacklogFilters;
  pageSize: number;
}

export interface BacklogState {
  data: BacklogPage | null;
  /** How the data is grouped: the choice may have changed since it was asked for. */
  groupedBy: GroupBy;
  /** The first pages are on their way. */
  loading: boolean;
  error: string | null;
  /** By group. */
  loadingMore: Readonly<Record<string, boolean>>;
}

/** One way to see one project, and one time of reading it. */
interface Load {
  projectId: number;
  groupBy: GroupBy;
  round: number;
  ask: (offsets?: Readonly<Record<string, number>>) => Promise<BacklogPage>;
}

interface Loaded extends Omit<BacklogState, 'loading' | 'groupedBy'> {
  /** What the data and the error are the answer to. */
  by: Load | null;
}
const nothing: Loaded = { by: null, data: null, error: null, loadingMore: {} };

/** The first pages of all groups, read again whenever the choice or any task changes, and further pages of single groups. */
export function useBacklog({ projectId, groupBy, hideClosed, filters, pageSize }: BacklogChoice) {
  const [state, setState] = useState(nothing);
  const [round, setRound] = useState(0);
  const newest = useNewest();
  /** Where Load more has begun in each group since the first pages were asked for. */
  const offsets = useRef<Record<string, number>>({});

  // Equal filters may come as another object, which is no reason to load.
  const filterText = JSON.stringify(filters);
  const load = useMemo<Load | null>(() => {
    if (projectId === null) return null;
    const chosen = JSON.parse(filterText) as BacklogFilters;
    const ask: Load['ask'] = from =>
      fetchBacklog(backlogQuery(projectId, groupBy, hideClosed, chosen, from, pageSize), currentSource());
    return { projectId, groupBy, round, ask };
  }, [projectId, groupBy, hideClosed, filterText, pageSize, round]);

  // Between two projects there is always a moment without one. Their numbers may be the same, on two servers.
  if (!load && state !== nothing) setState(nothing);

  useEffect(() => {
    const isNewest = newest.begin();
    offsets.current = {};
    load?.ask().then(
      data => isNewest() && setState({ ...nothing, by: load, data }),
      (e: unknown) => isNewest() && setState({ ...nothing, by: load, error: sentenceOf(e) }),
    );
  }, [load, newest]);

  const reload = useCallback(() => setRound(n => n + 1), []);
  useTaskUpdated(reload);

  const { by, data, error, loadingMore } = state;
  const loading = by !== load;
  const loadMore = useCallback(
    async (group: string) => {
      if (!load || !data || loading) return;
      const isNewest = newest.join();
      offsets.current[group] = data.offsets[group] ?? 0;
      const mark = (on: boolean) => (old: Loaded) => ({ ...old, loadingMore: { ...old.loadingMore, [group]: on } });
      setState(mark(true));
      try {
        const more = await load.ask({ ...offsets.current });
        if (isNewest()) setState(old => ({ ...mark(false)(old), data: old.data && withMore(old.data, group, more) }));
      } catch (e) {
        if (isNewest()) setState(old => ({ ...mark(false)(old), error: sentenceOf(e) }));
      }
    },
    [load, data, loading, newest],
  );

  /** Shows at once what was saved. */
  const patchTask = useCallback((taskId: number, fields: Partial<BacklogTask>) => {
    setState(old => ({ ...old, data: old.data && withPatch(old.data, taskId, fields) }));
  }, []);

  const shown: BacklogState = {
    data: by?.projectId === projectId ? data : null,
    groupedBy: by?.groupBy ?? groupBy,
    loading,
    error: loading ? null : error,
    loadingMore,
  };
  return { ...shown, loadMore, reload, patchTask };
}

function withMore(data: BacklogPage, group: string, more: BacklogPage): BacklogPage {
  const loaded = data.tasksByGroup[group] ?? [];
  const known = new Set(loaded.map(task => task.id));
  const rows = (more.tasksByGroup[group] ?? []).filter(task => !known.has(task.id));
  return {
    ...data,
    tasksByGroup: { ...data.tasksByGroup, [group]: [...loaded, ...rows] },
    offsets: { ...data.offsets, [group]: more.offsets[group] ?? 0 },
    hasMore: { ...data.hasMore, [group]: more.hasMore[group] ?? false },
  };
}

function withPatch(data: BacklogPage, taskId: number, fields: Partial<BacklogTask>): BacklogPage {
  const patched = (tasks: BacklogTask[]) =>
    tasks.some(task => task.id === taskId) ? tasks.map(task => (task.id === taskId ? { ...task, ...fields } : task)) : tasks;
  const groups = Object.entries(data.tasksByGroup).map(([key, tasks]) => [key, patched(tasks)] as const);
  return { ...data, tasksByGroup: Object.fromEntries(groups) };
}
