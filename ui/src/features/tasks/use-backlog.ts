import { useCallback, useLayoutEffect } from 'react';
import { useAnswerInSight, useNewest } from '../../api/answer.js';
import { fetchBacklog, type BacklogPage, type BacklogTask } from '../../api/backlog.js';
import { anyOf } from '../../api/known-changes.js';
import { sentenceOf } from '../../api/sentence.js';
import type { Source } from '../../api/source.js';
import { isTableBusy, markUserBusy, markUserDone } from '../../api/user-busy.js';
import { backlogQuery, type BacklogFilters } from './backlog-query.js';
import type { GroupBy } from './task-groups.js';

export interface BacklogChoice {
  /** Null while no project is known. */
  projectId: number | null;
  source: Source;
  groupBy: GroupBy;
  hideClosed: boolean;
  filters: BacklogFilters;
  pageSize: number;
}

/** The first pages of all groups as the server sent them, with the pages and edits that were added since. */
interface Backlog {
  /** What the user had chosen when this was requested. */
  choice: string;
  groupedBy: GroupBy;
  /** A new object for each list that the server has sent. */
  list: object;
  data: BacklogPage;
  /** The offsets that "Load more" has sent, by group. */
  sentOffsets: BacklogPage['offsets'];
  /** By group. */
  loadingMore: Readonly<Record<string, boolean>>;
  /** Why the last "Load more" failed. */
  error: string | null;
}

/** The first pages of all groups, and further ones of single groups. After a change of a task, all loaded rows stay. */
export function useBacklog({ projectId, source, groupBy, hideClosed, filters, pageSize }: BacklogChoice) {
  const choice = JSON.stringify([groupBy, hideClosed, filters, pageSize]);
  const fetchPages = (offsets?: BacklogPage['offsets']) =>
    fetchBacklog(backlogQuery(projectId!, groupBy, hideClosed, filters, offsets, pageSize), source);
  async function ask(shown: Backlog | undefined): Promise<Backlog> {
    const data = await fetchAsFar(fetchPages, shown?.choice === choice ? shown : undefined);
    return { choice, groupedBy: groupBy, list: {}, data, sentOffsets: {}, loadingMore: {}, error: null };
  }
  const answer = useAnswerInSight(projectId !== null && ask, [projectId, source], {
    reloadOn: choice,
    isAbout: anyOf('task', source),
    isBusy: isTableBusy,
  });
  const { value, loading, reload, awaitAnswer, patch } = answer;
  const isOfChoice = value?.choice === choice;

  /** Call it when the user ticks a whole group. If a newer list is under way, `loading` is true until that is shown. */
  const awaitNewest = useCallback(() => {
    markUserDone();
    awaitAnswer();
  }, [awaitAnswer]);

  // "Load more" adds nothing to a newer list, which contains those rows already. The user can click as soon as it is drawn.
  const newest = useNewest();
  useLayoutEffect(() => void newest.begin(), [newest, choice, value?.list]);

  async function loadMore(group: string): Promise<void> {
    if (!value || !isOfChoice) return;
    const isNewest = newest.join();
    const sentOffsets = { ...value.sentOffsets, [group]: value.data.offsets[group] ?? 0 };
    const mark = (now: Backlog, on: boolean) => ({ ...now, loadingMore: { ...now.loadingMore, [group]: on } });
    patch(now => (now.list === value.list ? { ...mark(now, true), sentOffsets } : now));
    try {
      const more = await fetchPages(sentOffsets);
      if (isNewest()) patch(now => ({ ...mark(now, false), data: withMore(now.data, group, more) }));
    } catch (e) {
      if (isNewest()) patch(now => ({ ...mark(now, false), error: sentenceOf(e) }));
    }
  }

  /** Shows at once what was saved. A save that ends after the user has switched to another project changes none of its rows. */
  const editTask = useCallback(
    (taskId: number, fields: Partial<BacklogTask>) => {
      markUserBusy();
      patch(now => ({ ...now, data: withPatch(now.data, taskId, fields) }));
    },
    [patch],
  );

  // After a failed load with another choice, the old rows would look like those that were asked for.
  const shown = answer.error && !isOfChoice ? undefined : value;
  return {
    data: shown?.data ?? null,
    /** How the data is grouped. The choice may have changed since it was requested. */
    groupedBy: shown?.groupedBy ?? groupBy,
    loadingMore: shown?.loadingMore ?? {},
    loading,
    error: loading ? null : (answer.error ?? value?.error ?? null),
    loadMore,
    awaitNewest,
    reload,
    editTask,
  };
}

/** Loads as many rows of each group as are already shown, so that a reload removes none, and those that "Load more" is waiting for. */
async function fetchAsFar(fetchPages: (offsets?: BacklogPage['offsets']) => Promise<BacklogPage>, shown?: Backlog) {
  const wanted = (group: string) => (shown?.data.tasksByGroup[group]?.length ?? 0) + (shown?.loadingMore[group] ? 1 : 0);
  let page = await fetchPages();
  let reached: Record<string, number> = {};
  for (;;) {
    const next = Object.entries(page.offsets).filter(
      ([group, at]) => page.hasMore[group] && at < wanted(group) && at > (reached[group] ?? 0),
    );
    if (next.length === 0) return page;
    reached = Object.fromEntries(next);
    const more = await fetchPages(reached);
    for (const [group] of next) page = withMore(page, group, more);
  }
}

function withMore(data: BacklogPage, group: string, more: BacklogPage): BacklogPage {
  const known = new Set(Object.values(data.tasksByGroup).flatMap(tasks => tasks.map(task => task.id)));
  const rows = (more.tasksByGroup[group] ?? []).filter(task => !known.has(task.id));
  return {
    ...data,
    tasksByGroup: { ...data.tasksByGroup, [group]: [...(data.tasksByGroup[group] ?? []), ...rows] },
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
