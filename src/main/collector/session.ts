// What the collector knows about an agent's session: its totals, its times and its status. This is the same for all tools.
import { createHash } from 'node:crypto';
import { CLAUDE_SESSIONS } from '../../contract/agent-tools.js';
import type { SessionStatus, SessionSummary, SessionTotals } from '../../contract/agents.js';
import { ACTIVE_GAP_CAP_SECONDS, IDLE_AFTER_MS } from './constants.js';

/** The server identifies sessions by uuids in this namespace, so it must never change. */
const UUID_NAMESPACE = Buffer.from('b3f1c7a2-5d4e-4f60-9a8b-0c1d2e3f4a5b'.replaceAll('-', ''), 'hex');

/** The model has called a tool whose result is not written yet. */
export const PHASE_TOOL_WAIT = 'tool_wait';
export type Phase = SessionStatus | typeof PHASE_TOOL_WAIT;

/** The four counts never overlap: `input` is without the cache, and `output` includes the reasoning. */
export interface Usage {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
}

export interface StatusEvent {
  session_uuid: string;
  seq: number;
  event_type: 'status_change';
  status: SessionStatus;
  occurred_at: string;
  payload: { reason: Phase };
}

/** Stored completely in the state file. Counters are totals, and the server keeps the larger value, so they can safely be sent twice. */
export interface AgentSession extends SessionTotals {
  uuid: string;
  cli: string;
  /** The tool's own id of the session. */
  externalId: string;
  parentUuid: string | null;
  cwd: string | null;
  /** The first folder that the session named. */
  startCwd: string | null;
  branch: string | null;
  /** A task's key or uniq id. */
  taskRef: string | null;
  /** The task for which the app has started the session or its parent. */
  launchedFor: string | null;
  projectRef: string | null;
  spinoffRef: string | null;
  model: string | null;
  provider: string | null;
  cliVersion: string | null;
  costUsd: number | null;
  /** Claude Code repeats a message's usage on each of its lines, so a repeated id replaces what was counted for it. */
  lastMessageId: string | null;
  lastMessageUsage: Usage | null;
  /** Claude Code has announced that the next command is one that it has run itself. */
  afterCaveat: boolean;
  /** Codex has reported the usage of single requests, so its running totals are ignored. */
  countsRequests: boolean;
  phase: Phase;
  phaseAt: number | null;
  /** When the session entered this phase. `phaseAt` also changes with each later report of the same phase. */
  phaseSince: number | null;
  /** The agents that are waiting for a permission, in the order in which the user sees their requests. */
  askedBy: string[];
  source: 'observe' | 'launch';
  orchestrator: string | null;
  /** The session runs in a terminal of the app, and so ends with the app. */
  isInApp: boolean;
  /** The phase comes from Claude Code's hooks. */
  hookDriven: boolean;
  /** The agent's process, if it is known: the one that has reported by a hook, else the one that the app has started. */
  agentPid: number | null;
  status: SessionStatus | null;
  seq: number;
  pendingEvents: StatusEvent[];
  /** The session has to be uploaded. */
  dirty: boolean;
  /** The files from which the totals were counted, with the last one read at the end. */
  files: string[];
  title: string | null;
  /** The beginning of the transcript is complete and contains no title. */
  titleTried: boolean;
}

/** A name-based UUID (version 5), which is the same in every run and on every machine. */
export function sessionUuid(cli: string, externalId: string): string {
  const bytes = createHash('sha1').update(UUID_NAMESPACE).update(`${cli}:${externalId}`).digest();
  bytes[6] = (bytes[6]! & 0x0f) | 0x50;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  return bytes.toString('hex', 0, 16).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

export const createSession = (cli: string, externalId: string, parentExternalId: string | null = null): AgentSession => ({
  uuid: sessionUuid(cli, externalId),
  cli,
  externalId,
  parentUuid: parentExternalId ? sessionUuid(cli, parentExternalId) : null,
  cwd: null,
  startCwd: null,
  branch: null,
  taskRef: null,
  launchedFor: null,
  projectRef: null,
  spinoffRef: null,
  model: null,
  provider: null,
  cliVersion: null,
  startedAt: null,
  lastEventAt: null,
  activeSeconds: 0,
  tokensInput: 0,
  tokensOutput: 0,
  tokensCacheRead: 0,
  tokensCacheWrite: 0,
  costUsd: null,
  lastMessageId: null,
  lastMessageUsage: null,
  afterCaveat: false,
  countsRequests: false,
  phase: 'idle',
  phaseAt: null,
  phaseSince: null,
  askedBy: [],
  source: 'observe',
  orchestrator: null,
  isInApp: false,
  hookDriven: false,
  agentPid: null,
  status: null,
  seq: 0,
  pendingEvents: [],
  dirty: true,
  files: [],
  title: null,
  titleTried: false,
});

type Facts = { [Name in keyof AgentSession]?: AgentSession[Name] | null | undefined };

/** Stores known facts. One that is null, missing or empty never replaces a stored one. */
export function learn(session: AgentSession, facts: Facts): void {
  for (const name of Object.keys(facts) as (keyof AgentSession)[]) {
    const value = facts[name];
    if (value === null || value === undefined || value === '' || value === session[name]) continue;
    Object.assign(session, { [name]: value, dirty: true });
  }
  session.startCwd ??= session.cwd;
}

export function addUsage(session: AgentSession, usage: Usage, times: 1 | -1 = 1): void {
  session.tokensInput += times * usage.input;
  session.tokensOutput += times * usage.output;
  session.tokensCacheRead += times * usage.cacheRead;
  session.tokensCacheWrite += times * usage.cacheWrite;
  session.dirty = true;
}

export function clearUsage(session: AgentSession): void {
  learn(session, { tokensInput: 0, tokensOutput: 0, tokensCacheRead: 0, tokensCacheWrite: 0 });
  session.lastMessageId = null;
  session.lastMessageUsage = null;
  session.countsRequests = false;
}

const gapSeconds = (from: number, to: number) => Math.min(Math.round((to - from) / 1000), ACTIVE_GAP_CAP_SECONDS);

/** Adds a moment of activity to the session's times. */
export function touch(session: AgentSession, time: number | null): void {
  if (time === null) return;
  const { startedAt, lastEventAt } = session;
  if (startedAt === null || time < startedAt) session.startedAt = time;
  if (lastEventAt !== null && time > lastEventAt) session.activeSeconds += gapSeconds(lastEventAt, time);
  if (lastEventAt === null || time > lastEventAt) session.lastEventAt = time;
  session.dirty = true;
}

export function activeSecondsFromTimes(times: readonly (number | null)[]): number {
  const sorted = times.filter(time => time !== null).sort((a, b) => a - b);
  return sorted.slice(1).reduce((sum, time, i) => sum + gapSeconds(sorted[i]!, time), 0);
}

export function setPhase(session: AgentSession, phase: Phase, time: number | null): void {
  const at = time ?? session.lastEventAt;
  if (phase !== session.phase) session.phaseSince = at;
  const isTurnOver = !isWork(phase) && phase !== 'needs_attention';
  if (isTurnOver) session.askedBy = [];
  session.phase = phase;
  session.phaseAt = at;
  session.dirty = true;
}

/** A pending tool call counts as work, since a transcript does not tell a request for permission from a long command. */
const isWork = (phase: Phase) => phase === 'working' || phase === PHASE_TOOL_WAIT;

/** An agent is in the middle of a turn while it works or waits for an answer. */
export const isMidTurn = ({ phase, askedBy }: Pick<AgentSession, 'phase' | 'askedBy'>): boolean =>
  isWork(phase) || askedBy.length > 0;

function resolveStatus({ phase, lastEventAt }: AgentSession, now: number): SessionStatus {
  if (!isWork(phase)) return phase;
  return lastEventAt !== null && now - lastEventAt >= IDLE_AFTER_MS ? 'idle' : 'working';
}

/** Adds an event for the upload if the status has changed. */
export function refreshStatus(session: AgentSession, now: number): void {
  const status = resolveStatus(session, now);
  if (status === session.status) return;
  session.status = status;
  // The server keeps the status with the highest number. The time is higher than all earlier ones, even without the state file.
  session.seq = Math.max(session.seq + 1, now);
  session.pendingEvents.push({
    session_uuid: session.uuid,
    seq: session.seq,
    event_type: 'status_change',
    status,
    occurred_at: new Date(now).toISOString(),
    payload: { reason: session.phase },
  });
  session.dirty = true;
}

/** Subagents cannot be reopened, nor can a session that is known only from hooks: nothing has been written in it yet. */
function isReopenable({ cli, parentUuid, externalId, files }: AgentSession): boolean {
  const isEmpty = cli === CLAUDE_SESSIONS && files.length === 0;
  return !parentUuid && !externalId.includes(':') && !isEmpty;
}

export const toSummary = (session: AgentSession, now: number): SessionSummary => ({
  uuid: session.uuid,
  parentUuid: session.parentUuid,
  resumeId: isReopenable(session) ? session.externalId : null,
  cli: session.cli,
  cwd: session.cwd,
  startCwd: session.startCwd,
  cliVersion: session.cliVersion,
  branch: session.branch,
  taskRef: session.taskRef,
  model: session.model,
  status: resolveStatus(session, now), // the stored status may be out of date during a scan
  phaseSince: session.phaseSince,
  pid: session.agentPid,
  midTurn: isWork(session.phase),
  asks: session.askedBy.length > 0,
  title: session.title,
  startedAt: session.startedAt,
  lastEventAt: session.lastEventAt,
  activeSeconds: session.activeSeconds,
  tokensInput: session.tokensInput,
  tokensOutput: session.tokensOutput,
  tokensCacheRead: session.tokensCacheRead,
  tokensCacheWrite: session.tokensCacheWrite,
});
