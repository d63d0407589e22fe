// The user's open tasks in all projects of both servers. No server answers that at once, so each project is asked.
import { fetchBacklog, type BacklogTask } from './backlog.js';
import { loadProjects, resolveProject, type ProjectSummary } from './projects.js';
import type { Source } from './source.js';
import type { Sprint } from './tasks.js';

const MY_TASKS_WORKERS = 4;
const MY_TASKS_PAGE_SIZE = 100;
const MY_TASKS_MAX_PAGES = 5;
const MY_TASKS_QUICK_FILTER = 'Assigned to me';
/** What the server calls the one group of a list that is not grouped. */
const MY_TASKS_OFFSET_GROUP = 'all';

export interface MyTaskItem {
  task: BacklogTask;
  /** Numeric; the same numbers occur on both servers. */
  projectId: number;
  projectUniqId: string;
  projectName: string;
  projectShortName: string;
  source: Source;
  /** Six hex digits. */
  statusColor: string | null;
  sprint: Sprint | null;
}

export interface MyTasksPage {
  items: MyTaskItem[];
  /** Whether the project has further tasks. */
  truncated: boolean;
}

export async function myTasksPage(project: ProjectSummary, offset = 0): Promise<MyTasksPage> {
  const { uniqId, name, source } = project;
  const { id, short_name } = await resolveProject(uniqId, source);
  const query = {
    project_id: id,
    group_by: 'none',
    hide_closed: 1,
    page_size: MY_TASKS_PAGE_SIZE,
    quick_filter: MY_TASKS_QUICK_FILTER,
    ...(offset > 0 && { [`offsets[${MY_TASKS_OFFSET_GROUP}]`]: offset }),
  };
  const { tasksByGroup, statuses, sprints, hasMore } = await fetchBacklog(query, source);
  const colors = new Map(statuses.map(status => [status.name, status.color]));
  const sprintById = new Map(sprints.map(sprint => [sprint.id, sprint]));
  const items = Object.values(tasksByGroup)
    .flat()
    .map(task => ({
      task,
      projectId: id,
      projectUniqId: uniqId,
      projectName: name,
      projectShortName: short_name || project.shortName,
      source,
      statusColor: colors.get(task.status_name) ?? null,
      sprint: sprintById.get(task.milestone_id ?? 0) ?? null,
    }));
  return { items, truncated: hasMore[MY_TASKS_OFFSET_GROUP] === true };
}

/** Visits a few projects at a time, in order. `goesOn` is checked before each; returns false when it stopped the walk early. */
export async function forEachProject(
  projects: readonly ProjectSummary[],
  run: (project: ProjectSummary) => Promise<void>,
  goesOn = () => true,
): Promise<boolean> {
  const queue = [...projects];
  const work = async () => {
    while (queue.length > 0 && goesOn()) await run(queue.shift()!);
  };
  await Promise.all(Array.from({ length: MY_TASKS_WORKERS }, work));
  return queue.length === 0;
}

export interface AllMyTasks {
  items: MyTaskItem[];
  /** Uniq ids of projects. */
  failed: string[];
  /** v4 production is connected but did not list its projects, so all its tasks are missing. */
  v4Failed: boolean;
}

/** For background work. A project that fails part of the way is reported by its uniq id only, without its tasks. */
export async function allMyTasks(): Promise<AllMyTasks> {
  const { projects, v4Error } = await loadProjects();
  const all: AllMyTasks = { items: [], failed: [], v4Failed: v4Error !== null };
  await forEachProject(projects, async project => {
    const own: MyTaskItem[] = [];
    try {
      for (let page = 0; page < MY_TASKS_MAX_PAGES; page++) {
        const { items, truncated } = await myTasksPage(project, own.length);
        own.push(...items);
        if (!truncated || items.length === 0) break;
      }
      all.items.push(...own);
    } catch {
      all.failed.push(project.uniqId);
    }
  });
  return all;
}
