// Saves offsets and totals together, so that what is read again after a crash is counted only once.
import { existsSync, readFileSync } from 'node:fs';
import { isRecord, listOf, parseRecord, recordOf, textOf } from '../../contract/values.js';
import { writeWhole } from '../../system/write-file.js';
import { createSession, sessionUuid, type AgentSession } from './session.js';
import { timeOf } from './sources/values.js';

const STATE_VERSION = 1;

export interface CollectorState {
  /** For a transcript's path, the number of bytes read. For "db:<cli>", the time of that tool's databases when they were read. */
  offsets: Map<string, number>;
  /** By `sessionKey`, in the order of their first appearance. */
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
  // There can be thousands of sessions when the app starts, so the uuid is calculated only if it is missing.
  const session: AgentSession = { ...blank, ...stored, cli, externalId };
  for (const [name, initial] of required) {
    if (typeof session[name] !== typeof initial) Object.assign(session, { [name]: initial });
  }
  return Object.assign(session, {
    uuid: textOf(stored['uuid']) || sessionUuid(cli, externalId),
    cwd: textOf(stored['cwd']) || null,
    startCwd: textOf(stored['startCwd']) || textOf(stored['cwd']) || null, // earlier versions stored only the present folder
    branch: textOf(stored['branch']) || null,
    startedAt: timeOf(stored['startedAt']),
    lastEventAt: timeOf(stored['lastEventAt']),
    pendingEvents: listOf(stored['pendingEvents']).filter(isRecord),
    files: listOf(stored['files']).map(textOf),
    // Each run listens on a new port with a new key, so agents of earlier runs can no longer report. Most have ended with the
    // app, and nothing else would ever close their questions.
    hookDriven: false,
    agentPid: null,
    askedBy: [],
    phase: session.phase === 'needs_attention' ? 'idle' : session.phase,
  });
}

/** If the file is missing, damaged or of another version, returns an empty state. */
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
/** Called when a session no longer has to be uploaded. Until the next change, its entry is kept. */
export const forgetEntry = (session: AgentSession): unknown => entries.delete(session);

/** Cached, since there are thousands of sessions after a year, and most of them never change again. */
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
    /** Throws if the file cannot be written. Writes nothing if nothing has changed. */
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
