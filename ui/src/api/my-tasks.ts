// The user's open tasks in one project. No server can return those of all projects at once: `stores/my-tasks.ts` does that.
import { fetchBacklog, type BacklogTask } from './backlog.js';
import { projectNumber, type ProjectSummary } from './projects.js';
import type { Source } from './source.js';
import type { Sprint } from './tasks.js';

const MY_TASKS_PAGE_SIZE = 100;
const MY_TASKS_MAX_PAGES = 5;
const MY_TASKS_QUICK_FILTER = 'Assigned to me';
/** The server's name for the only group in a list without groups. */
const MY_TASKS_OFFSET_GROUP = 'all';

export interface MyTaskItem {
  task: BacklogTask;
  /** The server's number for the project. On the other server, another project may have the same one. */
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
  /** Whether the project has more tasks. */
  truncated: boolean;
}

export async function myTasksPage(project: ProjectSummary, offset = 0): Promise<MyTasksPage> {
  const { uniqId, name, shortName, source } = project;
  const id = await projectNumber(project);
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
      projectShortName: shortName,
      source,
      statusColor: colors.get(task.status_name) ?? null,
      sprint: sprintById.get(task.milestone_id ?? 0) ?? null,
    }));
  return { items, truncated: hasMore[MY_TASKS_OFFSET_GROUP] === true };
}

/**
 * Loads the first tasks of a project: `MY_TASKS_MAX_PAGES` pages, or more if more tasks are `shown` already. Fails if one page
 * fails, so that an incomplete list never looks complete.
 */
export async function myFirstTasks(project: ProjectSummary, shown: number): Promise<MyTasksPage> {
  const items: MyTaskItem[] = [];
  const enough = Math.max(shown, MY_TASKS_MAX_PAGES * MY_TASKS_PAGE_SIZE);
  for (;;) {
    const page = await myTasksPage(project, items.length);
    items.push(...page.items);
    if (!page.truncated || page.items.length === 0 || items.length >= enough) return { items, truncated: page.truncated };
  }
}
