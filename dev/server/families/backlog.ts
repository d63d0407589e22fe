/*
 * Answers the backlog and the sprint board, two filtered task lists that are paged group by group.
 * Both start with found, which applies the shared filters and sorts by case number; the backlog
 * then adds the filters from chosen. Tasks are grouped under text keys from groupOf, and each
 * group has its own offset. An answer returns the offsets at which the next page starts, and the
 * client sends them back to get more.
 */
import { projectFor } from '../access.js';
import type { Input } from '../core/input.js';
import { get, type Call, type Family } from '../core/route.js';
import { FEATURE } from '../data/projects.js';
import type { Task } from '../data/tasks.js';
import type { Backlog, BoardGroups, SprintBoard } from '../records.js';
import { isFeature, masterOf, membersOf, sprintsOf, statusesOf, taskRow, typesOf } from '../task-rows.js';
import type { World } from '../world.js';

/** The two big lists of tasks, both paged per group. */
export const backlogs: Family = {
  answers: 'data',
  routes: [get('/scrum/api/backlog', backlog), get('/scrum/api/sprint/board', board)],
};

const MASTER_GROUPS = { 1: 'todo', 2: 'inProgress', 3: 'done' } as const;
/**
 * Rows per group, not per board: a first page can hold up to 60 tasks.
 */
const BOARD_PAGE = 20;

/**
 * These keys go out in the answer and come back in the offsets, so both directions must use the
 * same text. Tasks without a sprint or an assignee get a word as their key in place of an id.
 */
const groupOf = {
  none: () => 'all',
  sprint: (_world: World, task: Task) => String(task.milestone_id ?? 'backlog'),
  status: (world: World, task: Task) => MASTER_GROUPS[masterOf(world, task)],
  assignee: (_world: World, task: Task) => String(task.assign_to ?? 'unassigned'),
  priority: (_world: World, task: Task) => String(task.priority),
};

/** Filters that both lists have, in the order of case numbers. */
function found({ query, world }: Call, projectId: number): Task[] {
  const search = query.text('search').trim().toLowerCase();
  // Unassigned tasks are compared as 0, so a filter value of 0 selects them. An empty list means
  // no filter.
  const assignees = query.numbers('assignee');
  const open = query.flag('hide_closed');
  return world.tasks
    .where(
      task =>
        task.project_id === projectId &&
        (!open || masterOf(world, task) !== 3) &&
        (assignees.length === 0 || assignees.includes(task.assign_to ?? 0)) &&
        task.title.toLowerCase().includes(search),
    )
    .sort((one, other) => one.case_no - other.case_no);
}

/** The filters that only the backlog has. */
function chosen({ query, person }: Call): (task: Task) => boolean {
  // The query is read once here, and the returned function only compares. The tests are joined
  // with "and", so filters narrow each other.
  const [statuses, types, priorities] = [query.numbers('status'), query.numbers('task_type'), query.numbers('priority')];
  // Selecting an epic keeps the epic itself as well as the tasks that point to it.
  const epic = query.optionalId('epic');
  // Features only structure an epic: they are shown in its tree, or when somebody filters by their type.
  const features = query.flag('include_features') || types.includes(FEATURE);
  // False if no quick filter was sent, which lets all three quick tests below pass.
  const quick = query.has('quick_filter') && query.one('quick_filter', ['Assigned to me', 'Starred', 'Unassigned']);
  return task =>
    (statuses.length === 0 || statuses.includes(task.custom_status_id)) &&
    (types.length === 0 || types.includes(task.type_id)) &&
    (priorities.length === 0 || priorities.includes(task.priority)) &&
    (epic === null || task.id === epic || task.epic_id === epic) &&
    (features || !isFeature(task)) &&
    (quick !== 'Assigned to me' || task.assign_to === person.id) &&
    (quick !== 'Starred' || task.starred.includes(person.id)) &&
    (quick !== 'Unassigned' || task.assign_to === null);
}

function backlog(call: Call): Backlog {
  const { query, world } = call;
  const { id } = projectFor(call, query.id('project_id'));
  const grouping = query.one('group_by', ['none', 'sprint', 'status', 'assignee', 'priority']);
  const size = query.id('page_size');
  const tasks = found(call, id).filter(chosen(call));
  // Without grouping, the one group exists from the start, so an empty result still has its "all"
  // entry. With the other groupings, only groups that have tasks appear.
  const groups = new Map<string, Task[]>(grouping === 'none' ? [['all', []]] : []);
  for (const task of tasks) {
    const key = groupOf[grouping](world, task);
    const group = groups.get(key) ?? [];
    group.push(task);
    groups.set(key, group);
  }
  // grandTotal counts the filtered tasks before paging. The maps by group are filled in the loop
  // below.
  const answer: Backlog = {
    tasksByGroup: {},
    tasks: [],
    countsByGroup: {},
    hasMore: {},
    offsets: {},
    grandTotal: tasks.length,
    members: membersOf(world, id),
    types: typesOf(world, id),
    statuses: statusesOf(world),
    sprints: sprintsOf(world, id),
    filterOptions: {
      status: statusesOf(world).map(status => ({ value: status.id, label: status.name, color: status.color })),
      assignee: assigneeOptions(world, id),
      task_type: typesOf(world, id).map(type => ({ value: type.id, label: type.name })),
    },
  };
  for (const [key, all] of groups) {
    const from = offsetOf(query, key);
    const rows = all.slice(from, from + size);
    answer.tasksByGroup[key] = rows.map(task => taskRow(world, task));
    answer.countsByGroup[key] = all.length;
    // Points at the first row not yet sent. For a group of 120 tasks with a page size of 50 and an
    // offset of 100, 20 rows are sent, the new offset is 120 and hasMore is false.
    answer.offsets[key] = from + rows.length;
    answer.hasMore[key] = from + rows.length < all.length;
  }
  return answer;
}

/**
 * A group that the request does not mention starts at 0, so the client need not know all groups in
 * advance.
 */
const offsetOf = (query: Input, group: string) => {
  const offsets = query.keyed('offsets');
  return offsets.has(group) ? offsets.whole(group) : 0;
};

const assigneeOptions = (world: World, projectId: number) =>
  membersOf(world, projectId).map(member => ({ value: member.user_id, label: member.name }));

function board(call: Call): SprintBoard {
  const { query, world } = call;
  const { id } = projectFor(call, query.id('project_id'));
  // Called for its check alone: the board has a single grouping, and the result is not used.
  query.one('group_by', ['status']);
  // Null stands for all sprints. The sprint_id is read only when that flag is off.
  const sprint = query.flag('all_sprints') ? null : query.id('sprint_id');
  const more = query.has('more_content') ? query.one('more_content', ['todo', 'inProgress', 'done']) : null;
  // "All sprints" still leaves out tasks that are in no sprint; those belong to the backlog.
  const tasks = found(call, id).filter(task => (sprint === null ? task.milestone_id !== null : task.milestone_id === sprint));

  const offsets: BoardGroups<number> = { todo: 0, inProgress: 0, done: 0 };
  const hasMore: BoardGroups<boolean> = { todo: false, inProgress: false, done: false };
  // Every status gets a list in advance, so empty columns are present too. The lists are keyed by
  // status name, which the loop below matches with status_name.
  const tasksByStatus: SprintBoard['tasksByStatus'] = Object.fromEntries(statusesOf(world).map(status => [status.name, []]));
  for (const group of ['todo', 'inProgress', 'done'] as const) {
    const all = tasks.filter(task => groupOf.status(world, task) === group);
    // Offsets are read only for a further page, and then for all three groups, so the client has
    // to send each of them.
    const from = more ? query.keyed('offsets').whole(group) : 0;
    // A further page has the rows of one group, but the counts of all three.
    const rows = more && more !== group ? [] : all.slice(from, from + BOARD_PAGE);
    for (const task of rows) {
      const row = taskRow(world, task);
      tasksByStatus[row.status_name]?.push(row);
    }
    // A group that was not asked for has no rows, so its offset comes back as it was sent. With 45
    // tasks to do, the pages end at 20, 40 and 45, and hasMore turns false at the last.
    offsets[group] = from + rows.length;
    hasMore[group] = offsets[group] < all.length;
  }
  return {
    statuses: statusesOf(world),
    tasksByStatus,
    milestones: sprintsOf(world, id),
    members: membersOf(world, id),
    filterOptions: { assignee: assigneeOptions(world, id) },
    offsets,
    hasMore,
  };
}
