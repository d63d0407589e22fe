// Finding, reading, creating and updating tasks.
import { z } from 'zod';
import type { ToolClient } from './client.js';
import { date, limit, optionalText, page, projectRef, taskRef, text, whole } from './inputs.js';
import { saveText } from './known-texts.js';
import type { TaskType } from './records.js';
import { newText } from './texts/rewrite-text.js';
import { changedTask, createChild, createTask, patchTask, statusesOf } from './task-fields.js';
import { taskRelationTools } from './task-relations.js';
import { findTasks } from './task-search.js';
import { tool } from './tool.js';
import { commentView, descriptionText, hoursToSeconds, priorityCode, relatedKey, storedText, taskView } from './views.js';

/**
 * get_task shows at most five comments and five files, but its counts still report the totals, so
 * a reader can tell that there is more.
 */
const COMMENT_PREVIEW = 5;
const FILE_PREVIEW = 5;
/** Epics, stories and features contain tasks, so none of these types is used for a plain task. */
const HOLDER_TYPES = ['ep', 'sto', 'feat'];

/**
 * search_tasks uses this as a filter and taskFields as a value to store, so a change to the words
 * reaches both.
 */
const priority = z
  .enum(['low', 'medium', 'high', 'urgent'])
  .optional()
  .describe('Priority: low, medium, high or urgent (urgent is stored as high)');
const title = text(1, 255);
/**
 * Zero is a valid number of points. The same whole(0) lets update_task accept 0 as "unlink" for an
 * epic or feature.
 */
const points = whole(0).optional();
/**
 * Shared by create_task, update_task and create_subtask. The last two pass on whatever is left in
 * their rest object, but create_task names each field it sends, so a field added here has to be
 * added there as well.
 */
const taskFields = {
  description: optionalText.describe('Description (supports HTML). Pictures and links to wiki pages or tasks show as words'),
  priority,
  assigned_to: whole().optional().describe('User id to assign to (see list_users)'),
  due_date: date,
  start_date: date,
  estimated_hours: z.number().min(0).optional().describe('Estimated hours, e.g. 1.5'),
  type_id: whole().optional().describe('Task type id (see list_task_types)'),
};

/**
 * Takes the numeric project id, so callers resolve a project reference with client.projectId
 * first.
 */
export const typesOf = async (client: ToolClient, project_id: number) =>
  client.list<TaskType>({ path: '/scrum/api/types', query: { project_id } });

/** The task type to use in a project that has no default type. */
async function fallbackTypeId(client: ToolClient, projectId: number): Promise<number> {
  // Short names are compared in lower case, so "EP" and "ep" are both dropped.
  const types = (await typesOf(client, projectId)).filter(t => !HOLDER_TYPES.includes(t.short_name?.toLowerCase() ?? ''));
  // A type with the short name "dev" wins, then one named "task", then whichever comes first. With
  // Epic (ep), Bug (bug) and Task (tsk), the result is Task; without Task it would be Bug.
  const type =
    types.find(t => t.short_name?.toLowerCase() === 'dev') ?? types.find(t => t.name.toLowerCase() === 'task') ?? types[0];
  // Reached when the project lists no types, or only the holder types that were filtered out
  // above.
  if (!type) throw new Error('This project has no task types to create a task with.');
  return Number(type.id);
}

export const taskTools = [
  tool({
    name: 'list_tasks',
    description:
      'List tasks, optionally filtered by project, assignee and status (pending, in_progress, completed, cancelled). Without project_id, scans your projects.',
    input: {
      project_id: projectRef.optional(),
      user_id: z.int().optional().describe('Only tasks assigned to this user id'),
      status: optionalText.describe('pending, in_progress, completed or cancelled'),
      page,
      limit,
    },
    // The three list and search tools pass their input on unchanged, so findTasks has to
    // understand all their parameters: user_id, mine, assigned_to, q, and status as one word or as
    // CSV.
    run: (input, client) => findTasks(client, input),
  }),
  tool({
    name: 'list_tasks_v2',
    description:
      'List tasks with a project filter, "mine" (assigned to me) and status filter as CSV (open, in_progress, pending, closed, completed, cancelled).',
    input: {
      project_id: projectRef.optional(),
      mine: z.boolean().optional().describe('Only tasks assigned to me'),
      status: optionalText.describe('CSV of statuses'),
      page,
      limit,
    },
    // No user id is looked up here for "mine"; findTasks gets just the flag and the client.
    run: (input, client) => findTasks(client, input),
  }),
  tool({
    name: 'search_tasks',
    description:
      'Search tasks by text in the title, or find the one that people call ALP-412 or #412, with optional project, status, priority and assignee filters.',
    input: {
      q: optionalText.describe('Text to find in task titles, or a task number: ALP-412, or #412 with project_id'),
      project_id: projectRef.optional(),
      status: optionalText,
      priority,
      assigned_to: z.int().optional(),
      page,
      limit,
    },
    // A task number such as ALP-412 arrives in the same q as plain title text. Telling them apart
    // is left to findTasks, which also gets the project_id that "#412" needs.
    run: (input, client) => findTasks(client, input),
  }),
  tool({
    name: 'get_task',
    description:
      'Get a task in full: fields, description, dependencies, links, subtasks, checklist, and a preview of comments and attachments.',
    input: { task_id: taskRef },
    async run({ task_id }, client) {
      // The fields, subtasks, links, comments and files below are all taken from this one answer.
      const task = await client.task(task_id);
      const { project, parent } = task;
      // A task without these lists gets counts of 0 and empty previews instead of an error.
      const [comments, files] = [task.comments ?? [], task.files ?? []];
      // An entry is either a subtask or a group that holds subtasks in items, so [{ items: [A, B]
      // }, C] becomes [A, B, C], and a group without items adds nothing. children is used only if
      // subtasks is missing; an empty subtasks list is kept.
      const subtasks = (task.subtasks ?? task.children ?? []).flatMap(s => ('items' in s ? (s.items ?? []) : [s]));
      // taskView comes first so that the fuller values below replace its fields of the same name.
      // Comments are cut from the end of the list and then reversed: of seven, the preview shows
      // 7, 6, 5, 4, 3. Files are cut from the start, and filesTotal, if present, is the count even
      // when it exceeds the files listed.
      return {
        ...taskView(task),
        project: project ? { id: project.id, uniq_id: project.uniq_id, name: project.name } : null,
        description: descriptionText(client, task),
        parent: parent ? { id: parent.id, key: `#${parent.case_no}`, title: parent.title } : null,
        subtasks: subtasks.map(s => ({ id: s.id, key: `#${s.case_no}`, title: s.title, status: s.status_name })),
        dependencies: (task.dependencies ?? []).map(d => ({
          type: d.type,
          task_id: d.task_id,
          key: relatedKey(d),
          title: d.title,
        })),
        links: (task.taskLinks ?? []).map(l => ({
          link_id: l.id,
          relation: l.type,
          task_id: l.task_id,
          key: relatedKey(l),
          title: l.title,
        })),
        checklist: task.checklist ?? null,
        comment_count: comments.length,
        recent_comments: comments
          .slice(-COMMENT_PREVIEW)
          .toReversed()
          .map(c => commentView(client, c)),
        attachment_count: task.filesTotal ?? files.length,
        recent_attachments: files.slice(0, FILE_PREVIEW).map(f => ({ id: f.id, name: f.name || f.file_name || f.original_name })),
      };
    },
  }),
  tool({
    name: 'create_task',
    description: 'Create a task in a project.',
    input: {
      project_id: projectRef,
      title: title.describe('Task title'),
      ...taskFields,
      story_points: points,
      epic_id: whole().optional(),
      feature_id: whole().optional(),
    },
    async run(input, client) {
      // Resolved once, outside create, because the fallback type is looked up by the same numeric
      // id.
      const projectId = await client.projectId(input.project_id);
      // Both attempts build the same body from the input and differ only in type_id. A priority
      // that was not passed stays undefined, since priorityCode is called only for a given word.
      const create = (type_id: number | undefined) =>
        createTask(client, {
          project_id: projectId,
          title: input.title.trim(),
          description: newText(input.description ?? ''),
          priority: input.priority && String(priorityCode(input.priority)),
          assign_to: input.assigned_to,
          due_date: input.due_date,
          start_date: input.start_date,
          estimated_hours: input.estimated_hours,
          story_point: input.story_points,
          type_id,
          epic_id: input.epic_id,
          feature_id: input.feature_id,
        });
      // The first attempt goes out even without a type, so a project that has a default type uses
      // it, and the list of types is fetched only after a refusal.
      try {
        // The await matters: without it, a rejected promise would leave the try block and the
        // catch below would not see it.
        return await create(input.type_id);
      } catch (e) {
        // A type that the caller chose is never replaced. The retry depends on this exact wording
        // in the error; other failures are thrown again, so they do not lead to a second attempt
        // at creating the task.
        if (input.type_id !== undefined || !(e as Error).message.includes('type_id is required')) throw e;
        // This attempt is outside the try block, so its failure goes straight to the caller and
        // there is no third one.
        return create(await fallbackTypeId(client, projectId));
      }
    },
  }),
  tool({
    name: 'update_task',
    description:
      'Update a task. Only the fields you pass change. status takes a workflow status name (see list_task_statuses) or use custom_status_id.',
    input: {
      task_id: taskRef,
      title: title.optional(),
      ...taskFields,
      story_points: points,
      epic_id: whole(0).optional().describe('Epic id, 0 to unlink'),
      feature_id: whole(0).optional().describe('Feature id, 0 to unlink'),
      status: optionalText.describe('Workflow status name'),
      custom_status_id: whole().optional(),
    },
    // The description is taken out of the fields because it has to pass through saveText, which
    // compares it with the stored text; the others go to patchTask as they are.
    async run({ task_id, description: written, ...fields }, client) {
      const id = await client.taskId(task_id);
      // The stored description is in the field message. It is loaded by a function, so saveText
      // fetches it when it needs it.
      const load = async () => storedText((await client.task(id)).message ?? '');
      // Saves the other fields together with the description. Called without one, it patches only
      // the others.
      const save = async (description?: string) => ({ changed: await patchTask(client, id, { ...fields, description }) });
      // Names the tool through which agents read this text, so the string has to follow if
      // get_task is renamed.
      const text = { reader: 'get_task', id } as const;
      // The test is for undefined, not for a falsy value, so an empty description still counts as
      // one that was passed.
      const done = written === undefined ? await save() : await saveText(client, text, { written, load, save });
      // Checked after the call because patchTask reports which fields count as changed. Passing
      // only task_id ends here.
      if (done.changed.length === 0) throw new Error('Nothing to change: pass at least one field.');
      // The task is read after the write, and done is spread last so that its changed list is
      // kept.
      return { ...(await changedTask(client, id)), ...done };
    },
  }),
  tool({
    name: 'create_subtask',
    description:
      "Create a child item under a Story or Task (a Task under a Story, or a subtask under a Task). It inherits the parent's project, epic and feature.",
    input: {
      parent_task_id: z.string().describe('Parent numeric id or uniq_id'),
      title,
      ...taskFields,
      story_point: points,
    },
    // Splits the input for createChild: title, type, points and hours form the body, while
    // description, priority, assignee and dates go in the last argument. The points are called
    // story_point here, but story_points in the other tools.
    async run({ parent_task_id, title, type_id, story_point, estimated_hours: hours, ...fields }, client) {
      // An estimate of 0 is converted too; only a missing one stays undefined. The conversion
      // happens here, whereas create_task hands its hours to createTask unconverted.
      const estimated_hours = hours === undefined ? undefined : hoursToSeconds(hours);
      const body = { title: title.trim(), type_id, story_point, estimated_hours };
      // Only a description with text is converted; a missing one stays undefined.
      const description = fields.description && newText(fields.description);
      return createChild(client, await client.taskId(parent_task_id), body, { ...fields, description });
    },
  }),
  tool({
    name: 'list_task_statuses',
    description: 'List the workflow statuses of a project, in order. update_task accepts these names.',
    input: { project_id: projectRef },
    async run({ project_id }, client) {
      const statuses = await statusesOf(client, await client.projectId(project_id));
      // Keeps the order that statusesOf gives and drops the other fields.
      return statuses.map(({ id, name, status_master_id }) => ({ id, name, status_master_id }));
    },
  }),
  tool({
    name: 'list_task_types',
    description:
      'List the task types (Bug, Task, Story, Epic, Feature, ...) with their ids, for a project or your first project.',
    input: { project_id: projectRef.optional() },
    async run({ project_id }, client) {
      // Without a project, the first entry of the user's projects is used; with no projects, the
      // id is undefined.
      const id = project_id ? await client.projectId(project_id) : (await client.projects())[0]?.id;
      if (!id) return []; // the user may have no project, perhaps only on this server
      // Epics, stories and features stay in this list, although fallbackTypeId skips them, so a
      // caller can still choose them by type_id. A type without a project_id is reported as not
      // project specific.
      return (await typesOf(client, id)).map(t => ({
        id: t.id,
        name: t.name,
        short_name: t.short_name,
        project_specific: Boolean(t.project_id),
      }));
    },
  }),
  ...taskRelationTools,
];
