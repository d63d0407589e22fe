/*
 * Creates, edits, links and deletes tasks, one at a time or in bulk. Most edits are a Change with
 * two steps: reading the body, then applying the result to a task. The wrapper one runs both for
 * the task in the path, while many reads once and applies to each listed id, collecting refusals.
 * New tasks are built apart from the world and stored once all their fields have been accepted.
 * Tasks are shared objects changed in place, and touch follows a change with the text that
 * describes it.
 */
import { editableTask, projectFor, taskFor } from '../access.js';
import { attachTemplates } from '../checklist-changes.js';
import type { Input } from '../core/input.js';
import { Refusal } from '../core/refusal.js';
import { del, get, patch, post, put, type Call, type Family } from '../core/route.js';
import type { Project } from '../data/projects.js';
import { LINK_TYPES, type Task } from '../data/tasks.js';
import type { Id } from '../records.js';
import { newTask, removeTask, touch } from '../task-changes.js';
import { isEpic, isFeature, taskDetail, taskRef, taskRow, withChildren } from '../task-rows.js';

/**
 * A change of a task. The first call reads what was sent, and refuses it as a whole. The second applies it to one task, and
 * returns a text for the task's activities. So the same change works for one task and for many.
 */
type Change = (call: Call) => (task: Task) => string;

export const tasks: Family = {
  answers: 'data',
  routes: [
    post('/scrum/api/tasks', create),
    get('/scrum/api/tasks/#id/detail', call => taskDetail(call.world, taskFor(call, call.ids.id))),
    put('/scrum/api/tasks/#id', one(fullEdit)),
    patch('/scrum/api/tasks/#id/title', one(set('title', ({ body }) => body.line('title', 255)))),
    patch('/scrum/api/tasks/#id/description', one(set('message', description))),
    patch('/scrum/api/tasks/#id/status', one(status)),
    patch('/scrum/api/tasks/#id/priority', one(set('priority', ({ body }) => body.one('priority', [0, 1, 2])))),
    patch('/scrum/api/tasks/#id/assignee', one(assignee(0))),
    patch('/scrum/api/tasks/#id/type', one(set('type_id', type))),
    patch('/scrum/api/tasks/#id/sprint', one(sprint)),
    patch('/scrum/api/tasks/#id/due-date', one(set('due_date', dueDate))),
    patch('/scrum/api/tasks/#id/estimate', one(set('estimated_hours', ({ body }) => clockSeconds(body.sent('estimated_hours'))))),
    patch('/scrum/api/tasks/#id/story-point', one(set('story_point', ({ body }) => body.whole('story_point')))),
    patch('/scrum/api/tasks/#id/epic', one(within('epic_id', null))),
    patch('/scrum/api/tasks/#id/feature', one(within('feature_id', null))),
    post('/scrum/api/tasks/#id/subtask', createSubtask),
    post('/scrum/api/tasks/#id/dependencies', addDependency),
    del('/scrum/api/tasks/#id/dependencies/#target', removeDependency),
    post('/scrum/api/tasks/#id/links', addLink),
    del('/scrum/api/tasks/#id/links/#link', removeLink),

    patch('/scrum/api/tasks/status', many(status)),
    patch('/scrum/api/tasks/assignee', many(assignee(null))),
    patch('/scrum/api/tasks/sprint', many(sprint)),
    post('/scrum/api/tasks/bulk-delete', many(remove)),
  ],
};

type TaskCall = Call & { ids: { id: Id } };

/**
 * The body is read before the task is looked up. Because apply runs as an argument of touch, a
 * refusal in it means that touch is not called.
 */
function one(change: Change) {
  return (call: TaskCall) => {
    const apply = change(call);
    const task = editableTask(call, call.ids.id);
    touch(call, task, apply(task));
  };
}

/** Changes many tasks. It counts as a success even if some tasks fail. */
function many(change: Change) {
  return (call: Call) => {
    // This runs outside the try below, so a body that cannot be read refuses the whole call and
    // does not become one failure per task.
    const apply = change(call);
    const failed: { id: Id; error: string }[] = [];
    const ids = call.body.numbers('task_ids');
    // Remembers which ids existed at the start, so that a task deleted during the loop can be told
    // from an id that was never there. With ids 5 and 6, where 6 goes away along with 5, number 6
    // is skipped; an unknown 99 goes on to editableTask. An id listed twice for deletion is
    // skipped the second time in the same way.
    const there = new Set(ids.filter(id => call.world.tasks.get(id)));
    for (const id of ids) {
      // A subtask that has just been deleted with its parent is no failure.
      if (there.has(id) && !call.world.tasks.get(id)) continue;
      try {
        const task = editableTask(call, id);
        const action = apply(task);
        // The action may have deleted the task, and then there is nothing left to touch.
        if (call.world.tasks.get(id)) touch(call, task, action);
      } catch (error) {
        // Only a Refusal is an answer about one task. Any other error is a failure of the program
        // and ends the call, though changes to earlier tasks remain.
        if (!(error instanceof Refusal)) throw error;
        failed.push({ id, error: error.message });
      }
    }
    // Tasks that were changed stay changed when others fail; the caller learns of the failures
    // only from this list.
    return failed.length > 0 ? { failed } : {};
  };
}

/**
 * Builds the Change for a field that needs no check against the task itself. The value is read
 * once, so in bulk each task would get the same one.
 */
function set<Name extends 'title' | 'message' | 'priority' | 'type_id' | 'due_date' | 'estimated_hours' | 'story_point'>(
  name: Name,
  read: (call: Call) => Task[Name],
): Change {
  return call => {
    const value = read(call);
    return task => {
      task[name] = value;
      // Two fields have a name of their own in the text: message becomes "description" and type_id
      // becomes "type". The others just lose their underscores, so due_date gives "changed the due
      // date".
      return `changed the ${{ message: 'description', type_id: 'type' }[name as string] ?? name.replaceAll('_', ' ')}`;
    };
  };
}

function status({ body, world }: Call) {
  // The status is looked up while reading, so a number that need refuses is refused before any
  // task is changed.
  const { id, name } = world.statuses.need(body.id('custom_status_id'));
  return (task: Task) => {
    task.custom_status_id = id;
    return `changed the status to ${name}`;
  };
}

/** `none` removes the assignee: 0 in the call for one task, null in the call for many. */
function assignee(none: 0 | null): Change {
  return ({ body, world }) => {
    const id = body.idOr(none, 'assign_to');
    const name = id === null ? 'nobody' : world.people.need(id).firstName;
    return task => {
      task.assign_to = id;
      return `assigned the task to ${name}`;
    };
  };
}

function sprint({ body, world }: Call) {
  const id = body.idOr(null, 'milestone_id');
  const target = id === null ? null : world.sprints.need(id);
  return (task: Task) => {
    // This depends on the task and so belongs in the second step: in bulk, tasks of the sprint's
    // project move and the others are listed as failed.
    if (target && target.project_id !== task.project_id) throw new Refusal(400, 'This sprint belongs to another project.');
    // The sprint is set on all items that withChildren returns, not just on the task, so that they
    // stay together in one sprint.
    for (const item of withChildren(world, task)) item.milestone_id = id;
    return `moved the task to ${target?.title ?? 'the backlog'}`;
  };
}

/** Puts a task under an epic or a feature. `none` takes it out again. */
function within(name: 'epic_id' | 'feature_id', none: 0 | null): Change {
  return ({ body, world }) => {
    const id = body.idOr(none, name);
    const target = id === null ? null : world.tasks.need(id);
    return task => {
      // Without a target the task is taken out, which always fits. Otherwise the target must share
      // the project and be of the kind that the field asks for.
      const fits = !target || (target.project_id === task.project_id && (name === 'epic_id' ? isEpic : isFeature)(target));
      // The ids are compared, not the objects, because fullEdit passes in a copy of the task; an
      // object comparison would let a task become its own epic there.
      if (!fits || target?.id === task.id) throw new Refusal(400, `${name} must be one of the same project.`);
      task[name] = id;
      return `moved the task ${target ? `into ${target.title}` : 'out'}`;
    };
  };
}

function remove({ world }: Call) {
  return (task: Task) => {
    removeTask(world, task);
    return 'deleted the task';
  };
}

/** Replaces all fields that can be edited: those that are not sent are reset. */
function fullEdit(call: Call) {
  const { body, world } = call;
  // Everything is read and looked up here, labels included, before the task is touched. Fields
  // that are missing from the body still get an entry, which is what resets them.
  const fields = {
    title: body.line('title', 255),
    type_id: type(call),
    story_point: body.has('story_point') ? body.whole('story_point') : 0,
    estimated_hours: clockSeconds(body.text('estimated_hours')),
    priority: priority(body),
    message: body.text('description'),
    start_date: body.day('start_date'),
    due_date: body.day('due_date'),
    team_id: body.optionalId('team_id'),
    labels: body.numbers('labels').map(id => world.labels.need(id).id),
  };
  // A change that was not sent is false and is dropped here. The others are called at once, so
  // their look-ups are also done before the second step.
  const links = [body.has('assign_to') && assignee(0), ...parents(body)].flatMap(change => (change ? [change(call)] : []));
  return (task: Task) => {
    // It changes a copy first, so that an edit which is refused halfway changes nothing.
    const edited = { ...task, assign_to: null, epic_id: null, feature_id: null, ...fields };
    // The copy starts with no assignee, epic or feature, so only those that were sent come back.
    // The copy is shallow, which is enough because these changes assign top-level fields and do
    // not alter nested lists.
    for (const apply of links) apply(edited);
    // The values are copied back into the stored object, not swapped for a new one, so other
    // holders of the task see the edit.
    Object.assign(task, edited);
    return 'edited the task';
  };
}

/**
 * Only the names that were sent yield a change, so a body with neither of them gives an empty
 * list.
 */
const parents = (body: Input) => (['epic_id', 'feature_id'] as const).filter(name => body.has(name)).map(name => within(name, 0));

function create(call: Call) {
  const { body, world, clock } = call;
  const project = projectFor(call, body.id('project_id'));
  // Reads an optional id and checks that its record lies in the new task's project. An empty id
  // passes through without a look-up.
  const inProject = (name: string, find: (id: Id) => { id: Id; project_id: Id }) => {
    const id = body.optionalId(name);
    if (id && find(id).project_id !== project.id) throw new Refusal(400, `${name} must be one of the same project.`);
    return id;
  };
  const fields = {
    project_id: project.id,
    title: body.line('title', 255),
    message: body.text('description'),
    type_id: typeFor(call, project),
    priority: priority(body),
    assign_to: body.optionalId('assign_to'),
    milestone_id: inProject('milestone_id', id => world.sprints.need(id)),
    parent_task_id: inProject('parent_task_id', id => editableTask(call, id)),
    due_date: body.day('due_date'),
    start_date: body.day('start_date'),
    story_point: body.has('story_point') ? body.whole('story_point') : 0,
    estimated_hours: estimate(body),
  };
  // The person is looked up only to have an unknown one refused; the result is not needed.
  if (fields.assign_to) world.people.need(fields.assign_to);
  const links = parents(body).map(change => change(call));
  const task = newTask(world, clock.iso(), fields);
  // The epic and feature are applied before the task is stored, so if one does not fit, no task is
  // left in the world.
  for (const apply of links) apply(task);
  world.tasks.put(task);
  attachTemplates(world, task);
  touch(call, task, 'created the task');
  return taskRow(world, task);
}

function createSubtask(call: TaskCall) {
  const { body, world, clock } = call;
  const parent = editableTask(call, call.ids.id);
  const project = projectFor(call, parent.project_id);
  // A subtask takes over the parent's sprint. If the parent is itself an epic or a feature, it
  // becomes the subtask's epic or feature; otherwise the subtask gets the same one as the parent.
  const task = newTask(world, clock.iso(), {
    project_id: project.id,
    title: body.line('title', 255),
    type_id: typeFor(call, project),
    story_point: body.has('story_point') ? body.whole('story_point') : 0,
    estimated_hours: body.has('estimated_hours') ? body.whole('estimated_hours') : 0,
    parent_task_id: parent.id,
    milestone_id: parent.milestone_id,
    epic_id: isEpic(parent) ? parent.id : parent.epic_id,
    feature_id: isFeature(parent) ? parent.id : parent.feature_id,
  });
  world.tasks.put(task);
  attachTemplates(world, task);
  touch(call, task, 'created the task');
  return taskRow(world, task);
}

function addDependency(call: TaskCall) {
  const task = editableTask(call, call.ids.id);
  const target = taskFor(call, call.body.id('targetTaskId'));
  const kind = call.body.one('type', ['FS', 'SS', 'FF', 'SF']);
  // The object comparison relies on both look-ups returning the stored task itself and not a copy.
  if (target === task || target.project_id !== task.project_id) {
    throw new Refusal(400, 'A task can wait only on another task of its project.');
  }
  // The type is not compared, so a pair of tasks has one dependency at most in this direction:
  // after an FS entry, an SS entry for the same target is refused.
  if (task.dependencies.some(item => item.task_id === target.id)) throw new Refusal(409, 'The task waits on this one already.');
  task.dependencies.push({ type: kind, task_id: target.id });
  touch(call, task, `made the task wait on ${target.title}`);
  return { type: kind, ...taskRef(target) };
}

function removeDependency(call: TaskCall & { ids: { target: Id } }) {
  const task = editableTask(call, call.ids.id);
  const rest = task.dependencies.filter(item => item.task_id !== call.ids.target);
  // Filtering gives no sign of a miss, so an equal length is what shows that nothing matched.
  if (rest.length === task.dependencies.length) throw new Refusal(404, 'Dependency not found.');
  task.dependencies = rest;
  touch(call, task, 'removed a dependency');
}

function addLink(call: TaskCall) {
  const { body, world } = call;
  const task = editableTask(call, call.ids.id);
  const target = taskFor(call, body.id('targetTaskId'));
  if (target === task) throw new Refusal(400, 'A task cannot be linked to itself.');
  // The type is optional and falls back to the first entry of LINK_TYPES, so the order of that
  // list matters. The empty text serves only for an empty list.
  const kind = body.has('type') ? body.one('type', LINK_TYPES) : (LINK_TYPES[0] ?? '');
  const link = world.links.add({ task_id: task.id, target_id: target.id, type: kind });
  touch(call, task, `linked ${target.title}`);
  return { id: link.id, type: kind, ...taskRef(target) };
}

function removeLink(call: TaskCall & { ids: { link: Id } }) {
  const task = editableTask(call, call.ids.id);
  const link = call.world.links.need(call.ids.link);
  // A link belongs to the task it was added from. Asked for through the task at its other end, it
  // is not found.
  if (link.task_id !== task.id) throw new Refusal(404, 'Link not found.');
  call.world.links.remove(link.id);
  touch(call, task, 'removed a link');
}

/**
 * Returns the id of the record that was found, so the number is known to belong to a type before
 * it is stored.
 */
function type({ body, world }: Call): Id {
  return world.types.need(body.id('type_id')).id;
}

/** The type of a new task. Not every project has a default. */
function typeFor(call: Call, { task_type }: Project): Id {
  // A type that was sent wins over the project's default, which is used only when the field is
  // missing.
  if (call.body.has('type_id')) return type(call);
  if (task_type === null) throw new Refusal(400, 'type_id is required');
  return task_type;
}

function description({ body }: Call): string {
  // Called for its check alone: the text is taken as it is, and html is the one format accepted.
  body.one('description_format', ['html']);
  return body.sent('description');
}

function dueDate({ body }: Call) {
  // The result is dropped; the field goes through sent so that its check applies here. In create
  // and fullEdit, day reads the date alone.
  body.sent('due_date');
  return body.day('due_date');
}

/** It is a text in a new task and in a full edit, and a number everywhere else. */
const priority = (body: Input) => (body.has('priority') ? (Number(body.one('priority', ['0', '1', '2'])) as 0 | 1 | 2) : 1);

/** "1:30" as 5400; "" clears the estimate. */
function clockSeconds(text: string): number {
  // Hours have one to five digits and minutes run from 00 to 59, so "1:75" and "1.5" do not match
  // and leave hours undefined.
  const [, hours, minutes] = /^(\d{1,5}):([0-5]\d)$/.exec(text) ?? [];
  if (text && hours === undefined) throw new Refusal(400, 'estimated_hours must be hours and minutes, such as 1:30.');
  // "2:05" gives 2 × 3600 + 5 × 60 = 7500 seconds.
  return text ? Number(hours) * 3600 + Number(minutes) * 60 : 0;
}

/** A new task accepts both "1:30" and 1.5. */
function estimate(body: Input): number {
  // The raw value is needed to tell a number from a text. The number 1.5 becomes 5400 seconds, and
  // rounding keeps the result whole: 0.3333 gives 1199.88 and is stored as 1200.
  const hours = body.raw('estimated_hours');
  return typeof hours === 'number' ? Math.round(hours * 3600) : clockSeconds(body.text('estimated_hours'));
}
