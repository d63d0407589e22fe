// Offsets and totals are saved together, so whatever is read again after a crash is counted once.
import { existsSync, readFileSync } from 'node:fs';
import { isRecord, listOf, parseRecord, recordOf, textOf } from '../../contract/values.js';
import { writeWhole } from '../../system/write-file.js';
import { createSession, type AgentSession } from './session.js';
import { timeOf } from './sources/values.js';

const STATE_VERSION = 1;

/** What no transcript tells: a launch has linked the session, and is over. */
export type KeptLinks = Pick<AgentSession, 'taskRef' | 'spinoffRef'>;

export interface CollectorState {
  /** For a transcript's path, the bytes that are read. For "db:<cli>", the time of that tool's databases when they were read. */
  offsets: Map<string, number>;
  /** By `sessionKey`, in the order in which they were first seen. */
  sessions: Map<string, AgentSession>;
  /** By `sessionKey`, for sessions that have left the state and may be resumed. */
  keptLinks: Map<string, KeptLinks>;
}

const DATABASE_OFFSET_PREFIX = 'db:';
export const databaseOffsetKey = (cli: string): string => DATABASE_OFFSET_PREFIX + cli;
export const isDatabaseOffset = (key: string): boolean => key.startsWith(DATABASE_OFFSET_PREFIX);

export const sessionKey = (cli: string, externalId: string): string => `${cli}:${externalId}`;

function usableSession(key: string, stored: Record<string, unknown>): AgentSession | null {
  const [, cli, externalId] = /^([^:]+):(.+)$/.exec(key) ?? [];
  if (!cli || !externalId) return null;
  const session = createSession(cli, externalId);
  // There can be thousands when the app starts, so they are filled in place.
  const fields = session as unknown as Record<string, unknown>;
  for (const name of Object.keys(fields)) {
    const [initial, value] = [fields[name], stored[name]];
    if (value !== undefined && (initial === null || typeof value === typeof initial)) fields[name] = value;
  }
  return Object.assign(session, {
    cwd: textOf(stored['cwd']) || null,
    startCwd: textOf(stored['startCwd']) || null,
    branch: textOf(stored['branch']) || null,
    startedAt: timeOf(stored['startedAt']),
    lastEventAt: timeOf(stored['lastEventAt']),
    pendingEvents: listOf(stored['pendingEvents']).filter(isRecord),
    files: listOf(stored['files']).map(textOf),
    // Each run listens on a new port with a new key, so an agent from before can no longer report. Most have ended with the
    // app, and nothing else would ever take back a question to the user.
    hookDriven: false,
    agentPid: null,
    askedBy: [],
    phase: session.hookDriven && session.phase === 'needs_attention' ? 'idle' : session.phase,
  });
}

/** A file that is missing, damaged or of another version gives a fresh start. */
function loadState(path: string): CollectorState {
  const state: CollectorState = { offsets: new Map(), sessions: new Map(), keptLinks: new Map() };
  let stored: Record<string, unknown> | null;
  try {
    stored = parseRecord(readFileSync(path, 'utf8'));
  } catch {
    return state;
  }
  if (stored?.['version'] !== STATE_VERSION) return state;
  for (const [key, offset] of Object.entries(recordOf(stored['offsets']))) {
    if (typeof offset === 'number' && offset >= 0) state.offsets.set(key, offset);
  }
  for (const [key, entry] of Object.entries(recordOf(stored['sessions']))) {
    const session = isRecord(entry) && usableSession(key, entry);
    if (session) state.sessions.set(key, session);
  }
  for (const [key, entry] of Object.entries(recordOf(stored['keptLinks']))) {
    const { taskRef, spinoffRef } = recordOf(entry);
    state.keptLinks.set(key, { taskRef: textOf(taskRef) || null, spinoffRef: textOf(spinoffRef) || null });
  }
  return state;
}

export function openStateFile(path: string) {
  const state = loadState(path);
  let written = '';
  return {
    state,
    /** Throws when the file cannot be written. While nothing changes, the disk is left in peace. */
    save(): void {
      const text = JSON.stringify({
        version: STATE_VERSION,
        offsets: Object.fromEntries(state.offsets),
        sessions: Object.fromEntries(state.sessions),
        keptLinks: Object.fromEntries(state.keptLinks),
      });
      if (text === written && existsSync(path)) return;
      writeWhole(path, text);
      written = text;
    },
  };
}
