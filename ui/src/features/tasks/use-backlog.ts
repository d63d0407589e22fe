import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState, type SetStateAction } from 'react';
import { useNewest } from '../../api/answer.js';
import { fetchBacklog, type BacklogPage, type BacklogTask } from '../../api/backlog.js';
import { markUserBusy, useIsUserBusy } from '../../api/user-busy.js';
import { thisMoment, type Moment } from '../../api/known-changes.js';
import { useInSight } from '../../api/poll.js';
import { sentenceOf } from '../../api/sentence.js';
import type { Source } from '../../api/source.js';
import { backlogQuery, type BacklogFilters } from './backlog-query.js';
import type { GroupBy } from './task-groups.js';
import { useListRenewal } from './use-list-renewal.js';

export interface BacklogChoice {
  /** Null while no project is known. */
  projectId: number | null;
  source: Source;
  groupBy: GroupBy;
  hideClosed: boolean;
  filters: BacklogFilters;
  pageSize: number;
}

export interface BacklogState {
  data: BacklogPage | null;
  /** How the data is grouped: the choice may have changed since it was asked for. */
  groupedBy: GroupBy;
  /** The pages are on their way. */
  loading: boolean;
  error: string | null;
  /** By group. */
  loadingMore: Readonly<Record<string, boolean>>;
}

/** One load of the backlog: its project, its grouping and which reload it is. */
interface Load {
  /** The server and the id of the project. */
  project: string;
  groupBy: GroupBy;
  round: number;
  /** Loads the backlog. All reloads of one choice share one function. */
  ask: (offsets?: Readonly<Record<string, number>>) => Promise<BacklogPage>;
}

interface Loaded extends Omit<BacklogState, 'loading' | 'groupedBy'> {
  /** The load that the data and the error came from. */
  by: Load | null;
}
const nothing: Loaded = { by: null, data: null, error: null, loadingMore: {} };

/** The first pages of all groups, and further ones of single groups. A change of a task keeps all that were loaded. */
export function useBacklog({ projectId, source, groupBy, hideClosed, filters, pageSize }: BacklogChoice) {
  const [state, setState] = useState(nothing);
  const [round, setRound] = useState(0);
  const [pauses, setPauses] = useState(0);
  const [begun, setBegun] = useState<Load | null>(null);
  const newest = useNewest();
  const inSight = useInSight();
  const asked = useRef<Moment>(null);
  const isAsking = useRef(false);
  /** Where Load more has begun in each group since the last load. */
  const offsets = useRef<Record<string, number>>({});
  /** The tasks that were edited here since then. */
  const edited = useRef(new Set<number>());
  const project = `${source} ${projectId}`;

  // Equal filters may come as another object, which is no reason to load.
  const filterText = JSON.stringify(filters);
  const ask = useMemo<Load['ask'] | null>(() => {
    if (projectId === null) return null;
    const chosen = JSON.parse(filterText) as BacklogFilters;
    return from => fetchBacklog(backlogQuery(projectId, groupBy, hideClosed, chosen, from, pageSize), source);
  }, [projectId, source, groupBy, hideClosed, filterText, pageSize]);
  const load = useMemo<Load | null>(() => ask && { project, groupBy, round, ask }, [project, groupBy, round, ask]);
  if (!load && state !== nothing) setState(nothing);

  const { by, data, error, loadingMore } = state;
  const paused = useIsUserBusy() || pauses > 0;
  const loading = by !== load && !(paused && by?.ask === ask);
  if (loading && inSight && begun !== load) setBegun(load);
  // Who looks elsewhere while the list is on its way finds it there on coming back.
  const asks = loading && (inSight || begun === load);
  const rowsOf = useEffectEvent((choice: Load) => (by?.ask === choice.ask && data ? data.tasksByGroup : {}));
  useEffect(() => {
    const isNewest = newest.begin();
    isAsking.current = asks;
    if (!load || !asks) return;
    asked.current = thisMoment();
    offsets.current = {};
    edited.current.clear();
    // After a failed reload the rows stay. Those of another choice would pass for what was asked for.
    const failed = (e: unknown) => (old: Loaded) => ({
      ...nothing,
      by: load,
      data: old.by?.ask === load.ask ? old.data : null,
      error: sentenceOf(e),
    });
    const show = (next: SetStateAction<Loaded>) => {
      if (!isNewest()) return;
      isAsking.current = false;
      setState(next);
    };
    askAsFar(load.ask, rowsOf(load)).then(
      page => show({ ...nothing, by: load, data: page }),
      (e: unknown) => show(failed(e)),
    );
  }, [load, asks, newest]);

  const reload = useCallback(() => setRound(n => n + 1), []);

  /** Reloads wait until the returned function is called: one could take away the row that the user is typing in, or wants next. */
  const pauseReloads = useCallback(() => {
    setPauses(n => n + 1);
    return () => {
      markUserBusy();
      setPauses(n => n - 1);
    };
  }, []);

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

  /** Shows at once what was saved. A save that ends after a switch of project changes no row of the new one. */
  const patchTask = useCallback(
    (taskId: number, fields: Partial<BacklogTask>) =>
      setState(old => (old.data && old.by?.project === project ? { ...old, data: withPatch(old.data, taskId, fields) } : old)),
    [project],
  );
  const editTask = useCallback<typeof patchTask>(
    (taskId, fields) => {
      markUserBusy();
      edited.current.add(taskId);
      patchTask(taskId, fields);
      if (isAsking.current) reload(); // the answer may be from before the edit
    },
    [patchTask, reload],
  );
  useListRenewal({
    asked,
    isAsking: () => isAsking.current,
    projectId,
    source,
    find: id => rowsIn(data).find(task => task.id === id),
    isEdited: id => edited.current.has(id),
    patch: patchTask,
    reload,
  });

  const shown: BacklogState = {
    data: by?.project === project ? data : null,
    groupedBy: by?.groupBy ?? groupBy,
    loading,
    error: loading ? null : error,
    loadingMore,
  };
  return { ...shown, loadMore, reload, pauseReloads, editTask };
}

const rowsIn = (data: BacklogPage | null): BacklogTask[] => Object.values(data?.tasksByGroup ?? {}).flat();

/** Asks for as many rows of each group as are shown already, so that a reload takes none away from under the user. */
async function askAsFar(ask: Load['ask'], shown: BacklogPage['tasksByGroup']): Promise<BacklogPage> {
  let page = await ask();
  let reached: Record<string, number> = {};
  for (;;) {
    const next = Object.entries(page.offsets).filter(
      ([group, at]) => page.hasMore[group] && at < (shown[group]?.length ?? 0) && at > (reached[group] ?? 0),
    );
    if (next.length === 0) return page;
    reached = Object.fromEntries(next);
    const more = await ask(reached);
    for (const [group] of next) page = withMore(page, group, more);
  }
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
