// Finding tasks: the servers list the backlog of one project at a time, in pages.
import { rowsProblem } from '../../contract/answers.js';
import type { ToolClient } from './client.js';
import type { TaskRow } from './records.js';
import { pageOf, priorityCode, statusMasters, taskView } from './views.js';

const BACKLOG_PAGE_MAX = 100;
const ALL_GROUP = 'all';
const ASSIGNED_TO_ME = 'Assigned to me';
const PROJECT_SCAN_LIMIT = 25;
/** After this no further project is begun: agents give up on a call after a minute, and would have nothing of a slow server. */
const SCAN_TIME_LIMIT_MS = 40_000;

interface BacklogPage {
  tasks?: TaskRow[];
  tasksByGroup?: Record<string, TaskRow[] | null>;
  hasMore?: Record<string, boolean>;
}

export interface TaskFilter {
  q?: string | undefined;
  project_id?: string | undefined;
  status?: string | undefined;
  priority?: string | undefined;
  assigned_to?: number | undefined;
  user_id?: number | undefined;
  mine?: boolean | undefined;
  page?: number | undefined;
  limit?: number | undefined;
}

/** Some servers answer a plain list, others groups. */
export async function readBacklog(client: ToolClient, query: Record<string, unknown>) {
  const path = '/scrum/api/backlog';
  const page = await client.api<BacklogPage>({ path, query });
  const problem = page.tasks === undefined && rowsProblem(page, 'tasksByGroup', path);
  if (problem) throw new Error(problem);
  const { tasks, tasksByGroup, hasMore } = page;
  const rows = tasks?.length ? tasks : Object.values(tasksByGroup ?? {}).flatMap(group => group ?? []);
  return { rows, hasMore: hasMore?.[ALL_GROUP] === true };
}

export async function findTasks(client: ToolClient, filter: TaskFilter) {
  const end = Date.now() + SCAN_TIME_LIMIT_MS;
  const masters = statusMasters(filter.status);
  const { page, limit } = pageOf([], filter.page, filter.limit);
  const query = {
    group_by: 'none',
    page_size: BACKLOG_PAGE_MAX,
    search: filter.q,
    priority: filter.priority === undefined ? undefined : priorityCode(filter.priority),
    assignee: filter.assigned_to ?? filter.user_id,
    quick_filter: filter.mine ? ASSIGNED_TO_ME : undefined,
  };
  const all = filter.project_id ? [await client.projectId(filter.project_id)] : (await client.projects()).map(p => Number(p.id));

  const enough = page * limit + BACKLOG_PAGE_MAX;
  const found: TaskRow[] = [];
  let searched = 0;
  for (const project_id of all.slice(0, PROJECT_SCAN_LIMIT)) {
    if (searched > 0 && Date.now() > end) break;
    let offset = 0;
    let more = true;
    while (more) {
      const further = offset > 0 && { more_content: ALL_GROUP, [`offsets[${ALL_GROUP}]`]: offset };
      const { rows: batch, hasMore } = await readBacklog(client, { ...query, project_id, ...further });
      found.push(...batch.map(row => ({ ...row, project_id })));
      offset += batch.length;
      more = hasMore && batch.length > 0 && found.length < enough;
    }
    searched++;
  }

  const wanted = masters ? found.filter(row => masters.includes(Number(row.status_master_id || row.effective_master_id))) : found;
  const note = `Searched the first ${searched} of your ${all.length} projects; the total covers only those. Pass project_id to search another project.`;
  return { ...pageOf(wanted.map(taskView), page, limit), ...(all.length > searched && { note }) };
}
