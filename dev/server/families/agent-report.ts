/*
 * Builds the usage report of the agents for one project or for all that the person may see. The
 * runs are selected once by reported and then used in two ways: the weekly, monthly and daily
 * series cover fixed spans, while the totals and most breakdowns use only the chosen window. The
 * breakdowns share usage, which groups runs by a key and sorts by tokens. Models are handled
 * apart, because they are counted by session rather than by run.
 */
import { grouped } from '../../../src/contract/grouped.js';
import { projectByUid, seenProjects } from '../access.js';
import { allOf, costOf, itemRef, ownTokens, runsOf, storyOf, sumOf, tokensOf, type Run } from '../agent-rows.js';
import { dayOf } from '../core/clock.js';
import { get, type Call, type Family } from '../core/route.js';
import { fullName } from '../data/people.js';
import type { Task } from '../data/tasks.js';
import type { AgentReport, Day, Period, Usage } from '../records.js';
import { isEpic } from '../task-rows.js';
import type { World } from '../world.js';

/**
 * Lengths of the three series, each of which ends with the current period. They do not depend on
 * the chosen window.
 */
const [WEEKS, MONTHS, DAYS] = [12, 6, 42];

/** What the agents cost in sessions, time and tokens. */
export const agentReports: Family = {
  answers: 'data',
  on: 'desktop',
  routes: [get('/agent-board/api/reports', report)],
};

function report(call: Call): AgentReport {
  const { query, world, clock } = call;
  const window_days = query.one('days', [7, 30, 90]);
  const since = clock.iso(-window_days);
  // Must stay without the window filter: with a window of 7 days, the 12 weeks would otherwise be
  // nearly empty.
  const all = reported(call);
  const runs = all.filter(run => run.at >= since);
  // Runs from -41 to 0, so the series ends with today.
  const dayNumbers = Array.from({ length: DAYS }, (_, at) => at + 1 - DAYS);
  // The month is counted from 1 here but from 0 in Date.UTC, which makes `month + at - MONTHS` end
  // on the current month. In May the values run from -1 to 4, and -1 rolls back to December of the
  // year before.
  const [year = 0, month = 0] = clock.day().split('-').map(Number);
  return {
    window_days,
    totals: totals(runs),
    weekly: periods(
      all,
      mondayOf,
      Array.from({ length: WEEKS }, (_, at) => mondayOf(clock.day(7 * (at + 1 - WEEKS)))),
    ),
    monthly: periods(
      all,
      day => day.slice(0, 7),
      Array.from({ length: MONTHS }, (_, at) => new Date(Date.UTC(year, month + at - MONTHS)).toISOString().slice(0, 7)),
    ),
    daily: periods(
      all,
      day => day,
      dayNumbers.map(number => clock.day(number)),
    ),
    by_model: byModel(all, runs, clock.day().slice(0, 7)),
    by_user: usage(runs, run => run.session.user_id).map(([user_id, used]) => ({
      user_id,
      name: fullName(world.people.need(user_id)),
      ...used,
    })),
    by_cli: usage(runs, run => run.session.cli).map(([cli, used]) => ({ cli, ...used })),
    by_epic: byItem(world, runs, task => (isEpic(task) ? task : world.tasks.get(task.epic_id))),
    by_story: byItem(world, runs, task => storyOf(world, task)),
    by_branch: usage(runs, run => run.session.branch).map(([branch, used]) => ({ branch, ...used })),
  };
}

/** The sessions of one project, or of all projects that this person sees and their own without one. */
function reported(call: Call): Run[] {
  const { query, world, person } = call;
  // Asking for a project narrows the list to that one and, further down, also shuts out the
  // person's runs without a project.
  const projects = query.has('project') ? [projectByUid(call, query.line('project'))] : seenProjects(call);
  const ids = new Set(projects.map(project => project.id));
  const mine = query.one('scope', ['all', 'mine']) === 'mine';
  return runsOf(world).filter(({ session: { project_id, user_id } }) => {
    const own = user_id === person.id;
    // The scope "mine" is applied first. A run without a project then needs to be the person's own
    // and the request must name no project, while other runs need a project from the list.
    return (own || !mine) && (project_id === null ? own && !query.has('project') : ids.has(project_id));
  });
}

/**
 * Gives 0 instead of dividing by zero when there is nothing to share among. Otherwise it rounds to
 * a whole number, so 10 over 4 gives 3.
 */
const share = (total: number, parts: number) => (parts ? Math.round(total / parts) : 0);

function totals(runs: Run[]): AgentReport['totals'] {
  // Adds one kind of token over the sessions that allOf yields for each run.
  const sum = (name: 'tokens_input' | 'tokens_output' | 'tokens_cache_read' | 'tokens_cache_write') =>
    sumOf(runs.flatMap(allOf), session => session[name]);
  const total = sumOf(runs, tokensOf);
  const active_seconds = sumOf(runs, run => run.session.active_seconds);
  // The averages per task and per branch leave out runs that have none, in the tokens as well as
  // in the count. Take runs of 100 and 200 tokens on one task and one of 300 on no task: that is
  // 300 per task, but 200 per session.
  const onTasks = runs.filter(run => run.session.task_id !== null);
  const onBranches = runs.filter(run => run.session.branch !== null);
  const tasks = new Set(onTasks.map(run => run.session.task_id)).size;
  const branches = new Set(onBranches.map(run => run.session.branch)).size;
  return {
    sessions: runs.length,
    subagent_sessions: sumOf(runs, run => run.subagents.length),
    users: new Set(runs.map(run => run.session.user_id)).size,
    active_seconds,
    avg_active_seconds: share(active_seconds, runs.length),
    tokens: {
      total,
      input: sum('tokens_input'),
      output: sum('tokens_output'),
      cache_read: sum('tokens_cache_read'),
      cache_write: sum('tokens_cache_write'),
    },
    cost_usd: costOf(runs),
    tokens_per_session: share(total, runs.length),
    tasks,
    tokens_per_task: share(sumOf(onTasks, tokensOf), tasks),
    branches,
    tokens_per_branch: share(sumOf(onBranches, tokensOf), branches),
  };
}

const dayOfRun = (run: Run): Day => dayOf(Date.parse(run.at));

/**
 * getUTCDay gives 0 for Sunday, so adding 6 modulo 7 yields the days since Monday: 0 for Monday, 2
 * for Wednesday, 6 for Sunday. Working in UTC keeps the server's time zone from shifting the day,
 * and setUTCDate copes with crossing into the previous month.
 */
function mondayOf(day: Day): Day {
  const date = new Date(`${day}T00:00:00Z`);
  date.setUTCDate(date.getUTCDate() - ((date.getUTCDay() + 6) % 7));
  return date.toISOString().slice(0, 10);
}

/** All periods that were asked for, including those without a session. */
function periods(runs: Run[], periodOf: (day: Day) => string, wanted: string[]): Period[] {
  // The labels made by periodOf must have the same form as those in `wanted`. A group whose label
  // was not asked for is dropped.
  const groups = grouped(runs, run => periodOf(dayOfRun(run)));
  return wanted.map(period => {
    const group = groups.get(period) ?? [];
    return { period, tokens: sumOf(group, tokensOf), sessions: group.length };
  });
}

/** What was used under each key, the one with the most tokens first. Runs without a key are left out. */
function usage<Key>(runs: Run[], keyOf: (run: Run) => Key | null | undefined): [Key, Usage][] {
  const groups = [...grouped(runs, keyOf)].flatMap(([key, group]): [Key, Usage][] => {
    const active_seconds = sumOf(group, run => run.session.active_seconds);
    // The loose comparison catches both null and undefined, while an empty string or 0 still
    // counts as a key.
    return key == null ? [] : [[key, { sessions: group.length, active_seconds, tokens: sumOf(group, tokensOf) }]];
  });
  return groups.sort(([, one], [, other]) => other.tokens - one.tokens);
}

const byItem = (world: World, runs: Run[], itemOf: (task: Task) => Task | undefined): AgentReport['by_epic'] =>
  usage(runs, run => {
    // The task object itself is the key, so itemOf has to return the same object for runs that
    // belong together. Runs without a task, or whose task has no such item, yield undefined and
    // are dropped by usage.
    const task = world.tasks.get(run.session.task_id);
    return task && itemOf(task);
  }).map(([item, used]) => {
    const { id, key, title } = itemRef(world, item);
    return { task_id: id, key, title, ...used };
  });

/** Subagents count under their own model. A model that was used this month is included even if the period is shorter. */
function byModel(all: Run[], runs: Run[], month: string): AgentReport['by_model'] {
  // Taken from all runs, not from the window, so the month's figure does not change with the
  // chosen period.
  const thisMonth = new Set(all.filter(run => dayOfRun(run).startsWith(month)).flatMap(allOf));
  const inWindow = new Set(runs.flatMap(allOf));
  // The Set counts a session once even if it is both in the window and in this month. Sessions
  // without a model share the empty name.
  const groups = grouped(new Set([...inWindow, ...thisMonth]), session => session.model ?? '');
  const rows = [...groups].map(([model, sessions]) => {
    // Only sessions in the window count here. On the 20th with a window of 7 days, a model last
    // used on the 3rd gets 0 sessions and 0 tokens, but keeps its month_tokens.
    const used = sessions.filter(session => inWindow.has(session));
    return {
      model,
      provider: sessions.find(session => session.provider)?.provider ?? null,
      sessions: used.length,
      tokens: sumOf(used, ownTokens),
      month_tokens: sumOf(
        sessions.filter(session => thisMonth.has(session)),
        ownTokens,
      ),
    };
  });
  return rows.sort((one, other) => other.tokens - one.tokens);
}
