import type { Call } from './core/route.js';
import { uid } from './data/kind.js';
import { blankTask, type Task } from './data/tasks.js';
import type { Id, Iso } from './records.js';
import { withChildren } from './task-rows.js';
import type { World } from './world.js';

/** Far from the numbers that tasks have within their projects, so that the two can never be confused. */
const FIRST_NEW_ID = 1001;

/** A task with the next numbers of the server and of its project, not yet among the others. */
export function newTask(
  world: World,
  created: Iso,
  fields: Pick<Task, 'project_id' | 'title' | 'type_id'> & Partial<Task>,
): Task {
  const id = Math.max(world.tasks.nextId, FIRST_NEW_ID);
  const case_no = lastCase(world, fields.project_id) + 1;
  return { ...blankTask(created), id, uniq_id: uid(world.kind, 'task', id), case_no, ...fields };
}

/** No number is used twice: the key of a deleted task must not lead to another one. */
function lastCase({ tasks, deletedCases }: World, project: Id): number {
  const last = tasks.where(task => task.project_id === project).at(-1)?.case_no ?? 0;
  return Math.max(last, deletedCases.get(project) ?? 0);
}

/** Records a change: in the task's time and in its activities. */
export function touch({ world, person, clock }: Call, task: Task, action: string): void {
  task.updated = clock.iso();
  world.activities.add({ task_id: task.id, user_id: person.id, action, at: task.updated });
}

/** Deletes a task with everything that belongs to it, and all references to it. */
export function removeTask(world: World, task: Task): void {
  const items = withChildren(world, task);
  const gone = new Set<Id | null>(items.map(item => item.id));
  const { project_id } = task;
  world.deletedCases.set(project_id, Math.max(world.deletedCases.get(project_id) ?? 0, ...items.map(item => item.case_no)));
  const { comments, files, activities, spinoffs, defectLinks, timeLogs } = world;
  for (const table of [comments, files, activities, spinoffs, defectLinks, timeLogs]) {
    for (const row of table.where(item => gone.has(item.task_id))) table.remove(row.id);
  }
  // The work was done nevertheless, so it stays on the board, under the project.
  for (const session of world.agentSessions) if (gone.has(session.task_id)) session.task_id = null;
  world.links.removeWhere(link => gone.has(link.task_id) || gone.has(link.target_id));
  world.wiki.links.removeWhere(link => link.target_type === 'task' && gone.has(link.target_id));
  const groups = world.checklistGroups.where(group => group.work_item_type === 'task' && gone.has(group.work_item_id));
  for (const { id } of groups) {
    world.checklistItems.removeWhere(item => item.group_id === id);
    world.checklistGroups.remove(id);
  }
  world.tasks.removeWhere(item => gone.has(item.id));
  for (const other of world.tasks) {
    other.dependencies = other.dependencies.filter(dependency => !gone.has(dependency.task_id));
    if (gone.has(other.epic_id)) other.epic_id = null;
    if (gone.has(other.feature_id)) other.feature_id = null;
  }
}
