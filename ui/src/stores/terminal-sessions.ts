// What must outlive the view of a terminal: views come and go when a tab moves or a pane is laid out anew.
import type { TerminalRequest } from '#contract/terminal.js';
import { sentenceOf } from '../api/sentence.js';

const BUFFER_CHARS = 262_144;

export interface TerminalSession {
  /** Null until the start has answered, and after a failed one. */
  ptyId: number | null;
  /** The end of the output so far, for the next view to replay. */
  buffer: string;
  exitCode: number | null;
  /** Why it did not start. */
  error: string | null;
  name: string | null;
  cwd: string | null;
  ready: Promise<TerminalSession>;
}

export type TerminalOutput = { data: string } | { exitCode: number };
type Listener = (output: TerminalOutput) => void;

/** By tab id, or "<tab id>::<pane>". */
const sessions = new Map<string, TerminalSession>();
const listeners = new Map<string, Listener>();
let subscribed = false;

function forEachOf(ptyId: number, take: (session: TerminalSession, tell: Listener | undefined) => void): void {
  for (const [key, session] of sessions) if (session.ptyId === ptyId) take(session, listeners.get(key));
}

function subscribe(): void {
  if (subscribed) return;
  subscribed = true;
  window.qv.terminal.onData(({ id, data }) =>
    forEachOf(id, (session, tell) => {
      session.buffer = (session.buffer + data).slice(-BUFFER_CHARS);
      tell?.({ data });
    }),
  );
  window.qv.terminal.onExit(({ id, exitCode }) =>
    forEachOf(id, (session, tell) => {
      session.exitCode = exitCode;
      tell?.({ exitCode });
    }),
  );
}

async function start(key: string, session: TerminalSession, request: TerminalRequest): Promise<TerminalSession> {
  try {
    const { id, name, cwd } = await window.qv.terminal.create(request);
    Object.assign(session, { ptyId: id, name, cwd });
    // Closed while it was starting: nobody would ever see this process, or end it.
    if (sessions.get(key) !== session) window.qv.terminal.kill(id);
  } catch (e) {
    session.error = sentenceOf(e);
  }
  return session;
}

/** The session of a key: started once, and again only after a failed start. Never rejects; look at its `error`. */
export function ensureTerminalSession(key: string, request: TerminalRequest): Promise<TerminalSession> {
  subscribe();
  const known = sessions.get(key);
  if (known && (known.error === null || known.ptyId !== null)) return known.ready;
  const session = { ptyId: null, buffer: '', exitCode: null, error: null, name: null, cwd: null } as unknown as TerminalSession;
  sessions.set(key, session);
  session.ready = start(key, session, request);
  return session.ready;
}

/** One listener for each key. The function it answers leaves the listener of a newer view alone. */
export function onTerminalOutput(key: string, listener: Listener): () => void {
  listeners.set(key, listener);
  return () => void (listeners.get(key) === listener && listeners.delete(key));
}

const ptyOf = (key: string) => sessions.get(key)?.ptyId ?? null;

export function writeTerminalSession(key: string, data: string): void {
  const id = ptyOf(key);
  if (id !== null) window.qv.terminal.write(id, data);
}

export function resizeTerminalSession(key: string, cols: number, rows: number): void {
  const id = ptyOf(key);
  if (id !== null) window.qv.terminal.resize(id, cols, rows);
}

export function killTerminalSession(key: string): void {
  const id = ptyOf(key);
  sessions.delete(key);
  listeners.delete(key);
  if (id !== null) window.qv.terminal.kill(id);
}

/** All panes of a tab. */
export function killTabTerminalSessions(tabId: string): void {
  for (const key of [...sessions.keys()]) if (key.startsWith(`${tabId}::`)) killTerminalSession(key);
  killTerminalSession(tabId);
}

/** Undefined without a session, -1 after a failed start, null while it runs, else its exit code. */
export function terminalExitStatus(key: string): number | null | undefined {
  const session = sessions.get(key);
  return typeof session?.error === 'string' ? -1 : session?.exitCode;
}
