// Offsets and totals are saved together, so whatever is read again after a crash is counted once.
import { existsSync, readFileSync } from 'node:fs';
import { isRecord, listOf, parseRecord, recordOf, textOf } from '../../contract/values.js';
import { writeWhole } from '../../system/write-file.js';
import { createSession, sessionUuid, type AgentSession } from './session.js';
import { timeOf } from './sources/values.js';

const STATE_VERSION = 1;

export interface CollectorState {
  /** For a transcript's path, the bytes that are read. For "db:<cli>", the time of that tool's databases when they were read. */
  offsets: Map<string, number>;
  /** By `sessionKey`, in the order in which they were first seen. */
  sessions: Map<string, AgentSession>;
}

export const databaseOffsetKey = (cli: string): string => `db:${cli}`;

export const sessionKey = (cli: string, externalId: string): string => `${cli}:${externalId}`;

const blank = createSession('', '');
/** The fields that always have a value. */
const required = (Object.entries(blank) as [keyof AgentSession, unknown][]).filter(([, initial]) => initial !== null);

function usableSession(key: string, stored: Record<string, unknown>): AgentSession | null {
  const [, cli, externalId] = /^([^:]+):(.+)$/.exec(key) ?? [];
  if (!cli || !externalId) return null;
  // There can be thousands when the app starts, so only a missing uuid is worked out again.
  const session: AgentSession = { ...blank, ...stored, cli, externalId };
  for (const [name, initial] of required) {
    if (typeof session[name] !== typeof initial) Object.assign(session, { [name]: initial });
  }
  return Object.assign(session, {
    uuid: textOf(stored['uuid']) || sessionUuid(cli, externalId),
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
    phase: session.phase === 'needs_attention' ? 'idle' : session.phase,
  });
}

/** A file that is missing, damaged or of another version gives a fresh start. */
function loadState(path: string): CollectorState {
  const state: CollectorState = { offsets: new Map(), sessions: new Map() };
  let stored: Record<string, unknown> | null;
  try {
    stored = parseRecord(String(readFileSync(path)));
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
  return state;
}

const entries = new WeakMap<AgentSession, Buffer>();
/** For a session that becomes clean. While it stays so, nothing in it changes. */
export const forgetEntry = (session: AgentSession): unknown => entries.delete(session);

/** There are thousands after a year, and most never change again. */
function entryOf([key, session]: [string, AgentSession]): Buffer {
  const known = session.dirty ? undefined : entries.get(session);
  const entry = known ?? Buffer.from(`,${JSON.stringify(key)}:${JSON.stringify(session)}`);
  entries.set(session, entry);
  return entry;
}

export function openStateFile(path: string) {
  const state = loadState(path);
  let written = Buffer.alloc(0);
  return {
    state,
    /** Throws when the file cannot be written. While nothing changes, the disk is left in peace. */
    save(): void {
      const offsets = JSON.stringify(Object.fromEntries(state.offsets));
      const head = Buffer.from(`{"version":${STATE_VERSION},"offsets":${offsets},"sessions":{`);
      const sessions = Buffer.concat([...state.sessions].map(entryOf)).subarray(1); // without the first comma
      const content = Buffer.concat([head, sessions, Buffer.from('}}')]);
      if (content.equals(written) && existsSync(path)) return;
      writeWhole(path, content);
      written = content;
    },
  };
}
