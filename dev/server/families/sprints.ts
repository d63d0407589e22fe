/*
 * Creates, edits, starts and completes the sprints of a project. The routes for an existing sprint
 * load it through sprintFor, and create, start and the plain patch share edit, which reads the
 * sent fields. A sprint moves one way, from new to running to completed, and a project has at most
 * one running sprint as far as start can ensure. The records in world.sprints are changed in
 * place, so checks come before the first write.
 */
import { projectFor } from '../access.js';
import { Refusal } from '../core/refusal.js';
import { patch, post, type Call, type Family } from '../core/route.js';
import { uid } from '../data/kind.js';
import type { Id, Sprint } from '../records.js';
import { masterOf } from '../task-rows.js';
import type { World } from '../world.js';

export const sprints: Family = {
  answers: 'data',
  routes: [
    post('/scrum/api/sprints', create),
    patch('/scrum/api/sprints/#id', call => edit(call, sprintFor(call))),
    patch('/scrum/api/sprints/#id/start', start),
    patch('/scrum/api/sprints/#id/complete', complete),
  ],
};

type SprintCall = Call & { ids: { id: Id } };

function create(call: Call): Sprint {
  const { body, world } = call;
  const project = projectFor(call, body.id('project_id'));
  // The result is dropped on purpose: edit reads a title only when one was sent, so this read
  // applies the check to a body without a title too.
  body.line('title');
  const id = world.sprints.nextId;
  const blank: Sprint = {
    id,
    uniq_id: uid(world.kind, 'sprint', id),
    project_id: project.id,
    title: '',
    description: '',
    is_started: 0,
    start_date: null,
    end_date: null,
    completed_date: null,
  };
  // The sprint is stored after edit returns, so a refused title or date leaves no half-made sprint
  // in the table.
  return world.sprints.put(edit(call, blank));
}

function sprintFor(call: SprintCall): Sprint {
  const sprint = call.world.sprints.need(call.ids.id);
  // The returned project is not used; the call matters for what projectFor refuses.
  projectFor(call, sprint.project_id);
  return sprint;
}

/** Changes only the fields that were sent. */
function edit({ body, world }: Call, sprint: Sprint): Sprint {
  // The values are gathered first and assigned together, so a field that is refused leaves the
  // sprint as it was.
  const changes: Partial<Sprint> = {};
  if (body.has('title')) changes.title = freeTitle(world, sprint, body.line('title', 255));
  if (body.has('description')) changes.description = body.text('description');
  if (body.has('start_date')) changes.start_date = body.day('start_date');
  if (body.has('end_date')) changes.end_date = body.day('end_date');
  return Object.assign(sprint, changes);
}

function freeTitle(world: World, { id, project_id }: Sprint, title: string): string {
  // The sprint's own id is left out, so "sprint 1" can be renamed to "Sprint 1", while another
  // sprint of the project with either spelling blocks it.
  const same = (other: Sprint) =>
    other.id !== id && other.project_id === project_id && other.title.toLowerCase() === title.toLowerCase();
  if (world.sprints.find(same)) throw new Refusal(409, 'The project has a sprint with this title already.');
  return title;
}

/**
 * Both tests are needed, since complete sets completed_date but leaves is_started at 1.
 */
const isRunning = (sprint: Sprint) => sprint.is_started === 1 && sprint.completed_date === null;

function needScrum(world: World, sprint: Sprint): void {
  if (!world.projects.need(sprint.project_id).scrum) throw new Refusal(400, 'NOT_SCRUM_PROJECT');
}

function start(call: SprintCall): Sprint {
  const { world, clock } = call;
  const sprint = sprintFor(call);
  needScrum(world, sprint);
  if (sprint.completed_date) throw new Refusal(409, 'This sprint is completed.');
  // The search does not leave out the sprint itself, so starting a running sprint again is refused
  // as well.
  const running = world.sprints.find(other => other.project_id === sprint.project_id && isRunning(other));
  if (running) throw new Refusal(409, `${running.title} is still running. Complete it first.`);
  edit(call, sprint);
  // A start date from this call or an earlier edit is kept; today is filled in only when the date
  // is still null.
  sprint.start_date ??= clock.day();
  sprint.is_started = 1;
  return sprint;
}

/** Open tasks go back to the backlog or on to another sprint. */
function complete(call: SprintCall): Sprint {
  const { body, world, clock } = call;
  const sprint = sprintFor(call);
  needScrum(world, sprint);
  if (!isRunning(sprint)) throw new Refusal(409, 'This sprint is not running.');
  const destination = body.line('incomplete_destination');
  // "next_sprint:12" gives "12" and looks up sprint 12. "backlog" does not match, so next is
  // undefined and the target is null; other texts also end with a null target and are refused
  // below.
  const [, next] = /^next_sprint:(\d+)$/.exec(destination) ?? [];
  const target = next === undefined ? null : world.sprints.need(Number(next));
  if (!target && destination !== 'backlog') throw new Refusal(400, 'incomplete_destination must be backlog or next_sprint:<id>.');
  if (target && (target.project_id !== sprint.project_id || target.completed_date || target === sprint)) {
    throw new Refusal(400, 'Open tasks can go only to another open sprint of the project.');
  }
  // All refusals lie above this loop, so no task moves unless the sprint is really completed.
  // Tasks whose masterOf is 3 keep this sprint as their record; the others get the target's id, or
  // null for the backlog.
  for (const task of world.tasks) {
    if (task.milestone_id === sprint.id && masterOf(world, task) !== 3) task.milestone_id = target?.id ?? null;
  }
  sprint.completed_date = clock.day();
  return sprint;
}
