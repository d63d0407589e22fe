import { Refusal } from './core/refusal.js';
import type { Call } from './core/route.js';
import type { Project } from './data/projects.js';
import type { Task } from './data/tasks.js';
import type { WikiPage } from './data/wiki.js';
import type { Id, Space } from './records.js';
import type { World } from './world.js';

// Who may see and change what. All families check it here, so that a right applies to all of them.

type Who = Pick<Call, 'person' | 'world'>;

/** An admin sees every project, everybody else only those whose team they are in. */
export const seesProject = ({ person }: Pick<Who, 'person'>, project: Project) =>
  person.admin || project.team.some(member => member.id === person.id);

export const seenProjects = (who: Who) => who.world.projects.where(project => seesProject(who, project));

export function projectFor(who: Who, id: Id): Project {
  const project = who.world.projects.need(id);
  if (!seesProject(who, project)) throw new Refusal(403, 'You do not have access to this project.');
  return project;
}

export function projectByUid(who: Who, uniqId: string): Project {
  const project = who.world.projects.find(item => item.uniqId === uniqId);
  if (!project) throw new Refusal(404, 'Project not found.');
  return projectFor(who, project.id);
}

export function taskFor(who: Who, id: Id): Task {
  const task = who.world.tasks.need(id);
  projectFor(who, task.project_id);
  return task;
}

/** The task, if this person may change it. */
export function editableTask(who: Who, id: Id): Task {
  const task = taskFor(who, id);
  const refusal = who.world.refusals.get(id);
  if (refusal !== undefined) throw new Refusal(403, refusal);
  return task;
}

/** A key such as ALP-4, or #4 in a project without a short name. */
export function taskKey(world: World, task: Task): string {
  const short = world.projects.get(task.project_id)?.shortName;
  return short ? `${short}-${task.case_no}` : `#${task.case_no}`;
}

/** Finds a task by its unique id, its key or its number, among those that this person sees. */
export function taskByRef(who: Who, ref: string): Task | undefined {
  const { world } = who;
  const task =
    world.tasks.find(item => item.uniq_id === ref) ??
    (/^\d+$/.test(ref) ? world.tasks.get(Number(ref)) : world.tasks.find(item => taskKey(world, item) === ref.toUpperCase()));
  const project = world.projects.get(task?.project_id);
  return project && seesProject(who, project) ? task : undefined;
}

/** The same, but a missing task is refused. */
export function needTask(who: Who, ref: string): Task {
  const task = taskByRef(who, ref);
  if (!task) throw new Refusal(404, 'Task not found.');
  return task;
}

/** Finds a task by its key or unique id. A number alone, as in the name of a branch, does not name a task. */
export const taskByName = (who: Who, name: string) => (/^\d+$/.test(name) ? undefined : taskByRef(who, name));

/** For what only admins of the company may do. `action` names the missing right. */
export function needAdmin({ person }: Pick<Who, 'person'>, action: string): void {
  if (!person.admin) throw new Refusal(403, 'FORBIDDEN', action);
}

/** The book of a project is for those who see the project, any other book for everybody except clients. */
export function seesBook(who: Who, { project_id }: Space): boolean {
  const project = who.world.projects.get(project_id);
  return project ? seesProject(who, project) : !who.person.client;
}

export const seesPage = (who: Who, page: WikiPage) => seesBook(who, who.world.wiki.spaces.need(page.space_id));

export function pageFor(who: Who, id: Id): WikiPage {
  const page = who.world.wiki.pages.need(id);
  if (!seesPage(who, page)) throw new Refusal(403, 'You do not have access to this page.');
  return page;
}

/** Clients may only read and comment. */
export const editsPages = ({ person }: Pick<Who, 'person'>) => !person.client;

export function editablePage(who: Who, id: Id): WikiPage {
  const page = pageFor(who, id);
  if (!editsPages(who)) throw new Refusal(403, 'You do not have permission to change this page.');
  return page;
}
