/*
 * Answers the requests of the agent board: the board of one project, summaries of task threads,
 * one thread in full, and two writes that add a spinoff or link a session to a task. The reads
 * take their runs from runsOf, narrow them by age, project, person or task, and turn what is left
 * into rows and sums. Their "latest first" order comes from runsOf, as nothing here sorts by time.
 * Linking writes the task_id and project_id by which the reads later place a session.
 */
import { randomUUID } from 'node:crypto';
import { grouped } from '../../../src/contract/grouped.js';
import { editableTask, needTask, projectByUid, seenProjects, taskByRef, taskKey } from '../access.js';
import {
  assignedProfile,
  cliName,
  costOf,
  identityOf,
  isStory,
  itemRef,
  profileRow,
  runsOf,
  sessionRow,
  spinoffRow,
  sumOf,
  tokensOf,
  type Run,
} from '../agent-rows.js';
import { Refusal } from '../core/refusal.js';
import { get, post, type Call, type Family } from '../core/route.js';
import { SESSION_STATUSES } from '../data/agents.js';
import { fullName } from '../data/people.js';
import type { Task } from '../data/tasks.js';
import type { AgentBoard, Id, TaskThread, ThreadSummary } from '../records.js';
import { isEpic, withChildren } from '../task-rows.js';
import type { World } from '../world.js';

/** What agents did: on a board, and in the thread of each task. */
export const agentBoard: Family = {
  answers: 'data',
  on: 'desktop',
  routes: [
    get('/agent-board/api/board', board),
    get('/agent-board/api/threads', threads),
    get('/agent-board/api/tasks/:ref/thread', thread),
    post('/agent-board/api/tasks/:ref/spinoffs', spinOff),
    post('/agent-board/api/sessions/:ref/link', link),
  ],
};

/**
 * Splits the recent runs into those of the project and the viewer's own runs without a project.
 * The totals and the agents cover both, but the cards are built from the project's runs alone.
 */
function board(call: Call): AgentBoard {
  const { query, world, person, clock } = call;
  const project = projectByUid(call, query.line('project'));
  const mine = query.one('scope', ['all', 'mine']) === 'mine';
  // A negative day count gives a moment in the past. Both sides of the comparison with `at` are
  // ISO text, which sorts in order of time.
  const since = clock.iso(-query.one('days', [7, 14, 30]));
  const runs = runsOf(world).filter(({ session, at }) => at >= since && (!mine || session.user_id === person.id));
  const inside = runs.filter(({ session }) => session.project_id === project.id);
  // Runs without a project are shown to nobody but the person who ran them, even when the scope is
  // "all".
  const outside = runs.filter(({ session }) => session.project_id === null && session.user_id === person.id);
  const shown = [...inside, ...outside];
  const rows = (list: Run[]) => list.map(run => sessionRow(world, run));
  // The viewer is put in first, so the users include them even if they have no run on the board.
  const people = new Set([person.id, ...shown.map(({ session }) => session.user_id)]);
  const items = world.tasks.where(task => task.project_id === project.id);
  return {
    project: { name: project.name, short_name: project.shortName },
    viewer_user_id: person.id,
    users: Object.fromEntries([...people].map(id => [id, { id, name: fullName(world.people.need(id)) }])),
    agents: agentsOf(world, shown),
    lanes: SESSION_STATUSES,
    cards: cards(world, inside),
    project_sessions: rows(inside.filter(({ session }) => session.task_id === null)),
    unlinked: rows(outside),
    epics: items.filter(isEpic).map(task => itemRef(world, task)),
    stories: items.filter(isStory).map(task => itemRef(world, task)),
    totals: {
      sessions: shown.length,
      active_seconds: sumOf(shown, ({ session }) => session.active_seconds),
      tokens: sumOf(shown, tokensOf),
      cost_usd: costOf(shown),
    },
  };
}

/**
 * The Set compares objects, so an agent with several runs is listed once only as long as
 * identityOf hands back the same object for the same person and tool.
 */
function agentsOf(world: World, runs: Run[]): AgentBoard['agents'] {
  const agents = new Set(runs.map(({ session }) => identityOf(world, session.user_id, session.cli)));
  return [...agents].map(({ id, user_id, cli }) => ({
    id,
    display_name: cliName(cli),
    owner: { name: fullName(world.people.need(user_id)) },
  }));
}

/**
 * Runs without a task share the key null, so callers must expect a group that belongs to no task.
 */
const byTask = (runs: Run[]) => grouped(runs, ({ session }) => session.task_id);

/** One for each task, the most urgent first, then the latest. */
function cards(world: World, runs: Run[]): AgentBoard['cards'] {
  // A group whose key finds no task gives no card. Runs with a null task_id are not lost by this:
  // board lists them under project_sessions.
  const found = [...byTask(runs)].flatMap(([id, ofTask]) => {
    const task = world.tasks.get(id);
    if (!task) return [];
    const { case_no, epic_id, parent_task_id } = task;
    const sessions = ofTask.map(run => sessionRow(world, run));
    // SESSION_STATUSES is searched in its own order, so the card takes the earliest listed status
    // that one of its sessions has. With sessions in the third and the first status, the card
    // lands in the first lane.
    const lane = SESSION_STATUSES.find(status => sessions.some(session => session.status === status)) ?? 'idle';
    return [{ task: { ...itemRef(world, task), case_no, epic_id, parent_task_id }, lane, sessions }];
  });
  // Sorting is stable, so cards of the same lane keep the order in which their groups came out of
  // byTask.
  return found.sort((one, other) => SESSION_STATUSES.indexOf(one.lane) - SESSION_STATUSES.indexOf(other.lane));
}

/** The work on a task and on those below it, latest first. */
function threadOf(world: World, task: Task, runs: Run[]): Run[] {
  // The type admits null just so that `has` accepts a session's task_id. No null is ever added, so
  // runs without a task never match.
  const tasks = new Set<Id | null>(withChildren(world, task).map(item => item.id));
  return runs.filter(({ session }) => tasks.has(session.task_id));
}

const spinoffsOf = (world: World, task: Task) => world.spinoffs.where(spinoff => spinoff.task_id === task.id);

function threads(call: Call): ThreadSummary[] {
  const { query, world, clock } = call;
  // The names map built from these projects also serves as the filter: a task whose project is not
  // in it is dropped below.
  const projects = query.has('project') ? [projectByUid(call, query.line('project'))] : seenProjects(call);
  const names = new Map(projects.map(({ id, name }) => [id, name]));
  const since = clock.iso(-query.one('days', [7, 14, 30, 90]));
  const search = query.text('q').trim().toLowerCase();
  // Kept unfiltered on purpose of the counts: the period decides which tasks are listed, while
  // each listed thread is summed over all its runs. With days=7, a task with one run 3 days old
  // and another 40 days old shows two sessions.
  const runs = runsOf(world);
  // The keys are tasks with a recent run of their own. A parent is not listed for a child's run,
  // though once listed its numbers include the runs of the tasks below it.
  return [...byTask(runs.filter(run => run.at >= since)).keys()].flatMap(id => {
    const task = world.tasks.get(id);
    // The 0 only satisfies the lookup when the task is missing. The next line drops that case
    // whatever the lookup gives.
    const project_name = names.get(task?.project_id ?? 0);
    if (!task || project_name === undefined) return [];
    const item = itemRef(world, task);
    // An empty search passes every task, because any text includes the empty string.
    if (!`${item.key} ${item.title}`.toLowerCase().includes(search)) return [];
    // The first entry is the latest run, so last_event_at is read from it without a search for the
    // maximum.
    const list = threadOf(world, task, runs);
    return [
      {
        task: { ...item, project_name },
        session_count: list.length,
        spinoff_count: spinoffsOf(world, task).length,
        active_seconds: sumOf(list, ({ session }) => session.active_seconds),
        tokens: sumOf(list, tokensOf),
        last_event_at: list[0]?.session.last_event_at ?? null,
      },
    ];
  });
}

/**
 * The ref is a task reference for thread and spinOff, but names a session for link.
 */
type TaskCall = Call & { ids: { ref: string } };

function thread(call: TaskCall): TaskThread {
  const { world, person, ids } = call;
  const task = needTask(call, ids.ref);
  const profile = assignedProfile(world, task);
  return {
    assigned_agent: profile ? profileRow(person, profile) : null,
    can_assign_agent: !world.refusals.has(task.id),
    sessions: threadOf(world, task, runsOf(world)).map(run => {
      const { id, uuid, cli, model, user_id, status, started_at, last_event_at, active_seconds, branch, spinoff_id, task_id } =
        run.session;
      // child_task_key stays null for a run on this very task or on none. It is filled for runs on
      // tasks below, which threadOf mixes into the same list.
      return {
        id,
        uuid,
        cli,
        model,
        status,
        started_at,
        last_event_at,
        active_seconds,
        branch,
        spinoff_id,
        user_name: fullName(world.people.need(user_id)),
        tokens: tokensOf(run),
        subagent_count: run.subagents.length,
        child_task_key: task_id === null || task_id === task.id ? null : taskKey(world, world.tasks.need(task_id)),
      };
    }),
    spinoffs: spinoffsOf(world, task).map(spinoff => spinoffRow(world, spinoff)),
  };
}

function spinOff(call: TaskCall) {
  const { body, world, person, clock } = call;
  // needTask resolves the reference from the path, and editableTask then takes the id and decides
  // whether this person may change the task.
  const task = editableTask(call, needTask(call, call.ids.ref).id);
  const profile = body.idOr(null, 'agent_profile_id');
  const from = body.idOr(null, 'from_session_id');
  // A null profile or session id is stored as null, while a given one is first looked up through
  // need. Empty model and instructions become null too.
  const spinoff = world.spinoffs.add({
    uuid: randomUUID(),
    task_id: task.id,
    purpose: body.one('purpose', ['qa', 'review', 'fix', 'custom', 'work']),
    agent_profile_id: profile && world.profiles.need(profile).id,
    cli: body.text('cli'),
    model: body.text('model') || null,
    instructions: body.text('instructions') || null,
    from_session_id: from && world.agentSessions.need(from).id,
    user_id: person.id,
    created: clock.iso(),
  });
  return spinoffRow(world, spinoff);
}

function link(call: TaskCall): void {
  const { body, world, person, ids } = call;
  // A ref made of digits alone, such as "42", is taken as the session's id, and anything else is
  // compared with the uuids.
  const numeric = /^\d+$/.test(ids.ref);
  const session = numeric ? world.agentSessions.get(Number(ids.ref)) : world.agentSessions.find(item => item.uuid === ids.ref);
  if (!session) throw new Refusal(404, 'Session not found.');
  if (session.user_id !== person.id) throw new Refusal(403, 'Only the person who ran a session may link it.');
  const task = taskByRef(call, body.line('task_ref').trim());
  if (!task) throw new Refusal(404, 'Task not found.');
  // Both fields must change together: cards and threads go by task_id, the board by project_id. A
  // session that had no project thereby leaves the unlinked list and joins the board of the task's
  // project.
  session.task_id = task.id;
  session.project_id = task.project_id;
}
