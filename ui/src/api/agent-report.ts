// What agents cost in sessions, time and tokens. The desktop server calculates all figures.
import { SOURCE_DESKTOP } from '#contract/data.js';
import { numberOf, textOf } from '#contract/values.js';
import type { BoardScope } from './agent-board-records.js';
import { anyText, integer, list, record } from './readers.js';
import { apiRecord } from './request.js';

/**
 * Spread into the rows by user, CLI, epic, story and branch, so a field added here is read in all
 * of these.
 */
const usage = { sessions: integer, active_seconds: integer, tokens: integer };
const readUsage = record(usage);
/**
 * Periods carry no `active_seconds`, which is why they don't use `usage`.
 */
const readPeriod = record({ period: textOf, tokens: integer, sessions: integer });
const readItemUsage = record({ task_id: integer, key: anyText, title: anyText, ...usage });
/**
 * Only the totals split their tokens like this. In the lists, `tokens` is a single number.
 */
const readTokens = record({ total: integer, input: integer, output: integer, cache_read: integer, cache_write: integer });

/**
 * `AgentReport` is derived from this reader, so a field that is added, renamed or dropped here
 * changes the type as well, and the compiler finds the places that use it.
 */
const readReport = record({
  window_days: integer,
  totals: record({
    sessions: integer,
    subagent_sessions: integer,
    users: integer,
    active_seconds: integer,
    avg_active_seconds: integer,
    tokens: readTokens,
    // Money has fractions, so this is not read as an integer. Where `numberOf` finds no number,
    // the cost counts as 0.
    cost_usd: value => numberOf(value) ?? 0,
    tokens_per_session: integer,
    tasks: integer,
    tokens_per_task: integer,
    branches: integer,
    tokens_per_branch: integer,
  }),
  weekly: list(readPeriod),
  monthly: list(readPeriod),
  daily: list(readPeriod),
  by_model: list(record({ model: textOf, provider: textOf, sessions: integer, tokens: integer, month_tokens: integer })),
  by_user: list(record({ user_id: integer, name: anyText, ...usage })),
  by_cli: list(record({ cli: textOf, ...usage })),
  by_epic: list(readItemUsage),
  by_story: list(readItemUsage),
  by_branch: list(record({ branch: anyText, ...usage })),
});

export type AgentReport = ReturnType<typeof readReport>;
export type Usage = ReturnType<typeof readUsage>;
/** A day or week ("2026-05-11"), or a month ("2026-05"). Lists begin with the oldest. */
export type UsagePeriod = ReturnType<typeof readPeriod>;
export type TokenTotals = ReturnType<typeof readTokens>;

/** Without `project`, returns the figures for all projects. */
export const fetchAgentReport = async (query: { project?: string; scope: BoardScope; days: number }): Promise<AgentReport> =>
  readReport(await apiRecord('/agent-board/api/reports', SOURCE_DESKTOP, query));
