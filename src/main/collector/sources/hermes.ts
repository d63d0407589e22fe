// Hermes Agent has one database with all sessions and their totals. Times are in seconds, with fractions.
import { join } from 'node:path';
import { numberOf, textOf } from '../../../contract/values.js';
import type { Query, Row } from '../../../system/sqlite.js';
import { activeSecondsFromTimes } from '../session.js';
import { databaseMtime, withDatabase } from './database.js';
import type { DatabaseSource, Machine, SourceSnapshot } from './source.js';
import { countOf, timeOf } from './values.js';

/**
 * `active_at` is the time of the newest message, or `started_at` for a session without messages,
 * so an old session that was resumed is found again. The parameter is in seconds. Ordering by
 * start puts a session before the subagents it starts later, as `DatabaseSource` demands.
 */
const SESSIONS = `
  SELECT id, parent_session_id, model, billing_provider, started_at, ended_at, cwd, git_branch,
    input_tokens, output_tokens, reasoning_tokens, cache_read_tokens, cache_write_tokens, estimated_cost_usd, actual_cost_usd,
    coalesce((SELECT max(timestamp) FROM messages WHERE session_id = sessions.id), started_at) AS active_at
  FROM sessions WHERE coalesce(archived, 0) = 0 AND active_at >= ? ORDER BY started_at`;
const TIMES = 'SELECT timestamp FROM messages WHERE session_id = ?';
/**
 * Messages whose `active` is 0 are skipped here, although they still count for `active_at` and
 * `TIMES`. Null counts as active.
 */
const NEWEST = `
  SELECT role, finish_reason FROM messages WHERE session_id = ? AND coalesce(active, 1) = 1 ORDER BY timestamp DESC LIMIT 1`;

/**
 * Multiplies before `timeOf` rounds, so 10.25 becomes 10250. A missing time becomes 0, which
 * `timeOf` turns into null.
 */
const fromSeconds = (value: unknown) => timeOf((numberOf(value) ?? 0) * 1000);

/**
 * Only an assistant message that finished with `stop` ends a turn. With any other newest message,
 * the work goes on.
 */
const phaseOf = (message: Row | undefined) =>
  !message || (message['role'] === 'assistant' && message['finish_reason'] === 'stop') ? 'idle' : 'working';

function snapshotOf(query: Query, row: Row): SourceSnapshot {
  const id = String(row['id']);
  // An actual cost of 0 wins over the estimate, since `??` passes over null only. A set `ended_at`
  // means idle, whatever the last message was.
  return {
    externalId: id,
    parentExternalId: textOf(row['parent_session_id']) || null,
    cwd: textOf(row['cwd']),
    branch: textOf(row['git_branch']),
    model: textOf(row['model']),
    provider: textOf(row['billing_provider']),
    startedAt: fromSeconds(row['started_at']),
    lastEventAt: fromSeconds(row['active_at']),
    activeSeconds: activeSecondsFromTimes(query(TIMES, id).map(({ timestamp }) => fromSeconds(timestamp))),
    tokensInput: countOf(row['input_tokens']),
    tokensOutput: countOf(row['output_tokens']) + countOf(row['reasoning_tokens']),
    tokensCacheRead: countOf(row['cache_read_tokens']),
    tokensCacheWrite: countOf(row['cache_write_tokens']),
    costUsd: numberOf(row['actual_cost_usd'] ?? row['estimated_cost_usd']) ?? 0,
    phase: row['ended_at'] ? 'idle' : phaseOf(query(NEWEST, id)[0]),
  };
}

export function hermesSource({ env, home, platform }: Machine): DatabaseSource {
  function databasePath(): string {
    const local = platform === 'win32' && env['LOCALAPPDATA'];
    return join(env['HERMES_HOME'] || (local ? join(local, 'hermes') : join(home, '.hermes')), 'state.db');
  }
  return {
    cli: 'hermes',
    latestMtime: () => databaseMtime(databasePath()),
    // The snapshots are made inside the callback because each needs further queries on the open
    // database.
    readSessions: since =>
      withDatabase(databasePath(), query => query(SESSIONS, since / 1000).map(row => snapshotOf(query, row))) ?? [],
  };
}
