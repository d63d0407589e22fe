// The user's open tasks in all projects on both servers, for My Work and the inbox. The inbox reads them all every five minutes.
// Between these rounds, My Work reads only the projects in which a task has changed.
import { create } from 'zustand';
import { SOURCES, SOURCE_V4 } from '#contract/data.js';
import { ageOf } from '../api/age.js';
import { isSameJson } from '../api/answer.js';
import { anyOf, changesSince, thisMoment, type Moment } from '../api/known-changes.js';
import { myFirstTasks, myTasksPage, type MyTaskItem, type MyTasksPage } from '../api/my-tasks.js';
import { projectList, type ProjectSummary } from '../api/projects.js';
import { FRESH_MS } from '../api/renewal.js';
import { sentenceOf } from '../api/sentence.js';
import type { Source } from '../api/source.js';
import { fetchTaskDetail } from '../api/tasks.js';

/** The maximum number of projects or tasks that are requested from a server at the same time. */
const MY_TASKS_WORKERS = 4;
/** The inbox's rounds are this far apart only if the computer was asleep. */
const SLEPT_MS = 600_000;

export interface ProjectTasks extends MyTasksPage {
  project: ProjectSummary;
  /** Whether the last request has failed. The earlier tasks are kept. */
  failed: boolean;
  /** More tasks are being loaded. */
  loadingMore: boolean;
}

export interface ServerTasks {
  /** In the order of the server's list. */
  projects: readonly ProjectTasks[];
  /** Why the server's projects, or more tasks of one of them, could not be loaded. */
  error: string | null;
  /** Whether all projects have been read once. */
  isRead: boolean;
  /** Whether the user is waiting for a round, which is the first one or was started by the user. */
  loading: boolean;
  /** How many projects have answered or failed in that round. */
  answered: number;
}

const NOTHING_READ: ServerTasks = { projects: [], error: null, isRead: false, loading: false, answered: 0 };

export const tasksIn = ({ projects }: ServerTasks): MyTaskItem[] => projects.flatMap(({ items }) => items);

export const useMyTaskStore = create<Record<Source, ServerTasks>>()(() => ({ qd: NOTHING_READ, v4: NOTHING_READ }));

function change(source: Source, patch: (now: ServerTasks) => Partial<ServerTasks>): void {
  useMyTaskStore.setState(all => ({ [source]: { ...all[source], ...patch(all[source]) } }));
}

const changeProject = ({ uniqId, source }: ProjectSummary, patch: (now: ProjectTasks) => Partial<ProjectTasks>): void =>
  change(source, ({ projects }) => ({
    projects: projects.map(entry => (entry.project.uniqId === uniqId ? { ...entry, ...patch(entry) } : entry)),
  }));

const entryOf = ({ uniqId, source }: ProjectSummary) =>
  useMyTaskStore.getState()[source].projects.find(({ project }) => project.uniqId === uniqId);

/** Runs a few items at a time, in order, while `goesOn` returns true. */
async function forEach<T>(list: readonly T[], run: (item: T) => Promise<void>, goesOn = () => true): Promise<void> {
  const queue = [...list];
  const work = async () => {
    while (queue.length > 0 && goesOn()) await run(queue.shift()!);
  };
  await Promise.all(Array.from({ length: MY_TASKS_WORKERS }, work));
}

/** The newest request for each project. Late answers to earlier ones are ignored. */
const questions = new Map<string, object>();

async function readProject(project: ProjectSummary): Promise<void> {
  const question = {};
  const key = `${project.source} ${project.uniqId}`;
  questions.set(key, question);
  const first = await myFirstTasks(project, entryOf(project)?.items.length ?? 0).catch(() => null);
  if (questions.get(key) !== question) return;
  const before = entryOf(project);
  const after = { ...before, ...first, failed: !first };
  if (!isSameJson(before, after)) changeProject(project, () => after);
}

/** The round through all projects of each server that is under way. */
const rounds = new Map<Source, Promise<void>>();
/** When each server was last asked for changes. */
const lastAsked = new Map<Source, Moment>();

async function readAll(source: Source, isNewest: () => boolean, listing: ReturnType<typeof projectList.load>): Promise<void> {
  lastAsked.set(source, thisMoment());
  change(source, ({ loading, isRead }) => ({ loading: loading || !isRead, answered: 0 }));
  const listed = await listing.catch(sentenceOf);
  if (!isNewest()) return;
  if (typeof listed === 'string') {
    const error = source === SOURCE_V4 ? `Could not load v4 production: ${listed}` : listed;
    return change(source, () => ({ error, loading: false }));
  }
  const { projects } = listed;
  const unread = { items: [], truncated: false, failed: false, loadingMore: false };
  change(source, () => ({ error: null, projects: projects.map(project => ({ ...unread, ...entryOf(project), project })) }));
  await forEach(
    projects,
    async project => {
      await readProject(project);
      if (isNewest() && useMyTaskStore.getState()[source].loading) change(source, ({ answered }) => ({ answered: answered + 1 }));
    },
    isNewest,
  );
  if (isNewest()) change(source, () => ({ isRead: true, loading: false }));
}

function beginRound(source: Source, listing = projectList.load(source)): void {
  const isNewest = () => rounds.get(source) === round;
  const round: Promise<void> = readAll(source, isNewest, listing).finally(() => isNewest() && rounds.delete(source));
  rounds.set(source, round);
}

/** Reads all projects of a server. Calls during a round get its result. */
export async function readMyTasks(source: Source): Promise<ServerTasks> {
  if (!rounds.has(source)) beginRound(source);
  while (rounds.has(source)) await rounds.get(source);
  return useMyTaskStore.getState()[source];
}

/** Call this when the user wants to load all tasks again. */
export function refreshMyTasks(): void {
  for (const source of SOURCES) {
    change(source, () => ({ loading: true }));
    beginRound(source, projectList.reload(source));
  }
}

/** The project of a changed task; undefined if the task no longer exists. */
async function projectOf(taskId: number, source: Source): Promise<ProjectSummary | undefined> {
  const { projects } = useMyTaskStore.getState()[source];
  const shown = projects.find(({ items }) => items.some(({ task }) => task.id === taskId));
  if (shown) return shown.project;
  // The task may be new to the user.
  const task = await fetchTaskDetail(taskId, source).catch(() => null);
  return projects.find(({ project }) => project.uniqId === task?.project.uniq_id)?.project;
}

async function renewFrom(source: Source): Promise<void> {
  const last = lastAsked.get(source);
  const { error, projects: all } = useMyTaskStore.getState()[source];
  const age = last ? ageOf(last.at) : Infinity;
  const mayRetry = !rounds.has(source) && age >= FRESH_MS;
  if (!last || (mayRetry && (error !== null || age >= SLEPT_MS))) return beginRound(source);
  lastAsked.set(source, thisMoment());
  const changed = changesSince(last.changes).filter(anyOf('task', source));
  const failed = all.filter(entry => entry.failed).map(({ project }) => project);
  const projects = new Set(mayRetry ? failed : []);
  await forEach(changed, async ({ id }) => {
    const project = id && (await projectOf(id, source));
    if (project) projects.add(project);
  });
  await forEach([...projects], readProject);
}

/** The newest renewal of each server that is under way. */
const renewals = new Map<Source, object>();
export const isRenewingMyTasks = (source: Source): boolean => renewals.has(source);

/**
 * Reads the projects in which a task has changed since the last request, and those that have failed. If the server has not listed
 * its projects yet, reads all. A change without a task id waits for the next round.
 */
export async function renewMyTasks(source: Source): Promise<void> {
  const renewal = {};
  renewals.set(source, renewal);
  await renewFrom(source);
  if (renewals.get(source) === renewal) renewals.delete(source);
}

/** Loads more tasks of a project. */
export async function readMoreTasks({ project, items, loadingMore }: ProjectTasks): Promise<void> {
  if (loadingMore) return;
  changeProject(project, () => ({ loadingMore: true }));
  try {
    const page = await myTasksPage(project, items.length);
    changeProject(project, now => {
      const shown = new Set(now.items.map(({ task }) => task.id));
      return { items: [...now.items, ...page.items.filter(({ task }) => !shown.has(task.id))], truncated: page.truncated };
    });
    change(project.source, () => ({ error: null })); // removes the error of the previous try
  } catch (e) {
    change(project.source, () => ({ error: sentenceOf(e) }));
  }
  changeProject(project, () => ({ loadingMore: false }));
}
