// What leaves this machine, and how it is sent. No folder, prompt, title or message text is ever part of it.
import { createHash } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { MAX_EVENTS_PER_BATCH, MAX_SESSIONS_PER_BATCH } from './constants.js';
import type { AgentSession, StatusEvent } from './session.js';

const DEFAULT_ORCHESTRATOR = 'terminal';

const isoOf = (time: number | null) => (time ? new Date(time).toISOString() : undefined);

/** Members that are undefined are left out of the JSON. */
export const toSnapshot = (session: AgentSession) => ({
  uuid: session.uuid,
  parent_uuid: session.parentUuid || undefined,
  external_session_id: session.externalId,
  task_ref: session.taskRef || undefined,
  project_ref: (!session.taskRef && session.projectRef) || undefined,
  spinoff_ref: session.spinoffRef || undefined,
  cli: session.cli,
  cli_version: session.cliVersion || undefined,
  source: session.source,
  orchestrator: session.orchestrator || DEFAULT_ORCHESTRATOR,
  model: session.model || undefined,
  provider: session.provider || undefined,
  branch: session.branch || undefined,
  worktree_hash: session.cwd ? createHash('sha256').update(session.cwd).digest('hex') : undefined,
  status: session.status ?? undefined,
  seq: session.seq,
  started_at: isoOf(session.startedAt),
  last_event_at: isoOf(session.lastEventAt),
  active_seconds: session.activeSeconds,
  tokens_input: session.tokensInput,
  tokens_output: session.tokensOutput,
  tokens_cache_read: session.tokensCacheRead,
  tokens_cache_write: session.tokensCacheWrite,
  cost_usd: session.costUsd ?? undefined,
});
export type SessionSnapshot = ReturnType<typeof toSnapshot>;

export interface IngestBatch {
  sessions: SessionSnapshot[];
  events: StatusEvent[];
}
/** True when the server has accepted the batch. */
export type SendBatch = (batch: IngestBatch) => Promise<boolean>;

/** Sends the dirty sessions in batches and stops at the first that is refused. What was not accepted stays dirty. */
export async function uploadDirty(sessions: Iterable<AgentSession>, send: SendBatch): Promise<boolean> {
  // The server has to know a session before its subagents.
  const dirty = [...sessions].filter(session => session.dirty).sort((a, b) => Number(!!a.parentUuid) - Number(!!b.parentUuid));
  for (let from = 0; from < dirty.length; from += MAX_SESSIONS_PER_BATCH) {
    const slice = dirty.slice(from, from + MAX_SESSIONS_PER_BATCH);
    const snapshots = slice.map(toSnapshot);
    const events = slice.flatMap(session => session.pendingEvents).slice(0, MAX_EVENTS_PER_BATCH);
    if (!(await send({ sessions: snapshots, events }))) return false;

    const sent = new Set(events);
    for (const [i, session] of slice.entries()) {
      session.pendingEvents = session.pendingEvents.filter(event => !sent.has(event));
      // A scan or a hook may have changed the session while the batch was on its way.
      session.dirty = session.pendingEvents.length > 0 || !isDeepStrictEqual(toSnapshot(session), snapshots[i]);
    }
  }
  return true;
}
