/*
 * Fills a world with agent sessions and spin-offs, all derived from fixed lists and index
 * arithmetic, without random values. `addAgentWork` gives tasks their agents, adds the long past
 * and then the recent samples, and links subagents and spin-offs to their sessions. The tasks must
 * be in the world beforehand, since samples find them by exact title. Records are changed after
 * they are added, which works because a table returns the very object it stores.
 */
import { taskKey } from '../access.js';
import type { Clock } from '../core/clock.js';
import type { Id, Purpose, SessionStatus } from '../records.js';
import { isEpic } from '../task-rows.js';
import type { World } from '../world.js';
import { blankSession, type AgentSession } from './agents.js';
import type { Task } from './tasks.js';

/**
 * Numbers of accounts in the people table.
 */
const [ANN, BO] = [7, 8];
/**
 * Numbers of the built-in agent profiles.
 */
const [CLAUDE, CODEX, QA] = [1, 2, 3];
/**
 * How many past sessions are made, and the highest index among them.
 */
const PAST = 320;
const DAY_MS = 86_400_000;

/**
 * Each entry is read by position in `addSession`: tool, provider, model. The tool is also the key
 * into VERSIONS, so a new tool needs a version there.
 */
const MODELS = {
  opus: ['claude_code', 'anthropic', 'claude-opus-5-5'],
  sonnet: ['claude_code', 'anthropic', 'claude-sonnet-5-5'],
  haiku: ['claude_code', 'anthropic', 'claude-haiku-4-5-20251001'],
  gpt: ['codex', 'openai', 'gpt-5-codex'],
  qwen: ['opencode', 'ollama', 'qwen3-coder'],
} as const;

/** Dollars for a million input tokens. Output and cache are priced in proportion. */
const PRICES: Record<keyof typeof MODELS, number> = { opus: 5, sonnet: 3, haiku: 1, gpt: 1.25, qwen: 0 };
const VERSIONS = { claude_code: '2.1.14', codex: '0.98.0', opencode: '1.1.4' };

/** The branches of people who have not picked a task. */
const LOOSE_BRANCHES = ['main', 'try-new-router', 'flaky-checkout-test', 'main', 'tidy-imports'];

interface SampleSession {
  who: Id;
  model: keyof typeof MODELS;
  status: SessionStatus;
  reason?: string;
  /** The title of the task; without one the session is on its own. */
  task?: string;
  /** Minutes since it was last active. */
  ago: number;
  /** Minutes of work. */
  minutes: number;
  /** Models of its subagents. */
  subagents?: (keyof typeof MODELS)[];
  /** It was started from the task as a further agent. */
  purpose?: Purpose;
}

/**
 * Titles must match those of the tasks exactly. With an unknown title a session is still added,
 * but without a task, and its spin-off is left out.
 */
const SESSIONS: SampleSession[] = [
  {
    who: ANN,
    model: 'opus',
    status: 'needs_attention',
    reason: 'Asks whether it may run the database migration',
    task: 'Requests with an empty subject disappear',
    ago: 4,
    minutes: 38,
  },
  {
    who: BO,
    model: 'gpt',
    status: 'error',
    reason: 'The usage limit of this account is reached',
    task: 'Reset link opens a blank page on iPad',
    ago: 26,
    minutes: 17,
  },
  {
    who: ANN,
    model: 'sonnet',
    status: 'working',
    task: 'Totals are off by a cent with three tax rates',
    ago: 0,
    minutes: 52,
    subagents: ['haiku', 'haiku'],
  },
  { who: BO, model: 'opus', status: 'working', task: 'Load the dashboard in under a second', ago: 1, minutes: 94 },
  { who: BO, model: 'sonnet', status: 'working', task: 'Download an invoice as PDF', ago: 1, minutes: 9, purpose: 'qa' },
  { who: ANN, model: 'opus', status: 'done', task: 'Download an invoice as PDF', ago: 45, minutes: 71, subagents: ['haiku'] },
  { who: ANN, model: 'gpt', status: 'done', task: 'Show who is working on a request', ago: 70, minutes: 12, purpose: 'review' },
  { who: ANN, model: 'gpt', status: 'idle', task: 'Fix login', ago: 95, minutes: 14, purpose: 'review' },
  { who: ANN, model: 'qwen', status: 'idle', task: 'See all my invoices in one list', ago: 180, minutes: 21 },
  { who: BO, model: 'sonnet', status: 'idle', reason: 'Went quiet while working', ago: 150, minutes: 6 },
  { who: BO, model: 'opus', status: 'done', task: 'Fix login', ago: 144, minutes: 48 },
  { who: ANN, model: 'sonnet', status: 'done', task: 'Search finds nothing with an accent', ago: 15, minutes: 26 },
  { who: BO, model: 'opus', status: 'done', task: 'Order history in pages of fifty', ago: 1500, minutes: 63 },
  { who: ANN, model: 'sonnet', status: 'done', task: 'Move the staff handbook', ago: 1620, minutes: 30 },
];

/** The agent of each assigned task, by the task's title. */
const ASSIGNED: Record<string, Id> = {
  'Requests with an empty subject disappear': CLAUDE,
  'Totals are off by a cent with three tax rates': CLAUDE,
  'Reset link opens a blank page on iPad': CODEX,
  'Download an invoice as PDF': QA,
  'Remove the unused chart library': CODEX,
  'Send a reminder a week after the due date': CLAUDE,
};

/** Sessions of the last hours in every status, and half a year of earlier ones for the reports. */
export function addAgentWork(world: World, clock: Clock): void {
  // Undefined when no task has the title, which callers take as "no task".
  const named = (title: string | undefined) => world.tasks.find(task => task.title === title);
  for (const [title, profile] of Object.entries(ASSIGNED)) {
    const task = named(title);
    if (task) task.agent_profile_id = profile;
  }
  // Past work goes to tasks of project 11 that have left the status New; epics are left out.
  const begun = world.tasks.where(task => task.project_id === 11 && task.custom_status_id !== 1 && !isEpic(task));
  // Counts down from the oldest to the newest, so that session numbers rise roughly with time.
  // Index 320 lies about 171 days back, 160 about 68 and 1 about one day, before the move to
  // office hours.
  for (let at = PAST; at >= 1; at -= 1) {
    // More sessions the closer the day is, as agents had to be tried out first.
    const days = (at / PAST) ** 1.35 * 170 + 1;
    addPastSession(world, clock, begun, at, atWork(clock, days, at), 'done');
  }
  for (const sample of SESSIONS) {
    const task = named(sample.task);
    // `ago` is in minutes and `days` in days: 180 minutes become 0.125.
    const session = addSession(world, clock, { ...sample, task, days: sample.ago / 1440 });
    // The session has to exist first, because the spin-off copies its model, person and start. The
    // link is then set on the stored session.
    if (task && sample.purpose) session.spinoff_id = addSpinoff(world, clock, task, session, sample.purpose);
    for (const model of sample.subagents ?? []) {
      // A subagent gets a quarter of the minutes: a session of 52 has subagents of 13 each.
      const part = { ...sample, model, minutes: sample.minutes / 4, days: sample.ago / 1440 };
      addSession(world, clock, { ...part, status: 'done', task }).parent_id = session.id;
    }
  }
  // Somebody's own session, in a folder that belongs to no project.
  const notes = addSession(world, clock, { who: ANN, model: 'haiku', status: 'idle', minutes: 4, days: 0.2, task: undefined });
  // Without a task `addSession` falls back to project 11 and the repository "portal", so both are
  // overwritten here.
  Object.assign(notes, { project_id: null, repo_name: 'notes', branch: 'main' });
  const waiting = named('Fix login');
  // A spin-off with no session yet, as if its agent had been asked for but had not reported.
  if (waiting) addSpinoff(world, clock, waiting, null, 'review');
}

/** A number of days ago, moved to office hours of a working day. */
function atWork(clock: Clock, days: number, at: number): number {
  const date = new Date(clock.now() - days * DAY_MS);
  // Saturday goes back one day and Sunday two, to Friday; on other days the lookup is undefined
  // and the date stays. Subtracting `at % 5` then spreads weekend work over Friday back to Monday:
  // index 3 on a Saturday moves to Tuesday.
  const daysSinceFriday = { 6: 1, 0: 2 }[date.getDay()];
  if (daysSinceFriday) date.setDate(date.getDate() - daysSinceFriday - (at % 5));
  // Hours run from 10 to 17 in local time; index 3 gives 17:51. Since `days` is at least 1, the
  // result stays in the past.
  date.setHours(10 + ((at * 5) % 8), (at * 17) % 60);
  return (clock.now() - date.getTime()) / DAY_MS;
}

function addSpinoff(world: World, clock: Clock, task: Task, session: AgentSession | null, purpose: Purpose): Id {
  // Read before the record is added, so the uuid carries the same number that `add` will assign.
  const id = world.spinoffs.nextId;
  const codex = session?.cli === 'codex';
  // Applies to every purpose but "qa", which goes to the QA profile. Without a session this is
  // Claude, and the person falls back to Ann.
  const developer = codex ? CODEX : CLAUDE;
  return world.spinoffs.add({
    uuid: uuid('b', id),
    task_id: task.id,
    purpose,
    agent_profile_id: purpose === 'qa' ? QA : developer,
    cli: codex ? 'codex' : 'claude',
    model: session?.model ?? null,
    instructions: null,
    from_session_id: null,
    user_id: session?.user_id ?? ANN,
    created: session?.started_at ?? clock.iso(-0.005),
  }).id;
}

/** One of many sessions, where a list has to be long. `at` is its index, from which all its values are derived. */
export function addPastSession(world: World, clock: Clock, tasks: Task[], at: number, days: number, status: SessionStatus): void {
  // Every thirteenth session has no task. An empty task list is fine too: the remainder is then
  // NaN and the lookup undefined. Index 26, for example, has no task, uses haiku, belongs to Ann
  // and lasts 7 minutes.
  const task = at % 13 === 0 ? undefined : tasks[(at * 11) % tasks.length];
  const model = (['opus', 'sonnet', 'sonnet', 'gpt', 'opus', 'haiku', 'qwen'] as const)[at % 7] ?? 'opus';
  addSession(world, clock, {
    who: task?.assign_to ?? (at % 3 ? ANN : BO),
    model,
    status,
    task,
    days,
    minutes: 5 + ((at * 37) % 80),
  });
}

/**
 * The letter keeps sessions ("a") and spin-offs ("b") apart, as both count from 1.
 */
const uuid = (kind: 'a' | 'b', id: Id) => `${kind.repeat(8)}-0000-4000-8000-${String(id).padStart(12, '0')}`;

type Fields = Pick<SampleSession, 'who' | 'model' | 'status' | 'reason' | 'minutes'> & { task: Task | undefined; days: number };

function addSession(world: World, clock: Clock, { who, status, reason, task, days, minutes, ...fields }: Fields): AgentSession {
  const [cli, provider, model] = MODELS[fields.model];
  const tokens = {
    tokens_input: Math.round(minutes * 900),
    tokens_output: Math.round(minutes * 1300),
    // The longer a session, the more is read again with every turn.
    tokens_cache_read: Math.round(minutes * (30_000 + minutes * 700)),
    tokens_cache_write: Math.round(minutes * 4100),
  };
  // Converts all tokens to the price of input tokens: output counts five times, a cache read a
  // tenth, a cache write one and a quarter. Four minutes of haiku come to 63,220, which at 1
  // dollar a million is rounded to 0.06 dollars.
  const asInput =
    tokens.tokens_input + tokens.tokens_output * 5 + tokens.tokens_cache_read * 0.1 + tokens.tokens_cache_write * 1.25;
  // The blank session comes first so that the later fields replace its defaults. The start lies
  // `minutes / 1000` days before the last event, which is 1.44 times the active time: 50 minutes
  // of work span 72.
  return world.agentSessions.add({
    ...blankSession(clock.iso(-days)),
    ...tokens,
    uuid: uuid('a', world.agentSessions.nextId),
    user_id: who,
    cli,
    cli_version: VERSIONS[cli],
    provider,
    model,
    status,
    status_reason: reason ?? null,
    branch: task ? branchOf(world, task) : (LOOSE_BRANCHES[world.agentSessions.nextId % LOOSE_BRANCHES.length] ?? null),
    repo_name: 'portal',
    started_at: clock.iso(-days - minutes / 1000),
    last_event_at: clock.iso(-days),
    active_seconds: Math.round(minutes * 60),
    cost_usd: Math.round((asInput * PRICES[fields.model]) / 10_000) / 100,
    cost_source: 'estimated from list prices',
    task_id: task?.id ?? null,
    project_id: task?.project_id ?? 11,
  });
}

/** Such as "alp-12-totals-are-off". */
function branchOf(world: World, task: Task): string {
  // Anything but a to z and digits separates words, so the key "ALP-12" already takes two of the
  // five places and leaves three for the title.
  const words = `${taskKey(world, task)} ${task.title}`.toLowerCase().match(/[a-z0-9]+/g) ?? [];
  return words.slice(0, 5).join('-');
}
