/*
 * Turns stored sessions, spinoffs, profiles and tasks into the rows of the agent board. `runsOf`
 * first gathers subagents under their main session, and the sums and `sessionRow` then work on
 * such a run, so that one row answers for all of it. Nearly everything here just reads `world`,
 * but `identityOf`, and through it `sessionRow`, adds an identity when it meets a new pair of user
 * and CLI.
 */
import { taskKey } from './access.js';
import type { AgentSession, Profile, StoredSpinoff } from './data/agents.js';
import { fullName, type Account } from './data/people.js';
import { STORY } from './data/projects.js';
import type { Task } from './data/tasks.js';
import type { AgentProfile, BoardSession, Id, Iso, ItemRef, Spinoff } from './records.js';
import type { World } from './world.js';

/** A session with its subagents. What they use is added to it, but not their time, during which it waits anyway. */
export interface Run {
  session: AgentSession;
  subagents: AgentSession[];
  /** When it was last active. */
  at: Iso;
}

/** All sessions but the subagents, latest first. */
export function runsOf(world: World): Run[] {
  const runs = new Map<Id, Run>();
  const subagents: AgentSession[] = [];
  for (const session of world.agentSessions) {
    // A session without any event yet is placed by its start or, failing that, by when it was
    // stored.
    const at = session.last_event_at ?? session.started_at ?? session.created;
    if (session.parent_id === null) runs.set(session.id, { session, subagents: [], at });
    else subagents.push(session);
  }
  // A second pass, because a subagent may be stored before its parent. The parent has to be a main
  // session: a subagent under another subagent would be in no run.
  for (const session of subagents) runs.get(session.parent_id ?? 0)?.subagents.push(session);
  return [...runs.values()].sort((one, other) => other.at.localeCompare(one.at));
}

const COUNTERS = ['tokens_input', 'tokens_output', 'tokens_cache_read', 'tokens_cache_write'] as const;

export const sumOf = <T>(list: readonly T[], value: (item: T) => number) => list.reduce((sum, item) => sum + value(item), 0);

export const allOf = ({ session, subagents }: Run) => [session, ...subagents];

export const ownTokens = (session: AgentSession) => sumOf(COUNTERS, name => session[name]);

export const tokensOf = (run: Run) => sumOf(allOf(run), ownTokens);

/** In dollars, without the rounding errors of the sum. */
export const costOf = (runs: Run[]) => Number(sumOf(runs.flatMap(allOf), session => session.cost_usd ?? 0).toFixed(6));

export function sessionRow(world: World, run: Run): BoardSession {
  // The underscored fields are taken out so that `row` does not carry them.
  const {
    parent_id: _parent,
    task_id: _task,
    project_id: _project,
    spinoff_id,
    seq: _seq,
    created: _created,
    ...row
  } = run.session;
  // Spread after `row`, these sums replace the session's own counters. The cost is null just when
  // no session of the run has one: null and 0.2 give 0.2.
  const sums = Object.fromEntries(COUNTERS.map(name => [name, sumOf(allOf(run), session => session[name])]));
  return {
    ...row,
    ...sums,
    cost_usd: allOf(run).every(session => session.cost_usd === null) ? null : costOf([run]),
    ended_at: row.status === 'done' ? row.last_event_at : null,
    purpose: world.spinoffs.get(spinoff_id)?.purpose ?? null,
    agent_identity_id: identityOf(world, row.user_id, row.cli).id,
  };
}

const CLI_NAMES: Record<string, string> = {
  claude_code: 'Claude Code',
  codex: 'Codex',
  opencode: 'OpenCode',
  hermes: 'Hermes',
  antigravity: 'Antigravity',
};

export const cliName = (cli: string) => CLI_NAMES[cli] ?? cli;

/**
 * Looks first and adds only if nothing is found, so a pair keeps its id from one call to the next.
 */
export const identityOf = (world: World, user_id: Id, cli: string) =>
  world.agentIdentities.find(agent => agent.user_id === user_id && agent.cli === cli) ??
  world.agentIdentities.add({ user_id, cli });

export const spinoffRow = (world: World, { id, uuid, purpose, cli, model, created, user_id }: StoredSpinoff): Spinoff => ({
  id,
  uuid,
  purpose,
  cli,
  model,
  created,
  created_by_name: fullName(world.people.need(user_id)),
  session_ids: world.agentSessions.where(session => session.spinoff_id === id).map(session => session.id),
});

/**
 * The owner's id stays out of the row and shows only as `can_edit`.
 */
export function profileRow(person: Account, { user_id, ...profile }: Profile): AgentProfile {
  return { ...profile, can_edit: person.admin || user_id === person.id };
}

/** The agent that the task is assigned to. An agent that was removed no longer has tasks. */
export function assignedProfile(world: World, task: Task): Profile | undefined {
  const profile = world.profiles.get(task.agent_profile_id);
  return profile?.is_active ? profile : undefined;
}

export const itemRef = (world: World, task: Task): ItemRef => ({ id: task.id, key: taskKey(world, task), title: task.title });

export const isStory = (task: Task) => task.type_id === STORY;

/** The story that a task is or belongs to. */
export function storyOf(world: World, task: Task | undefined): Task | undefined {
  // Climbs from parent to parent. If no story is met on the way up, the result is undefined.
  return !task || isStory(task) ? task : storyOf(world, world.tasks.get(task.parent_task_id));
}
