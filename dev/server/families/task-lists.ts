/*
 * Answers read-only look-ups about projects and tasks. The project lists go through projectId, so
 * the project is resolved for the caller before a list is built, even for statuses, which do not
 * depend on it. The overdue and upcoming routes share ownOpenTasks and differ only in the day test
 * they pass in.
 */
import { projectByUid, projectFor, seenProjects, taskByName } from '../access.js';
import { Refusal } from '../core/refusal.js';
import { get, type Call, type Family } from '../core/route.js';
import { masterOf, membersOf, sprintsOf, statusesOf, typesOf } from '../task-rows.js';

/** The lists that screens and tools look up for tasks. */
export const taskLists: Family = {
  answers: 'data',
  routes: [
    get('/scrum/api/projects/resolve', call => {
      const { id, shortName, task_type } = projectByUid(call, call.query.line('uniq_id'));
      return { id, short_name: shortName, task_type };
    }),
    get('/scrum/api/statuses', call => projectId(call) && statusesOf(call.world)),
    get('/scrum/api/types', call => typesOf(call.world, projectId(call))),
    get('/scrum/api/members', call => membersOf(call.world, projectId(call))),
    get('/scrum/api/sprints', call => sprintsOf(call.world, projectId(call))),
    get('/scrum/api/activity/overdue', call => ownOpenTasks(call, day => day < call.clock.day())),
    get('/scrum/api/activity/upcoming', call => ownOpenTasks(call, day => day >= call.clock.day())),
    get('/view/resolve/:ref', call => {
      const task = taskByName(call, call.ids.ref);
      if (!task) throw new Refusal(404, 'Task not found.');
      return { taskId: task.id };
    }),
  ],
};

const projectId = (call: Call) => projectFor(call, call.query.id('project_id')).id;

/**
 * Today counts as upcoming, not overdue. Days are compared and sorted as text, so their format
 * must sort in date order. Tasks without a due date are dropped before the sort.
 */
function ownOpenTasks(call: Call, isWanted: (due: string) => boolean) {
  const { query, world, person } = call;
  const projects = new Set(seenProjects(call).map(project => project.id));
  const limit = query.id('limit');
  // Pages count from 1: page 3 with limit 20 starts at 40 and returns items 40 to 59.
  const from = (query.id('page') - 1) * limit;
  const items = world.tasks
    .where(task => task.assign_to === person.id && projects.has(task.project_id) && masterOf(world, task) !== 3)
    .flatMap(({ id, case_no, title, due_date }) => (due_date && isWanted(due_date) ? [{ id, case_no, title, due_date }] : []))
    .sort((one, other) => one.due_date.localeCompare(other.due_date));
  return { items: items.slice(from, from + limit) };
}
