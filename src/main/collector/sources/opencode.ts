// OpenCode has one database with all sessions and their totals. Times are in milliseconds.
import { join } from 'node:path';
import { numberOf, parseRecord, recordOf, textOf } from '../../../contract/values.js';
import type { Query, Row } from '../../../system/sqlite.js';
import { DB_SETTLE_MS } from '../constants.js';
import { activeSecondsFromTimes } from '../session.js';
import { databaseMtime, withDatabase } from './database.js';
import type { DatabaseSource, Machine, SourceSnapshot } from './source.js';
import { countOf, timeOf, versionOf, type JsonRecord } from './values.js';

const SESSIONS = `
  SELECT id, parent_id, directory, model, version, cost, time_created, time_updated,
    tokens_input, tokens_output, tokens_reasoning, tokens_cache_read, tokens_cache_write
  FROM session WHERE time_updated >= ? AND time_archived IS NULL ORDER BY time_created`;
// A fork begins with copies of its origin's messages. These keep their old times, and are part of the fork's totals.
const COPIES = 'SELECT data FROM message WHERE session_id = ? AND time_created < ?';
const OWN_TIMES = 'SELECT time_created FROM message WHERE session_id = ? AND time_created >= ?';
const NEWEST = 'SELECT id, data FROM message WHERE session_id = ? AND time_created >= ? ORDER BY time_created DESC LIMIT 1';
const PARTS = 'SELECT data FROM part WHERE message_id = ?';

/** The error that OpenCode records when the user stops an answer. */
const STOPPED_BY_USER = 'MessageAbortedError';

/**
 * Within the time that the database needs to settle, these tools end or have metadata, unless OpenCode is asking for a
 * permission. After a write, it waits up to five seconds for a language server.
 */
const QUICK_TOOLS = ['apply_patch', 'bash', 'edit', 'glob', 'grep', 'read', 'write'];

/** OpenCode does not record that it is waiting for the user. The tool call simply continues to run. */
function isOpenQuestion({ tool, state }: JsonRecord): boolean {
  const { status, metadata, time } = recordOf(state);
  if (status !== 'running') return false;
  const hasStalled = !metadata && Date.now() - (timeOf(recordOf(time)['start']) ?? Infinity) >= DB_SETTLE_MS;
  return tool === 'question' || (hasStalled && QUICK_TOOLS.includes(textOf(tool)));
}

/** After a "no", the turn ends without another message. */
const wasRefused = ({ state }: JsonRecord) => /^The user (rejected|dismissed)/.test(textOf(recordOf(state)['error']));

/** A message that was stopped or has failed is completed with an `error`. */
function phaseOf(message: JsonRecord | null, parts: JsonRecord[]): SourceSnapshot['phase'] {
  if (!message) return 'idle';
  const { role, time, finish, error } = message;
  if (role !== 'assistant' || !recordOf(time)['completed']) return parts.some(isOpenQuestion) ? 'needs_attention' : 'working';
  if (error) return recordOf(error)['name'] === STOPPED_BY_USER ? 'idle' : 'error';
  return finish === 'tool-calls' && !parts.some(wasRefused) ? 'working' : 'idle';
}

function snapshotOf(query: Query, row: Row): SourceSnapshot {
  const id = String(row['id']);
  const startedAt = timeOf(row['time_created']);
  const messages = (sql: string) => query(sql, id, startedAt ?? 0);
  const copies = messages(COPIES).map(({ data }) => parseRecord(data) ?? {});
  const own = (column: string, copied: (message: JsonRecord) => unknown) =>
    Math.max(
      0,
      copies.reduce((rest, copy) => rest - (numberOf(copied(copy)) ?? 0), numberOf(row[column]) ?? 0),
    );
  const tokens = (message: JsonRecord) => recordOf(message['tokens']);
  const cache = (message: JsonRecord) => recordOf(tokens(message)['cache']);
  const model = parseRecord(row['model']) ?? {};
  const newest = messages(NEWEST)[0];
  const parts = newest ? query(PARTS, String(newest['id'])).map(({ data }) => parseRecord(data) ?? {}) : [];
  return {
    externalId: id,
    parentExternalId: textOf(row['parent_id']) || null,
    cwd: textOf(row['directory']),
    model: textOf(model['id']),
    provider: textOf(model['providerID']),
    cliVersion: versionOf(row['version']),
    startedAt,
    lastEventAt: timeOf(row['time_updated']),
    activeSeconds: activeSecondsFromTimes(messages(OWN_TIMES).map(message => timeOf(message['time_created']))),
    tokensInput: countOf(own('tokens_input', m => tokens(m)['input'])),
    tokensOutput: countOf(own('tokens_output', m => tokens(m)['output']) + own('tokens_reasoning', m => tokens(m)['reasoning'])),
    tokensCacheRead: countOf(own('tokens_cache_read', m => cache(m)['read'])),
    tokensCacheWrite: countOf(own('tokens_cache_write', m => cache(m)['write'])),
    costUsd: Number(own('cost', m => m['cost']).toFixed(10)), // without the rounding errors of the subtraction
    phase: phaseOf(parseRecord(newest?.['data']), parts),
  };
}

export function openCodeSource({ env, home }: Machine): DatabaseSource {
  const databasePath = () => join(env['XDG_DATA_HOME'] || join(home, '.local/share'), 'opencode/opencode.db');
  return {
    cli: 'opencode',
    latestMtime: () => databaseMtime(databasePath()),
    readSessions: since => withDatabase(databasePath(), query => query(SESSIONS, since).map(row => snapshotOf(query, row))) ?? [],
  };
}
