// What the server gets of each session, and how it is sent: no prompt, no message, and only a hash of the folder's path. It also
// gets the branch's name, which may contain the task's title.
import { createHash } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { chunks } from '../../contract/chunks.js';
import { MAX_EVENTS_PER_BATCH, MAX_SESSIONS_PER_BATCH } from './constants.js';
import type { AgentSession, StatusEvent } from './session.js';
import { forgetEntry } from './state-file.js';
import { warn } from './warn.js';

const DEFAULT_ORCHESTRATOR = 'terminal';

const isoOf = (time: number | null) => (time ? new Date(time).toISOString() : undefined);

/** JSON leaves out undefined fields. */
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
/** `invalid` means that the server will refuse the same batch for ever. Any other failure says nothing about the sessions. */
export type BatchOutcome = 'accepted' | 'invalid' | 'failed';
export type SendBatch = (batch: IngestBatch) => Promise<BatchOutcome>;

const batchOf = (sessions: AgentSession[]): IngestBatch => ({
  sessions: sessions.map(toSnapshot),
  events: sessions.flatMap(session => session.pendingEvents).slice(0, MAX_EVENTS_PER_BATCH),
});

function noteSent(sessions: AgentSession[], batch: IngestBatch): void {
  const sent = new Set(batch.events);
  for (const [i, session] of sessions.entries()) {
    session.pendingEvents = session.pendingEvents.filter(event => !sent.has(event));
    // A scan or a hook may have changed the session during the upload.
    forgetEntry(session);
    session.dirty = session.pendingEvents.length > 0 || !isDeepStrictEqual(toSnapshot(session), batch.sessions[i]);
  }
}

export function createUpload(send: SendBatch) {
  /** What the server has refused for good, by the session's uuid. The session waits until it changes, and is then sent alone. */
  const refused = new Map<string, IngestBatch>();

  /** The server has to know a session before its subagents, so these wait with it. */
  function mustWait(session: AgentSession): boolean {
    const isRefused = isDeepStrictEqual(refused.get(session.uuid), batchOf([session]));
    return isRefused || (session.parentUuid !== null && refused.has(session.parentUuid));
  }

  function batchesFor(sessions: AgentSession[]): AgentSession[][] {
    const alone = sessions.filter(({ uuid }) => refused.has(uuid)).map(session => [session]);
    const others = sessions.filter(({ uuid }) => !refused.has(uuid));
    return [...alone, ...chunks(others, MAX_SESSIONS_PER_BATCH)];
  }

  /** Halves a refused batch until the session at fault is found. False if the server could not be asked. */
  async function upload(asked: AgentSession[]): Promise<boolean> {
    const sessions = asked.filter(session => !mustWait(session));
    const [first] = sessions;
    if (!first) return true;
    const batch = batchOf(sessions);
    const outcome = await send(batch);
    if (outcome === 'failed') return false;
    if (outcome === 'accepted') {
      for (const { uuid } of sessions) refused.delete(uuid);
      noteSent(sessions, batch);
      return true;
    }
    if (sessions.length === 1) {
      refused.set(first.uuid, batch);
      warn(`the server refuses the session ${first.externalId} of ${first.cli}`, 'It is left out until it changes.');
      return true;
    }
    const half = Math.ceil(sessions.length / 2);
    return (await upload(sessions.slice(0, half))) && upload(sessions.slice(half));
  }

  /** Sends all changed sessions in batches, and stops at the first failure. Sessions that were not accepted are sent again later. */
  return async function uploadDirty(sessions: Iterable<AgentSession>): Promise<boolean> {
    const dirty = [...sessions].filter(session => session.dirty).sort((a, b) => Number(!!a.parentUuid) - Number(!!b.parentUuid));
    for (const batch of batchesFor(dirty)) if (!(await upload(batch))) return false;
    return true;
  };
}
