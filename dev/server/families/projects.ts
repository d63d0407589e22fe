/*
 * Lists, describes, creates and changes projects. Reading starts from the projects that the caller
 * may see, and the list and the charter share one row builder, fed with task counts gathered
 * beforehand. Changes come through a single action call, which creates a project or else finds one
 * the caller has access to and edits the stored record in place. Clients can read but neither
 * create nor change.
 */
import { projectByUid, projectFor, seenProjects } from '../access.js';
import type { Input } from '../core/input.js';
import { Refusal } from '../core/refusal.js';
import { get, post, type Call, type Family } from '../core/route.js';
import { uid } from '../data/kind.js';
import type { Project } from '../data/projects.js';
import type { ProjectCharter, ProjectRow } from '../records.js';
import type { World } from '../world.js';

/**
 * The status that separates the completed tab from the active one, and that the complete action
 * sets.
 */
const COMPLETED = 4;

export const projects: Family = {
  answers: 'data',
  routes: [
    get('/projects/api/projects/switcher', switcher),
    get('/projects/api/projects/options', ({ person }) => ({ canCreate: !person.client })),
    get('/projects/api/projects', list),
    get('/projects/api/project-charter', charter),
    post('/projects/api/projects/action', act),
  ],
};

function switcher(call: Call) {
  // Completed projects are left out. The recent ones are simply the first five of the rest, in the
  // order in which they come.
  const open = seenProjects(call).filter(project => project.status !== COMPLETED);
  const recent = open.slice(0, 5).map(({ uniqId }) => ({ uniqId }));
  return {
    all: open.map(({ uniqId, name, shortName }) => ({ uniqId, name, shortName })),
    latest: recent[0] ?? null,
    recent,
  };
}

function list(call: Call) {
  const { query, world } = call;
  const completed = query.one('tab', ['active', 'completed']) === 'completed';
  const search = query.text('q').trim().toLowerCase();
  // Both sides of the comparison are booleans: the completed tab keeps projects with that status,
  // the active tab keeps all others. The search looks at the name and the short name.
  const found = seenProjects(call).filter(
    project =>
      (project.status === COMPLETED) === completed && `${project.name} ${project.shortName}`.toLowerCase().includes(search),
  );
  const size = query.id('pageLimit');
  // Pages count from 1, so page 3 with a limit of 20 covers rows 40 to 59.
  const from = (query.id('page') - 1) * size;
  const progress = progressOf(world);
  return { projects: found.slice(from, from + size).map(project => row(call, project, progress)) };
}

/** Counts the tasks of all projects at once, as a list may have hundreds of projects and thousands of tasks. */
function progressOf(world: World): Map<number, { total: number; closed: number }> {
  const counts = new Map<number, { total: number; closed: number }>();
  for (const task of world.tasks) {
    const count = counts.get(task.project_id) ?? { total: 0, closed: 0 };
    count.total += 1;
    // A task counts as closed by the master status behind its custom status, so renamed or added
    // statuses still count properly.
    if (world.statuses.get(task.custom_status_id)?.status_master_id === 3) count.closed += 1;
    counts.set(task.project_id, count);
  }
  return counts;
}

function row({ person }: Call, project: Project, progress: ReturnType<typeof progressOf>): ProjectRow {
  const { id, uniqId, name, shortName, description, status, isActive, userId, startDate, endDate, team } = project;
  // A project without tasks has no entry in the map, so zeros stand in for it.
  const { total, closed } = progress.get(id) ?? { total: 0, closed: 0 };
  // One closed task of three gives 33 percent. Without tasks the result is 0, which avoids a
  // division by zero. The role is the caller's role in the team, or their general role if they are
  // not a member.
  return {
    id,
    uniqId,
    name,
    shortName,
    description,
    status,
    isActive,
    userId,
    startDateIso: startDate,
    endDateIso: endDate,
    progressPct: total ? Math.round((closed / total) * 100) : 0,
    totalTasks: total,
    totalUsers: team.length,
    role: team.find(member => member.id === person.id)?.role ?? person.role,
  };
}

function charter(call: Call): ProjectCharter {
  const project = projectByUid(call, call.query.line('uniqId'));
  const progress = progressOf(call.world);
  // The charter names its dates differently from the list, so they are taken out of the row and
  // put back under the other names.
  const { startDateIso, endDateIso, ...rest } = row(call, project, progress);
  return {
    project: {
      ...rest,
      startDate: startDateIso,
      endDate: endDateIso,
      closedTasks: progress.get(project.id)?.closed ?? 0,
      methodologyName: project.scrum ? 'Scrum' : 'Kanban',
    },
    team: project.team.map(({ id, role }) => {
      const { firstName, lastName } = call.world.people.need(id);
      return { id, name: `${firstName} ${lastName}`, firstName, lastName, role };
    }),
  };
}

function act(call: Call) {
  const { body } = call;
  const action = body.one('action', ['create', 'patch', 'complete', 'changeStatus']);
  if (action === 'create') return create(call);
  // Creation has branched off before this, as it has no project to look up yet.
  const project = projectFor(call, body.id('projectId'));
  if (call.person.client) throw new Refusal(403, 'You do not have permission to change this project.');
  if (action === 'patch') {
    // Only fields that were sent are changed, so a patch can carry a single one of them.
    if (body.has('name')) project.name = body.line('name');
    if (body.has('description')) project.description = body.text('description');
    if (body.has('startDate')) project.startDate = body.day('startDate');
    if (body.has('endDate')) project.endDate = body.day('endDate');
  } else {
    // A status change accepts only 1 to 3, so completing needs its own action. Setting one of
    // these on a completed project opens it again and makes it active.
    project.status = action === 'complete' ? COMPLETED : body.one('statusId', [1, 2, 3]);
    project.isActive = action === 'complete' ? 0 : 1;
  }
  return undefined;
}

function create({ body, person, world }: Call) {
  if (person.client) throw new Refusal(403, 'You do not have permission to create projects.');
  // The id is read in advance because the unique id is derived from it. The finished record is
  // then put under that id, with its creator as the only member and owner.
  const id = world.projects.nextId;
  const project: Project = {
    id,
    uniqId: uid(world.kind, 'project', id),
    name: body.line('name'),
    shortName: freeShortName(world, body),
    description: body.text('description'),
    status: body.one('status', [1, 2, 3, 4]),
    isActive: 1,
    userId: person.id,
    startDate: body.day('startDate'),
    endDate: body.day('endDate'),
    task_type: 2,
    scrum: true,
    team: [{ id: person.id, role: 'Owner' }],
  };
  world.projects.put(project);
  return { uniqId: project.uniqId };
}

function freeShortName(world: World, body: Input): string {
  const wanted = body.line('shortName', 10).trim();
  // Case is ignored, so abc clashes with ABC. The search covers all projects, including those the
  // caller cannot see.
  const taken = world.projects.find(project => project.shortName.toLowerCase() === wanted.toLowerCase());
  if (taken) throw new Refusal(409, 'This short name is already in use.');
  return wanted;
}
