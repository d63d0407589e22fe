// The board as the server sends it, and how its tasks are put into columns.
import { counted } from '#contract/counted.js';
import { readFilterOption, readMember, readTasksBy, type BacklogTask } from '../../api/backlog.js';
import type { ProjectDetail } from '../../api/projects.js';
import { flagOf, integer, keyed, list, record, type Reader } from '../../api/readers.js';
import { apiRecord } from '../../api/request.js';
import {
  STATUS_MASTER_DONE,
  STATUS_MASTER_IN_PROGRESS,
  currentStatus,
  readSprint,
  readStatus,
  statusFields,
  type Sprint,
  type TaskStatus,
} from '../../api/tasks.js';

/** The server sends the tasks in pages by group of statuses, not by column. */
export type StatusGroup = 'todo' | 'inProgress' | 'done';

const readBoardPage = record({
  /** The columns in their order. */
  statuses: list(readStatus),
  milestones: list(readSprint),
  members: list(readMember),
  filterOptions: record({ assignee: list(readFilterOption) }),
  /** How many tasks of each group have been loaded. */
  offsets: keyed(integer) as Reader<Partial<Record<StatusGroup, number>>>,
  hasMore: keyed(flagOf) as Reader<Partial<Record<StatusGroup, boolean>>>,
});
/** A page of the board, with the tasks by the name of their status. */
export type BoardPage = ReturnType<typeof readBoardPage> & { tasksByStatus: Record<string, BacklogTask[]> };

/** "No filter" in the choices of sprint and assignee. */
export const ALL = 'all';

export interface BoardFilters {
  /** A sprint's id, or `ALL`. */
  sprint: string;
  search: string;
  /** A user's id, or `ALL`. */
  assignee: string;
  hideClosed: boolean;
}

const BOARD_PATH = '/scrum/api/sprint/board';

/** Loads the first tasks of all groups, or more tasks of one group. */
export async function fetchSprintBoard(
  { id, source }: ProjectDetail,
  { sprint, search, assignee, hideClosed }: BoardFilters,
  more?: { group: StatusGroup; offsets: BoardPage['offsets'] },
): Promise<BoardPage> {
  const query = {
    project_id: id,
    group_by: 'status',
    ...(hideClosed && { hide_closed: 1 }),
    ...(search && { search }),
    ...(assignee !== ALL && { assignee: [assignee] }),
    ...(sprint === ALL ? { all_sprints: 1 } : { sprint_id: sprint }),
    ...(more && {
      more_content: more.group,
      'offsets[todo]': more.offsets.todo ?? 0,
      'offsets[inProgress]': more.offsets.inProgress ?? 0,
      'offsets[done]': more.offsets.done ?? 0,
    }),
  };
  const answer = await apiRecord(BOARD_PATH, source, query);
  // Some servers call the sprints `active_sprints`.
  const page = readBoardPage({ ...answer, milestones: answer['milestones'] ?? answer['active_sprints'] });
  return { ...page, tasksByStatus: readTasksBy(source)(answer['tasksByStatus']) };
}

/**
 * Loads as many tasks of each group as are shown already, so that a reload removes none of them from the screen, and those that
 * "Load more" is waiting for.
 */
export async function fetchBoardAsFar(
  project: ProjectDetail,
  filters: BoardFilters,
  shown?: { page: BoardPage; loadingGroup: StatusGroup | null },
): Promise<BoardPage> {
  async function fillUp(page: BoardPage, group: StatusGroup, upTo: number): Promise<BoardPage> {
    const { offsets, hasMore } = page;
    const at = offsets[group] ?? 0;
    if (!hasMore[group] || at >= upTo) return page;
    const next = addTasks(page, await fetchSprintBoard(project, filters, { group, offsets }));
    return (next.offsets[group] ?? 0) > at ? fillUp(next, group, upTo) : next;
  }
  let page = await fetchSprintBoard(project, filters);
  for (const [name, reached] of Object.entries(shown?.page.offsets ?? {})) {
    const group = name as StatusGroup;
    page = await fillUp(page, group, shown?.loadingGroup === group ? reached + 1 : reached);
  }
  return page;
}

export const openSprints = ({ milestones }: BoardPage): Sprint[] => milestones.filter(sprint => !sprint.completed_date);

/** The sprint, or `ALL` if this project has no such open sprint: that filter would hide all tasks. */
export const knownSprint = (page: BoardPage, sprint: string): string =>
  openSprints(page).some(({ id }) => String(id) === sprint) ? sprint : ALL;

/** Removes a sprint or assignee that this project does not have. */
export function knownIn(page: BoardPage, filters: BoardFilters): BoardFilters {
  const sprint = knownSprint(page, filters.sprint);
  const assignee = page.filterOptions.assignee.some(({ value }) => String(value) === filters.assignee) ? filters.assignee : ALL;
  return { ...filters, sprint, assignee };
}

function statusGroupOf({ status_master_id: master }: Pick<TaskStatus, 'status_master_id'>): StatusGroup {
  if (master === STATUS_MASTER_DONE) return 'done';
  return master === STATUS_MASTER_IN_PROGRESS ? 'inProgress' : 'todo';
}

export interface BoardColumn {
  status: TaskStatus;
  group: StatusGroup;
  tasks: BacklogTask[];
  /** The group has more tasks, and this column has the button that loads them. */
  offersMore: boolean;
}

export function columnsOf(page: BoardPage, assignee: string): BoardColumn[] {
  const isShown = (task: BacklogTask) => assignee === ALL || String(task.assign_to ?? '') === assignee;
  const columns = page.statuses.map(status => ({
    status,
    group: statusGroupOf(status),
    tasks: (page.tasksByStatus[status.name] ?? []).filter(isShown),
  }));
  return columns.map(column => {
    const siblings = columns.filter(({ group }) => group === column.group);
    const withTasks = siblings.filter(({ tasks }) => tasks.length > 0);
    const places = withTasks.length > 0 ? withTasks : siblings.slice(0, 1);
    return { ...column, offersMore: page.hasMore[column.group] === true && places.includes(column) };
  });
}

export const pointsOf = (tasks: readonly BacklogTask[]): number =>
  tasks.reduce((sum, { story_point }) => sum + (story_point ?? 0), 0);

/** "1 pt", "13 pts" */
export const pointsText = (points: number): string => counted(points, 'pt');

const taskOn = ({ tasksByStatus }: BoardPage, id: number): BacklogTask | undefined =>
  Object.values(tasksByStatus)
    .flat()
    .find(task => task.id === id);

/** Moves a task to the top of the column of this status, or of its own. Nothing changes if the board does not have the task. */
export function placeTask(page: BoardPage, { id, source }: Pick<BacklogTask, 'id' | 'source'>, status?: TaskStatus): BoardPage {
  const known = taskOn(page, id);
  if (known?.source !== source) return page;
  const task = { ...known, ...(status && statusFields(status)) };
  const column = currentStatus(task, page.statuses);
  if (!column) return page;
  const others = Object.entries(page.tasksByStatus).map(([name, tasks]) => [name, tasks.filter(other => other.id !== id)]);
  const tasksByStatus = Object.fromEntries(others) as BoardPage['tasksByStatus'];
  return { ...page, tasksByStatus: { ...tasksByStatus, [column.name]: [task, ...(tasksByStatus[column.name] ?? [])] } };
}

/** Adds another page, without the tasks that are on the board already. */
export function addTasks(page: BoardPage, more: BoardPage): BoardPage {
  const tasksByStatus = { ...page.tasksByStatus };
  for (const { name } of page.statuses) {
    const fresh = (more.tasksByStatus[name] ?? []).filter(({ id }) => !taskOn(page, id));
    tasksByStatus[name] = [...(tasksByStatus[name] ?? []), ...fresh];
  }
  return { ...page, tasksByStatus, offsets: more.offsets, hasMore: more.hasMore };
}
