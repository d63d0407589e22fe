/*
 * Turns the stored records of a world into the shapes that the API answers with. A task becomes a
 * short row or a full detail, and the detail extends the row with the task's relatives, comments,
 * activities, files and checklist. Other functions give what a project offers for its tasks:
 * members, types, statuses and sprints. Nothing here writes to a record, and names and counts are
 * worked out at each call, so an answer follows the current state of the world.
 */
import { stampOf } from './core/clock.js';
import { EPIC, FEATURE } from './data/projects.js';
import { fullName } from './data/people.js';
import type { StoredFile, Task, TaskComment } from './data/tasks.js';
import type { Checklist, Comment, Member, TaskDetail, TaskFile, TaskRow } from './records.js';
import type { World } from './world.js';

/** Files on the first page of a task. */
export const FILE_PAGE = 20;

/**
 * The master status is not stored on the task but follows from its custom status, so changing
 * `custom_status_id` is enough to change both.
 */
export const masterOf = (world: World, task: Task) => world.statuses.need(task.custom_status_id).status_master_id;

/**
 * `legend` repeats the master status under a second name. The comments are counted at each call,
 * so adding or removing one needs no update of the task.
 */
export function taskRow(world: World, task: Task): TaskRow {
  const type = world.types.need(task.type_id);
  const status = world.statuses.need(task.custom_status_id);
  return {
    id: task.id,
    uniq_id: task.uniq_id,
    case_no: task.case_no,
    title: task.title,
    project_id: task.project_id,
    type_id: type.id,
    type_short_name: type.short_name,
    type_name: type.name,
    custom_status_id: status.id,
    status_name: status.name,
    status_master_id: status.status_master_id,
    legend: status.status_master_id,
    priority: task.priority,
    assign_to: task.assign_to,
    milestone_id: task.milestone_id,
    epic_id: task.epic_id,
    feature_id: task.feature_id,
    parent_task_id: task.parent_task_id,
    start_date: task.start_date,
    due_date: task.due_date,
    estimated_hours: task.estimated_hours,
    story_point: task.story_point,
    comment_count: world.comments.where(comment => comment.task_id === task.id).length,
    last_updated_at: stampOf(task.updated),
  };
}

/** The fields by which another record refers to a task. */
export const taskRef = ({ id, uniq_id, case_no, title }: Task) => ({ task_id: id, uniq_id, case_no, title });

/**
 * Dependencies and links are resolved with `need`, so they must point to existing tasks;
 * `removeTask` clears them when it deletes their target. The parent may be missing and is then
 * null. Activities are stored in the order they were added, and reversed here to show the newest
 * first.
 */
export function taskDetail(world: World, task: Task): TaskDetail {
  const project = world.projects.need(task.project_id);
  const parent = world.tasks.get(task.parent_task_id);
  // The whole list is needed for the total: with 25 files, the detail holds the newest 20 and
  // `filesTotal` is 25.
  const files = filesOf(world, task);
  // Spreading undefined adds nothing, so a task without a checklist has no such key at all, rather
  // than a null.
  const checklist = checklistOf(world, task);
  return {
    ...taskRow(world, task),
    project: { id: project.id, uniq_id: project.uniqId, name: project.name, short_name: project.shortName },
    message: task.message,
    parent: parent ? { id: parent.id, case_no: parent.case_no, title: parent.title } : null,
    subtasks: childrenOf(world, task).map(child => {
      // The child goes through `taskRow` because its status name and legend come from the status
      // table.
      const { id, case_no, title, status_name, legend } = taskRow(world, child);
      return { id, case_no, title, status_name, legend };
    }),
    dependencies: task.dependencies.map(({ type, task_id }) => ({ type, ...taskRef(world.tasks.need(task_id)) })),
    taskLinks: world.links
      .where(link => link.task_id === task.id)
      .map(({ id, type, target_id }) => ({ id, type, ...taskRef(world.tasks.need(target_id)) })),
    ...(checklist && { checklist }),
    comments: world.comments.where(comment => comment.task_id === task.id).map(comment => commentRow(world, comment)),
    activities: world.activities
      .where(activity => activity.task_id === task.id)
      .map(({ id, user_id, action, at }) => {
        const { firstName, lastName, photo } = world.people.need(user_id);
        return { id, user_name: firstName, user_last_name: lastName, user_photo: photo, action, at };
      })
      .toReversed(),
    files: files.slice(0, FILE_PAGE),
    filesTotal: files.length,
    labels: task.labels.map(id => world.labels.need(id)),
    team_id: task.team_id,
    dt_created: task.created,
  };
}

/**
 * Direct children only. `withChildren` repeats this for each child and puts a parent before its
 * descendants. It relies on the parents forming a tree: a task below itself would make it run
 * without end.
 */
const childrenOf = (world: World, task: Task) => world.tasks.where(item => item.parent_task_id === task.id);

/** The task and everything below it. */
export const withChildren = (world: World, task: Task): Task[] => [
  task,
  ...childrenOf(world, task).flatMap(child => withChildren(world, child)),
];

/**
 * The author's name and photo come from the person's record, not from the comment, so a change
 * there also shows on old comments.
 */
export function commentRow(world: World, { id, user_id, body, created }: TaskComment): Comment {
  const { firstName, lastName, photo } = world.people.need(user_id);
  return { id, user_id, author_name: firstName, author_last_name: lastName, author_photo: photo, body, dt_created: created };
}

/** The files of a task and its comments, newest first. */
export const filesOf = (world: World, task: Task): TaskFile[] =>
  world.files
    .where(file => file.task_id === task.id)
    .toReversed()
    .map(file => fileRow(world, file));

/**
 * The size counts bytes, not characters. A stored file has a single time, which serves as both
 * created and modified.
 */
function fileRow(world: World, { id, task_id, name, bytes, created, user_id, comment_id }: StoredFile): TaskFile {
  const owner = fullName(world.people.need(user_id));
  return {
    id,
    name,
    file_name: name,
    size: bytes.length,
    size_bytes: bytes.length,
    url: `/scrum/api/tasks/${task_id}/files/${id}/download`,
    created,
    modified: created,
    user_id,
    user_name: owner,
    uploaded_by: owner,
    comment_id,
  };
}

/** Undefined for a task that never had a checklist. */
export function checklistOf(world: World, task: Task): Checklist | undefined {
  // The type must be compared too, since the id alone does not say what kind of item a group
  // belongs to.
  const groups = world.checklistGroups
    .where(group => group.work_item_type === 'task' && group.work_item_id === task.id)
    .map(({ id, name }) => ({
      id,
      name,
      items: world.checklistItems
        .where(item => item.group_id === id)
        .map(item => ({ id: item.id, label: item.label, is_completed: item.is_checked })),
    }));
  // Groups decide, not items: a group that has lost its last item still gives a checklist, with a
  // total of 0.
  if (groups.length === 0) return undefined;
  const items = groups.flatMap(group => group.items);
  return { enabled: true, total: items.length, done: items.filter(item => item.is_completed).length, groups };
}

export const membersOf = (world: World, projectId: number): Member[] =>
  world.projects.need(projectId).team.map(({ id }) => {
    const person = world.people.need(id);
    const name = fullName(person);
    return { user_id: id, name, raw_name: name, short_name: person.short_name, photo: person.photo };
  });

/**
 * A type without a project belongs to all of them. Unlisted types are left out here, yet `taskRow`
 * still finds them for tasks that have one. The `listed` mark itself is not sent.
 */
export const typesOf = (world: World, projectId: number) =>
  world.types
    .where(type => type.listed && (type.project_id === undefined || type.project_id === projectId))
    .map(({ listed: _listed, ...type }) => type);

/**
 * Sorting works in place, so it is done on a new array and the table keeps its own order.
 */
export const statusesOf = (world: World) => [...world.statuses].sort((one, other) => one.seq - other.seq);

export const sprintsOf = (world: World, projectId: number) => world.sprints.where(sprint => sprint.project_id === projectId);

/**
 * Epics and features are tasks themselves, told apart only by their type. That is why `epic_id`
 * and `feature_id` hold task ids.
 */
export const isFeature = (task: Task) => task.type_id === FEATURE;
export const isEpic = (task: Task) => task.type_id === EPIC;
