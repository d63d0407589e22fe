// Finds tasks. The servers list the backlog of one project at a time, in pages.
import { sentenceOf } from '../../contract/channel.js';
import { within } from '../../system/signal.js';
import type { ToolClient } from './client.js';
import type { ProjectRow, TaskRow } from './records.js';
import { TOO_LATE } from './router.js';
import { CLOSED, pageOf, priorityCode, statusMasters, taskView } from './views.js';

const BACKLOG_PAGE_MAX = 100;
const ALL_GROUP = 'all';
const ASSIGNED_TO_ME = 'Assigned to me';
const PROJECT_SCAN_LIMIT = 25;
/** No further project or page is begun after this time: agents give up on a call after a minute, and would get nothing. */
const SCAN_TIME_LIMIT_MS = 40_000;
/** How much longer the last request may take. */
const LAST_ANSWER_MS = 10_000;
/** After this time, the next project is begun while this one has not answered yet. */
const PATIENCE_MS = 5000;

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

/** Some servers answer with a plain list, others with groups. */
export async function readBacklog(client: ToolClient, query: Record<string, unknown>) {
  const { tasks, tasksByGroup, hasMore } = await client.api<BacklogPage>({ path: '/scrum/api/backlog', query });
  const rows = tasks?.length ? tasks : Object.values(tasksByGroup ?? {}).flatMap(group => group ?? []);
  return { rows, hasMore: hasMore?.[ALL_GROUP] === true };
}

interface Search {
  /** The parameters of each request to the backlog. */
  query: Record<string, unknown>;
  /** A filter that the servers do not have. */
  matches: (row: TaskRow) => boolean;
  projects: readonly number[];
  /** No further pages of a project are read once so many tasks are found. */
  enough: number;
  /** When the search began. */
  since: number;
}

/** Searches one project after the other. A slow one does not delay the others, and if one does not answer, only its tasks are missing. */
async function searchProjects(client: ToolClient, { query, matches, projects, enough, since }: Search) {
  const end = since + SCAN_TIME_LIMIT_MS;
  const found: TaskRow[] = [];
  let hasMore = false;
  const failed: { project: number; error: unknown }[] = [];
  const searches: Promise<unknown>[] = [];

  async function searchIn(project_id: number): Promise<void> {
    let offset = 0;
    let more: boolean;
    do {
      const further = offset > 0 && { more_content: ALL_GROUP, [`offsets[${ALL_GROUP}]`]: offset };
      const reading = readBacklog(client, { ...query, project_id, ...further });
      const answer = await within(end + LAST_ANSWER_MS - Date.now(), reading, null);
      if (!answer) throw new Error(TOO_LATE);
      found.push(...answer.rows.filter(matches).map(row => ({ ...row, project_id })));
      offset += answer.rows.length;
      more = answer.hasMore && answer.rows.length > 0;
    } while (more && found.length < enough && Date.now() <= end);
    hasMore ||= more;
  }

  for (const project of projects) {
    if (searches.length > 0 && Date.now() > end) break;
    const search = searchIn(project).catch((error: unknown) => failed.push({ project, error }));
    searches.push(search);
    await within(PATIENCE_MS, search, null);
  }
  await Promise.all(searches);
  const searched = searches.length;
  if (failed[0] && failed.length === searched && found.length === 0) throw failed[0].error;
  const place = ({ project_id }: TaskRow) => projects.indexOf(Number(project_id));
  return { found: found.sort((a, b) => place(a) - place(b)), hasMore, failed, searched };
}

/** ALP-412, or #412 if the project is known. */
const TASK_NUMBER = /^(?:#|(.+)-)(\d+)$/;

/** Finds a task by its number within the project, which is what people use. As an id, it would lead to another task. */
async function findByNumber(client: ToolClient, { q = '', project_id }: TaskFilter, since: number): Promise<TaskRow[]> {
  const [, shortName, digits] = TASK_NUMBER.exec(q.trim()) ?? [];
  if (!digits) return [];
  if (!shortName && !project_id)
    throw new Error(`${q.trim()} is a number within a project. Pass project_id, too, or the whole key, such as ALP-412.`);
  const isNamed = (project: ProjectRow) => project.shortName?.toLowerCase() === shortName?.toLowerCase();
  const project = shortName ? (await client.projects()).find(isNamed)?.id : await client.projectId(project_id);
  if (!project) return []; // such as "UTF-8"
  const query = { group_by: 'none', page_size: BACKLOG_PAGE_MAX, include_features: 1 };
  const matches = (row: TaskRow) => Number(row.case_no) === Number(digits);
  // Open tasks first: people usually mean one of those, and the closed ones of an old project fill dozens of pages.
  for (const hide_closed of [1, undefined]) {
    const search = { query: { ...query, hide_closed }, matches, projects: [Number(project)], enough: 1, since };
    const { found, hasMore } = await searchProjects(client, search);
    if (found.length > 0) return found;
    if (hasMore) throw new Error(TOO_LATE); // the task may be on a page that was not read
  }
  return [];
}

export async function findTasks(client: ToolClient, filter: TaskFilter) {
  const since = Date.now();
  const masters = statusMasters(filter.status);
  const { page, limit } = pageOf([], filter.page, filter.limit);
  const numbered = await findByNumber(client, filter, since);
  if (numbered.length > 0) return pageOf(numbered.map(taskView), page, limit);

  const query = {
    group_by: 'none',
    page_size: BACKLOG_PAGE_MAX,
    search: filter.q,
    priority: filter.priority === undefined ? undefined : priorityCode(filter.priority),
    assignee: filter.assigned_to ?? filter.user_id,
    quick_filter: filter.mine ? ASSIGNED_TO_ME : undefined,
    hide_closed: masters && !masters.includes(CLOSED) ? 1 : undefined,
  };
  const matches = (row: TaskRow) => !masters || masters.includes(Number(row.status_master_id || row.effective_master_id));
  const all = filter.project_id ? [await client.projectId(filter.project_id)] : (await client.projects()).map(p => Number(p.id));
  const projects = all.slice(0, PROJECT_SCAN_LIMIT);
  const enough = page * limit + BACKLOG_PAGE_MAX;
  const { found, hasMore, failed, searched } = await searchProjects(client, { query, matches, projects, enough, since });

  const notes: string[] = [];
  if (hasMore) notes.push('There are more tasks than this total counts. Ask for further pages, or filter more.');
  if (all.length > searched) {
    notes.push(
      `Searched the first ${searched} of your ${all.length} projects; the total covers only those. Pass project_id to search another project.`,
    );
  }
  if (failed[0]) {
    const missing = failed.map(({ project }) => project).join(', ');
    notes.push(`Not all projects answered, so tasks of ${missing} may be missing: ${sentenceOf(failed[0].error)}`);
  }
  return { ...pageOf(found.map(taskView), page, limit), ...(notes.length > 0 && { note: notes.join(' ') }) };
}
