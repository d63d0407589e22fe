// The hierarchy of the backlog (Epics contain Features, which contain Stories, which contain Tasks), and sprints.
import { z } from 'zod';
import { isRefusal, requireRecord, type ToolClient } from './client.js';
import { day, optionalText, projectRef, taskRef, text, whole } from './inputs.js';
import { changedTask, createChild, createTask } from './task-fields.js';
import { readBacklog } from './task-search.js';
import { typesOf } from './tasks.js';
import { tool } from './tool.js';
import { descriptionText, priorityCode, taskView } from './views.js';

/** These type ids work in every project, even if none of its types has the level's name. */
const GLOBAL_TYPES = { epic: 13, feature: 15, story: 14 };
/**
 * The number of rows `get_epic` asks for. If the backlog has more, the tree is built from these
 * rows alone and marked as `truncated`.
 */
const TREE_PAGE = 100;

/**
 * A sprint as the servers send it. Most fields may be missing or null; `sprintView` turns that
 * into fixed defaults, so the tools return views and not these rows.
 */
interface SprintRow {
  id: number;
  uniq_id?: string;
  project_id?: number;
  title: string;
  description?: string | null;
  /**
   * Read through `Number`, so 1, "1" and true all count as started, while 0, null and a missing
   * value do not.
   */
  is_started?: unknown;
  start_date?: string | null;
  end_date?: string | null;
  completed_date?: string | null;
}

/**
 * Derives the one state that the tools show from two separate fields. The completion date is
 * checked first: a row with `is_started` 1 and a `completed_date` is completed, not active.
 */
function sprintState(row: SprintRow) {
  if (row.completed_date) return 'completed';
  return Number(row.is_started) ? 'active' : 'not_started';
}

/**
 * Gives sprints from all requests the same shape: a missing description becomes an empty string
 * and missing dates become null. A `projectId` known to the caller wins over the row's own, which
 * may be absent.
 */
const sprintView = (row: SprintRow, projectId?: number) => ({
  id: Number(row.id),
  uniq_id: row.uniq_id,
  project_id: projectId ?? row.project_id,
  title: row.title,
  description: row.description || '',
  state: sprintState(row),
  start_date: row.start_date || null,
  end_date: row.end_date || null,
  completed_date: row.completed_date || null,
});
type SprintView = ReturnType<typeof sprintView>;

/**
 * Turns the text of an input into a sprint id, or throws before a request is made with it. "22"
 * gives 22. An empty string gives 0 and "next" gives NaN, and both are refused. Numbers beyond the
 * safe integer range are refused too, since they could be rounded to another id.
 */
function sprintId(text: string): number {
  const id = Number(text);
  if (!Number.isSafeInteger(id) || id < 1) throw new Error("Pass the sprint's numeric id.");
  return id;
}

/**
 * Passes the project on to each view, because a row need not name its project.
 */
async function sprintsOf(client: ToolClient, project_id: number): Promise<SprintView[]> {
  const rows = await client.list<SprintRow>({ path: '/scrum/api/sprints', query: { project_id } });
  return rows.map(row => sprintView(row, project_id));
}

/** All sprints of the project to which this one belongs. The servers can neither read a single sprint nor name its project. */
async function sprintsBeside(client: ToolClient, id: number): Promise<SprintView[]> {
  // Holds the last error that was not a refusal. It is thrown only if no project turns out to have
  // the sprint.
  let failure: unknown;
  // Projects are asked one after another, and the search ends at the first that contains the
  // sprint, so later ones cost no request.
  for (const project of await client.projects()) {
    // A refusal counts as a project without sprints. Any other error is remembered, and the loop
    // continues either way.
    const sprints = await sprintsOf(client, Number(project.id)).catch((e: unknown) => {
      if (!isRefusal(e)) failure = e; // the sprint may be in this project
      return [];
    });
    // Returns the whole list and not just the match, because `start_sprint` looks in it for
    // another sprint that is running.
    if (sprints.some(s => s.id === id)) return sprints;
  }
  // "Not found" is claimed only if no project failed to answer. If project 11 is down and project
  // 12 lacks sprint 99, the error of project 11 is thrown instead.
  throw failure ?? new Error(`Sprint ${id} was not found in your projects.`);
}

/**
 * Shared by update and start. `action` is appended to the path, so '/start' for sprint 22 gives
 * `/scrum/api/sprints/22/start`, and the default leaves a plain change of the record.
 */
async function patchSprint(client: ToolClient, id: number, body: object, action = ''): Promise<SprintView | { id: number }> {
  const row = await client.api<SprintRow>({ method: 'PATCH', path: `/scrum/api/sprints/${id}${action}`, body });
  return row.id ? sprintView(row) : { id }; // an empty record would look like a sprint that has not started
}

/**
 * Finds the type id for a level by its name in the project, ignoring case. A project with a type
 * "EPIC" of id 20 gives 20; one without such a name gives 13 from `GLOBAL_TYPES`.
 */
async function hierarchyType(client: ToolClient, projectId: number, level: keyof typeof GLOBAL_TYPES): Promise<number> {
  // A failed request is treated like an empty list, so the item can still be created with the
  // global id.
  const types = await typesOf(client, projectId).catch(() => []);
  return Number(types.find(t => t.name.toLowerCase() === level)?.id ?? GLOBAL_TYPES[level]);
}

/**
 * The optional inputs that the three create tools have in common. Epics and Stories send them all
 * in one request, while a Feature needs further requests for most of them.
 */
const itemFields = {
  description: optionalText,
  priority: z.enum(['low', 'medium', 'high']).optional(),
  assigned_to: whole().optional().describe('User id'),
  due_date: optionalText.describe('YYYY-MM-DD'),
  story_point: whole(0).optional(),
};
const title = text(1, 255);
/**
 * Inferred from `itemFields`, so a field added there also appears in this type. `createItem` still
 * has to copy it into the body by hand.
 */
type Item = z.infer<z.ZodObject<typeof itemFields>> & { project_id: string; title: string };

/**
 * Creates an Epic or a Story. The priority is sent as the text of its code, "0" for high, and is
 * left out if none is given. `links` is spread last and carries the Feature and Epic of a Story.
 */
async function createItem(client: ToolClient, level: 'epic' | 'story', item: Item, links: object = {}) {
  // Resolved first, because both the type lookup and the new task need the numeric id.
  const projectId = await client.projectId(item.project_id);
  return createTask(client, {
    project_id: projectId,
    title: item.title.trim(),
    type_id: await hierarchyType(client, projectId, level),
    description: item.description ?? '',
    priority: item.priority && String(priorityCode(item.priority)),
    assign_to: item.assigned_to,
    due_date: item.due_date,
    story_point: item.story_point,
    ...links,
  });
}

type TaskView = ReturnType<typeof taskView>;
type TaskNode = TaskView & { children: TaskNode[] };

/** The Features of an Epic with their items, and the Epic's items without a Feature. */
function epicTree(epicId: number, rows: TaskView[]) {
  // Compares only the beginning of the type, so "feat" counts as a Feature. A row without a type
  // does not.
  const isFeature = (row: TaskView) => Boolean(row.type?.startsWith('fe'));
  // Builds the tree downwards by searching the flat rows for those that name this one as their
  // parent. Story 3 gets Task 4, which in turn gets Subtask 5 with an empty `children`.
  const withChildren = (row: TaskView): TaskNode => ({
    ...row,
    children: rows.filter(r => Number(r.parent_task_id) === row.id).map(withChildren),
  });
  // The Epic itself may be among the rows and must not appear inside its own tree.
  const inside = rows.filter(row => row.id !== epicId);
  // Subtasks of the Epic or of a Feature name it as their parent, but they belong directly below it.
  const parents = new Set(inside.filter(row => !isFeature(row)).map(row => row.id));
  // Keeps the rows that no other item will list as its child. Task 4 with parent 3 drops out here
  // and appears under Story 3, while Task 8 with Feature 2 as its parent stays. A row whose parent
  // is not among the rows also stays.
  const tops = inside.filter(row => !parents.has(Number(row.parent_task_id)));
  return {
    features: inside
      .filter(isFeature)
      .map(feature => ({ ...feature, items: tops.filter(r => Number(r.feature_id) === feature.id).map(withChildren) })),
    direct_items: tops.filter(row => !row.feature_id && !isFeature(row)).map(withChildren),
  };
}

/**
 * Kept as text in the schema; `sprintId` does the numeric check when the tool runs.
 */
const sprintRef = z.string().describe('Sprint numeric id');
const sprintDate = day.optional().describe('YYYY-MM-DD');

export const scrumTools = [
  tool({
    name: 'create_epic',
    description: 'Create an Epic, the top-level backlog item, in a project. Features go under an Epic, Stories under a Feature.',
    input: { project_id: projectRef, title, ...itemFields },
    run: (input, client) => createItem(client, 'epic', input),
  }),
  tool({
    name: 'get_epic',
    description: 'Get an Epic and, unless include_tree is false, everything under it: features, stories, tasks and subtasks.',
    input: { epic_id: z.string().describe('Epic numeric id or uniq_id'), include_tree: z.boolean().optional() },
    async run({ epic_id, include_tree }, client) {
      const task = await client.task(epic_id);
      // `taskView` gives the short form, so the description is added separately.
      const epic = { ...taskView(task), description: descriptionText(client, task) };
      if (include_tree === false) return epic;
      // Uses the id from the task that was read, since the input may have been a uniq_id. No
      // grouping is requested because `epicTree` does the nesting itself.
      const query = { project_id: epic.project_id, epic: epic.id, include_features: 1, group_by: 'none', page_size: TREE_PAGE };
      const { rows, hasMore } = await readBacklog(client, query);
      return { ...epic, ...epicTree(epic.id, rows.map(taskView)), truncated: hasMore };
    },
  }),
  tool({
    name: 'create_feature',
    description: 'Create a Feature under an Epic. Stories then go under the Feature.',
    input: { epic_id: whole().describe('Parent Epic id'), title, ...itemFields },
    // `story_point` is taken out because the request that creates the subtask accepts it. The
    // remaining fields go to `createChild`, which sends them one by one afterwards.
    async run({ epic_id, title, story_point, ...fields }, client) {
      // The input names no project, so the Epic has to be read to learn which project's types
      // apply.
      const epic = taskView(await client.task(epic_id));
      const type_id = await hierarchyType(client, Number(epic.project_id), 'feature');
      return createChild(client, epic.id, { title: title.trim(), type_id, story_point }, fields);
    },
  }),
  tool({
    name: 'create_story',
    description:
      "Create a Story in a project, optionally under a Feature (it then inherits the Feature's Epic) or directly under an Epic.",
    input: { project_id: projectRef, title, feature_id: whole().optional(), epic_id: whole().optional(), ...itemFields },
    async run({ feature_id, epic_id, ...item }, client) {
      // Read from the Feature, so that the Story cannot end up under one Epic and its Feature
      // under another.
      const inherited = feature_id && (await client.task(feature_id)).epic_id;
      // The passed Epic counts only if the Feature has none. With Feature 2 under Epic 1 and
      // `epic_id` 99, the Story gets Epic 1.
      return createItem(client, 'story', item, { feature_id, epic_id: inherited || epic_id });
    },
  }),
  tool({
    name: 'list_sprints',
    description: "List a project's sprints: active (default, running first), completed, or all.",
    input: { project_id: projectRef, status: z.enum(['active', 'completed', 'all']).optional() },
    async run({ project_id, status = 'active' }, client) {
      const sprints = await sprintsOf(client, await client.projectId(project_id));
      // "active" here means everything not completed, including sprints that have not started.
      // With 20 completed, 21 running and 22 not started, the default gives 21 and 22.
      return sprints.filter(s => status === 'all' || (s.state === 'completed') === (status === 'completed'));
    },
  }),
  tool({
    name: 'get_sprint',
    description: 'Get a sprint by its numeric id.',
    input: { sprint_id: sprintRef },
    async run({ sprint_id }, client) {
      const id = sprintId(sprint_id);
      // `sprintsBeside` either throws or returns a list that contains the id, so this finds a
      // sprint.
      return (await sprintsBeside(client, id)).find(s => s.id === id);
    },
  }),
  tool({
    name: 'create_sprint',
    description: 'Create a sprint in a project. It starts not started; use start_sprint and assign_task_to_sprint.',
    input: {
      project_id: projectRef,
      title: title.describe('Unique within the project'),
      description: optionalText,
      start_date: sprintDate,
      end_date: sprintDate,
    },
    async run({ project_id, title, ...fields }, client) {
      const projectId = await client.projectId(project_id);
      const body = { project_id: projectId, title: title.trim(), ...fields };
      const made = await client.api<SprintRow>({ method: 'POST', path: '/scrum/api/sprints', body });
      // `requireRecord` comes first, because a view of an empty record would pass for a new
      // sprint.
      return sprintView(requireRecord(made), projectId);
    },
  }),
  tool({
    name: 'update_sprint',
    description: "Change a sprint's title, goal or planned dates. Only the fields you pass change.",
    input: {
      sprint_id: sprintRef,
      title: title.optional(),
      description: optionalText,
      start_date: sprintDate,
      end_date: sprintDate,
    },
    // Only `sprint_id` is taken out, so an empty description is sent and not skipped.
    run: async ({ sprint_id, ...fields }, client) => patchSprint(client, sprintId(sprint_id), fields),
  }),
  tool({
    name: 'start_sprint',
    description:
      'Start a sprint, optionally setting its dates (together), title and goal. Only one sprint can run per project unless parallel sprints are enabled.',
    input: {
      sprint_id: sprintRef,
      title: optionalText,
      description: optionalText,
      start_date: optionalText,
      end_date: optionalText,
    },
    async run({ sprint_id, ...fields }, client) {
      // Outside the `try`, so that an invalid id is reported at once and not handled as a refused
      // start.
      const id = sprintId(sprint_id);
      try {
        // The `await` is needed: a promise returned without it would reject outside this `try`,
        // and the `catch` would not run.
        return await patchSprint(client, id, fields, '/start');
      } catch (e) {
        // Without an answer, the sprint may have started, so no other one may be completed for it.
        if (!isRefusal(e)) throw e;
        // The servers do not say which sprint prevents the start.
        const sprints = await sprintsBeside(client, id).catch(() => []);
        // The sprint itself is excluded, since it may be the running one and the refusal may have
        // another reason.
        const running = sprints.find(s => s.id !== id && s.state === 'active');
        // Also reached if the search failed and gave an empty list. The server's own message is
        // then the best explanation there is.
        if (!running) throw e;
        throw new Error(
          `Sprint "${running.title}" (id ${running.id}) is already running in this project. Complete it first, or enable parallel sprints.`,
          { cause: e },
        );
      }
    },
  }),
  tool({
    name: 'complete_sprint',
    description: 'Complete a sprint. Unfinished tasks go to the backlog (default) or to another sprint with "next_sprint:<id>".',
    input: { sprint_id: sprintRef, incomplete_destination: optionalText },
    async run({ sprint_id, incomplete_destination }, client) {
      const path = `/scrum/api/sprints/${sprintId(sprint_id)}/complete`;
      // `||` also replaces an empty string, so a blank destination means the backlog as well.
      const body = { incomplete_destination: incomplete_destination || 'backlog' };
      return client.call({ method: 'PATCH', path, body });
    },
  }),
  tool({
    name: 'assign_task_to_sprint',
    description:
      'Move a top-level task into a sprint, or back to the backlog when sprint_id is empty. Subtasks follow their parent.',
    input: {
      task_id: taskRef,
      sprint_id: optionalText.describe('Sprint numeric id; empty for backlog'),
      position: whole(0).optional(),
    },
    async run({ task_id, sprint_id, position }, client) {
      // The task is resolved before the sprint id is checked, so a bad sprint id can still cost a
      // resolve request, but no change.
      const id = await client.taskId(task_id);
      // An empty or missing sprint becomes null, which takes the task out of its sprint. A
      // `position` of 0 is kept as a real position.
      const body = { milestone_id: sprint_id ? sprintId(sprint_id) : null, position };
      await client.call({ method: 'PATCH', path: `/scrum/api/tasks/${id}/sprint`, body });
      // The move is done by now, so a failed read gives a note instead of an error.
      return changedTask(client, id);
    },
  }),
];
