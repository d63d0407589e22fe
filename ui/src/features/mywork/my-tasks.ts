// The list of My Work. It is kept as long as the page lives, so that the tab opens with what it showed last.
import { useEffect, useRef } from 'react';
import { create } from 'zustand';
import { thisMoment } from '../../api/known-changes.js';
import { forEachProject, myTasksPage, type MyTaskItem } from '../../api/my-tasks.js';
import { loadProjects, type ProjectSummary } from '../../api/projects.js';
import { useRenewal } from '../../api/renewal.js';
import { sentenceOf } from '../../api/sentence.js';
import { isV4 } from '../../api/source.js';

export interface PartlyLoaded {
  project: ProjectSummary;
  /** How many of its tasks were asked for so far. */
  loaded: number;
}

export interface MyTasksState {
  items: readonly MyTaskItem[];
  /** How many projects have answered or failed in the current load, and how many there are. */
  loadedProjects: number;
  totalProjects: number;
  /** Projects with more tasks than were asked for. */
  more: readonly PartlyLoaded[];
  /** Uniq ids of projects whose next tasks are on their way. */
  loadingMore: readonly string[];
  failedProjects: readonly ProjectSummary[];
  loading: boolean;
  error: string | null;
  /** Whether the last load went through all projects. */
  complete: boolean;
}

const useStore = create<MyTasksState>()(() => ({
  items: [],
  loadedProjects: 0,
  totalProjects: 0,
  more: [],
  loadingMore: [],
  failedProjects: [],
  loading: false,
  error: null,
  complete: false,
}));
const change = (patch: (state: MyTasksState) => Partial<MyTasksState>) => useStore.setState(patch);

let newestLoad = 0;
let viewers = 0;

/** The place of each project by uniq id. Tasks are kept in this order, or rows would swap with the order of the answers. */
const places = new Map<string, number>();
const inPlace = (items: readonly MyTaskItem[]) =>
  items.toSorted((a, b) => places.get(a.projectUniqId)! - places.get(b.projectUniqId)!);

const others = <T extends { project: ProjectSummary }>(list: readonly T[], { uniqId }: ProjectSummary) =>
  list.filter(({ project }) => project.uniqId !== uniqId);

/** Reads all projects again. Each answer takes the place of what was there of its project, and the rest stays in sight. */
async function load(): Promise<void> {
  const own = ++newestLoad;
  const isNewest = () => own === newestLoad;
  change(() => ({ loading: true, error: null, loadedProjects: 0, totalProjects: 0, loadingMore: [], complete: false }));

  let projects: ProjectSummary[];
  let v4Error: string | null;
  try {
    ({ projects, v4Error } = await loadProjects());
  } catch (e) {
    if (isNewest()) change(() => ({ loading: false, error: sentenceOf(e) }));
    return;
  }
  if (!isNewest()) return;
  projects.forEach(({ uniqId }, place) => places.set(uniqId, place));
  const ids = new Set(projects.map(({ uniqId }) => uniqId));
  change(({ items, more, failedProjects }) => ({
    totalProjects: projects.length,
    error: v4Error && `Could not load v4 production: ${v4Error}`,
    items: items.filter(item => ids.has(item.projectUniqId) || (v4Error && isV4(item))),
    more: more.filter(({ project }) => ids.has(project.uniqId)),
    failedProjects: failedProjects.filter(({ uniqId }) => ids.has(uniqId)),
  }));

  const complete = await forEachProject(
    projects,
    async project => {
      const page = await myTasksPage(project).catch(() => null);
      if (!isNewest()) return;
      change(({ items, more, failedProjects, loadedProjects }) => {
        const failed = failedProjects.filter(({ uniqId }) => uniqId !== project.uniqId);
        if (!page) return { loadedProjects: loadedProjects + 1, failedProjects: [...failed, project] };
        return {
          loadedProjects: loadedProjects + 1,
          failedProjects: failed,
          items: inPlace([...items.filter(item => item.projectUniqId !== project.uniqId), ...page.items]),
          more: [...others(more, project), ...(page.truncated ? [{ project, loaded: page.items.length }] : [])],
        };
      });
    },
    () => isNewest() && viewers > 0,
  );
  if (isNewest()) change(() => ({ loading: false, complete: complete && !v4Error }));
}

/** The next tasks of one project. */
async function loadMore({ project, loaded }: PartlyLoaded): Promise<void> {
  const { uniqId } = project;
  const { loading, loadingMore: underWay } = useStore.getState();
  // A full load is about to cut the project back to its first page, and this page would leave a gap after it.
  if (loading || underWay.includes(uniqId)) return;
  const round = newestLoad;
  change(({ loadingMore }) => ({ loadingMore: [...loadingMore, uniqId] }));
  const done = ({ loadingMore }: MyTasksState) => ({ loadingMore: loadingMore.filter(id => id !== uniqId) });
  try {
    const page = await myTasksPage(project, loaded);
    if (round !== newestLoad) return; // the list has begun anew
    change(state => {
      const known = new Set(state.items.filter(item => item.projectUniqId === uniqId).map(item => item.task.id));
      const isThis = (entry: PartlyLoaded) => entry.project.uniqId === uniqId;
      const next = { project, loaded: loaded + page.items.length };
      return {
        ...done(state),
        items: inPlace([...state.items, ...page.items.filter(item => !known.has(item.task.id))]),
        more: page.truncated
          ? state.more.map(entry => (isThis(entry) ? next : entry))
          : state.more.filter(entry => !isThis(entry)),
      };
    });
  } catch (e) {
    if (round === newestLoad) change(state => ({ ...done(state), error: sentenceOf(e) }));
  }
}

/** Loads when the list was never read to its end, and after changes of tasks. */
export function useMyTasks() {
  const state = useStore();
  const asked = useRef(thisMoment());
  useRenewal({
    asked,
    isAbout: ({ kind }) => kind === 'task',
    renew: changes => void (changes.length > 0 && load()),
  });
  useEffect(() => {
    viewers++;
    return () => {
      viewers--;
    };
  }, []);
  useEffect(() => {
    if (!useStore.getState().complete) void load();
  }, []);
  return { state, refresh: () => void load(), loadMore: (entry: PartlyLoaded) => void loadMore(entry) };
}
