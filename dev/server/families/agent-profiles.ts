/*
 * Keeps the agent profiles that tasks can be given to, and tells which agent belongs to a task.
 * Changes to a profile first pass through editable, and its fields are read by named and tuned,
 * which creation shares. Assigning stores a profile id on the task. The batch answers combine
 * eachTask, which hides tasks that the person may not see, with a function that decides per task.
 * For agents, that function prefers the assigned profile and falls back on the latest suitable
 * run.
 */
import { editableTask, needTask, seenProjects } from '../access.js';
import { assignedProfile, cliName, itemRef, profileRow, runsOf } from '../agent-rows.js';
import type { Input } from '../core/input.js';
import { Refusal } from '../core/refusal.js';
import { del, get, patch, post, put, type Call, type Family } from '../core/route.js';
import type { AgentSession, Profile } from '../data/agents.js';
import type { Task } from '../data/tasks.js';
import type { AgentProfile, Id, QueueEntry, TaskAgent } from '../records.js';
import { touch } from '../task-changes.js';
import { masterOf } from '../task-rows.js';
import type { World } from '../world.js';

const CLIS = ['claude', 'codex', 'cursor', 'gemini', 'opencode', 'qwen', 'aider', 'goose', 'amp', 'copilot'];
/**
 * The same numbers are sent along with the list of profiles and used by named and tuned, so a form
 * and the checks here cannot drift apart.
 */
const LIMITS = { name_max: 60, model_max: 100, instructions_max: 4000, clis: CLIS };
const MAX_IDS = 200;

/** The agents that tasks can be given to, and which task has which. */
export const agentProfiles: Family = {
  answers: 'data',
  on: 'desktop',
  routes: [
    get('/agent-board/api/agent-profiles', call => ({
      profiles: [...call.world.profiles].map(profile => shown(call, profile)),
      limits: LIMITS,
    })),
    post('/agent-board/api/agent-profiles', create),
    patch('/agent-board/api/agent-profiles/#id', change),
    del('/agent-board/api/agent-profiles/#id', remove),
    get('/agent-board/api/tasks/:ref/agent', call => assigned(call, taskOf(call))),
    put('/agent-board/api/tasks/:ref/agent', assign),
    get('/agent-board/api/task-agents', call =>
      eachTask(
        call,
        agentsOf(call, () => true),
      ),
    ),
    get('/agent-board/api/task-qa-agents', call =>
      eachTask(
        call,
        agentsOf(call, agent => agent.kind === 'qa_agent'),
      ),
    ),
    get('/agent-board/api/task-agent-rights', call => eachTask(call, task => !!task && !call.world.refusals.has(task.id))),
    get('/agent-board/api/agent-queue', queue),
  ],
};

/**
 * The row depends on who asks: its can_edit flag is what editable later relies on.
 */
const shown = ({ person }: Call, profile: Profile) => profileRow(person, profile);

function create(call: Call) {
  const { body, world, person } = call;
  if (person.client) throw new Refusal(403, 'You do not have permission to add agents.');
  // The kind, the flags and the owner are fixed here and not read from the request, so nobody can
  // create a built-in agent this way.
  const fields = { ...named(call), ...tuned(body), kind: 'agent', is_active: true, is_builtin: false, user_id: person.id };
  return shown(call, world.profiles.add(fields));
}

/**
 * A built-in agent accepts a new model and new instructions, but a request that merely contains a
 * name or a cli is refused, even if the value is the same.
 */
function change(call: Call & { ids: { id: Id } }) {
  const profile = editable(call);
  const { body } = call;
  if (profile.is_builtin && (body.has('name') || body.has('cli'))) {
    throw new Refusal(400, 'A built-in agent keeps its name and its tool.');
  }
  // The profile is passed to named as `self`, so that saving it under its present name does not
  // count as a clash. All checks run while the arguments are built, so a refusal leaves the
  // profile untouched.
  Object.assign(profile, profile.is_builtin ? {} : named(call, profile), tuned(body));
  return shown(call, profile);
}

function remove(call: Call & { ids: { id: Id } }) {
  const profile = editable(call);
  if (profile.is_builtin) throw new Refusal(400, 'A built-in agent cannot be removed.');
  // The row stays in the table, so ids stored on tasks still lead to it. Code that offers or
  // assigns agents has to look at is_active.
  profile.is_active = false;
}

/**
 * Shared gate of change and remove. It uses the flag that the client is shown, so what is
 * displayed and what is enforced stay the same.
 */
function editable(call: Call & { ids: { id: Id } }): Profile {
  const profile = call.world.profiles.need(call.ids.id);
  if (!shown(call, profile).can_edit) throw new Refusal(403, 'You do not have permission to change this agent.');
  return profile;
}

function named({ body, world }: Call, self?: Profile) {
  const name = body.line('name', LIMITS.name_max).trim();
  // Names are compared without regard to case, and only with active agents. "Reviewer" clashes
  // with an active "reviewer", but the name is free again once that agent has been removed.
  const same = (other: Profile) => other !== self && other.is_active && other.name.toLowerCase() === name.toLowerCase();
  if (world.profiles.find(same)) throw new Refusal(409, 'Another agent already has this name.');
  // The tool must be one of CLIS, or null if the request has none.
  return { name, cli: body.has('cli') ? body.one('cli', CLIS) : null };
}

/**
 * Empty text is stored as null, so "not set" has a single form.
 */
const tuned = (body: Input) => ({
  model: body.text('model', LIMITS.model_max) || null,
  instructions: body.text('instructions', LIMITS.instructions_max) || null,
});

const taskOf = (call: Call & { ids: { ref: string } }) => needTask(call, call.ids.ref);

function assigned(call: Call, task: Task): AgentProfile | null {
  const profile = assignedProfile(call.world, task);
  return profile ? shown(call, profile) : null;
}

function assign(call: Call & { ids: { ref: string } }) {
  const { body, world } = call;
  const task = editableTask(call, taskOf(call).id);
  // Null is a valid choice and takes the agent off the task.
  const id = body.idOr(null, 'agent_profile_id');
  const profile = id === null ? undefined : world.profiles.need(id);
  // need still finds a removed profile, because removal only clears the flag, so this has to be
  // checked separately.
  if (profile && !profile.is_active) throw new Refusal(400, 'This agent has been removed.');
  task.agent_profile_id = id;
  // The wording depends on `profile`, which is undefined exactly when the id was null.
  touch(call, task, profile ? `gave the task to ${profile.name}` : 'took the agent off the task');
  return assigned(call, task);
}

/** An answer for each of the ids. `task` is undefined if there is no such task, or if this person may not see it. */
function eachTask<T>(call: Call, answer: (task: Task | undefined) => T): Record<string, T> {
  const { query, world } = call;
  const seen = new Set(seenProjects(call).map(project => project.id));
  const answers = query.joinedIds('ids', MAX_IDS).map(id => {
    const task = world.tasks.get(id);
    // A hidden task is passed on as undefined, just like a missing one, so the answers do not
    // reveal which it was. An id that was asked for still gets its entry.
    return [id, answer(task && seen.has(task.project_id) ? task : undefined)];
  });
  return Object.fromEntries(answers) as Record<string, T>;
}

/** The assigned agent of a task, else the last one that worked on it. */
function agentsOf({ world }: Call, isWanted: (agent: Agent) => boolean) {
  // Filled once, before the inner function is returned, so a whole batch of ids needs a single
  // pass over the runs.
  const last = new Map<Id | null, TaskAgent>();
  for (const { session } of runsOf(world)) {
    const agent = workerOf(world, session);
    // Runs come latest first, so the first suitable one is kept and older ones are ignored. If the
    // latest run of a task is by an unwanted kind, an earlier wanted one still counts.
    if (!last.has(session.task_id) && isWanted(agent)) last.set(session.task_id, { ...agent, assigned: false });
  }
  return (task: Task | undefined): TaskAgent | null => {
    const profile = task && assignedProfile(world, task);
    // An assigned profile that is not wanted does not end the search: the QA answer then falls
    // through to the last QA run.
    if (profile && isWanted(profile)) return { ...agentOf(profile), assigned: true };
    return (task && last.get(task.id)) ?? null;
  };
}

type Agent = Omit<TaskAgent, 'assigned'>;

const agentOf = ({ id, name, cli, kind }: Profile): Agent => ({ id, name, cli, kind });

/** The agent as which the session was started, or else the built-in one of its tool. */
function workerOf(world: World, { cli, spinoff_id }: AgentSession): Agent {
  // Sessions and profiles spell this one tool differently. Without the mapping, the search for its
  // built-in profile would compare unequal names.
  const tool = cli === 'claude_code' ? 'claude' : cli;
  // The trail goes from the session to its spinoff and on to the profile. A break at any point
  // leads to the built-in profile.
  const profile =
    world.profiles.get(world.spinoffs.get(spinoff_id)?.agent_profile_id) ??
    world.profiles.find(item => item.is_builtin && item.kind === 'agent' && item.cli === tool);
  // With no profile at all, an entry is made up from the session's tool, and id 0 marks that it
  // has no row.
  return profile ? agentOf(profile) : { id: 0, name: cliName(cli), cli: tool, kind: 'agent' };
}

function queue(call: Call): QueueEntry[] {
  const { query, world } = call;
  const kind = query.one('kind', ['qa_agent']);
  return seenProjects(call).flatMap(project =>
    world.tasks
      .where(task => task.project_id === project.id && masterOf(world, task) !== 3)
      .flatMap(task => {
        const profile = assignedProfile(world, task);
        // A task without an agent gives undefined here, which equals no kind, so it is left out as
        // well.
        if (profile?.kind !== kind) return [];
        const { uniq_id } = task;
        return [{ task: { ...itemRef(world, task), uniq_id, project_uniq_id: project.uniqId }, profile: { id: profile.id } }];
      }),
  );
}
