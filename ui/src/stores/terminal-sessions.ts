// What must outlive the view of a terminal: views come and go when a tab moves or a pane is laid out anew.
import type { TerminalRequest } from '#contract/terminal.js';
import { sentenceOf } from '../api/sentence.js';
import { toast } from '../kit/toaster.js';
import { KeptOutput } from './kept-output.js';

/** Parsed output is acknowledged in batches, far smaller than what the main process lets be outstanding. */
const ACKNOWLEDGE_CHARS = 32_768;

export interface TerminalSession {
  /** Null until the start has answered, and after a failed one. */
  ptyId: number | null;
  /** The process of its program. */
  pid: number | null;
  /** What was typed before the start has answered. The program gets it at once. */
  typed: string;
  /** The end of the output so far, for the next view to replay. */
  buffer: KeptOutput;
  /** What the program takes the terminal's size to be. */
  size: { cols: number; rows: number } | null;
  /** The number of parsed characters of which the main process does not know yet. */
  unacknowledged: number;
  /** When its program drew last, by `performance.now()`. */
  drewAt: number;
  exitCode: number | null;
  /** Why the program did not start. */
  error: string | null;
  name: string | null;
  cwd: string | null;
  ready: Promise<TerminalSession>;
}

/** A listener calls `parsed` once it has dealt with the data: the program is held back while a listener lags. */
export type TerminalEvent = { data: string; parsed: () => void } | { exitCode: number };

interface Listener {
  tell: (event: TerminalEvent) => void;
  /** The number of characters that the listener was given and has not parsed yet. */
  behind: number;
}

/** The keys are tab ids, or "<tab id>::<pane>" for further panes. */
const sessions = new Map<string, TerminalSession>();
const listeners = new Map<string, Listener>();
let subscribed = false;

function acknowledge(session: TerminalSession | undefined, chars: number): void {
  if (!session || session.ptyId === null) return;
  session.unacknowledged += chars;
  if (session.unacknowledged < ACKNOWLEDGE_CHARS) return;
  window.qv.terminal.parsed(session.ptyId, session.unacknowledged);
  session.unacknowledged = 0;
}

/** Some agents let their window's title blink while they wait for the user. */
// oxlint-disable-next-line no-control-regex
const ONLY_TITLES = /^(\x1b\][^\x07\x1b]*(\x07|\x1b\\))*$/;

function takeOutput(key: string, session: TerminalSession, data: string): void {
  if (!ONLY_TITLES.test(data)) session.drewAt = performance.now();
  session.buffer.add(data);
  const listener = listeners.get(key);
  if (!listener) return acknowledge(session, data.length);
  listener.behind += data.length;
  listener.tell({
    data,
    parsed() {
      if (listeners.get(key) !== listener) return;
      listener.behind -= data.length;
      acknowledge(session, data.length);
    },
  });
}

/** What a listener leaves unparsed is written off, or the program would wait for it for ever. */
function removeListener(key: string): void {
  acknowledge(sessions.get(key), listeners.get(key)?.behind ?? 0);
  listeners.delete(key);
}

function subscribe(): void {
  if (subscribed) return;
  subscribed = true;
  window.qv.terminal.onData(({ id, data }) => {
    for (const [key, session] of sessions) if (session.ptyId === id) takeOutput(key, session, data);
  });
  window.qv.terminal.onExit(({ id, exitCode }) => {
    for (const [key, session] of sessions) {
      if (session.ptyId !== id) continue;
      session.exitCode = exitCode;
      listeners.get(key)?.tell({ exitCode });
    }
  });
}

async function start(key: string, session: TerminalSession, request: TerminalRequest): Promise<TerminalSession> {
  try {
    const { id, pid, name, cwd, notice } = await window.qv.terminal.create(request);
    if (notice) toast.warning(notice);
    Object.assign(session, { ptyId: id, pid, name, cwd });
    // Closed while it was starting: nobody would ever see this process, or end it.
    if (sessions.get(key) !== session) window.qv.terminal.kill(id);
    else if (session.typed) window.qv.terminal.write(id, session.typed);
  } catch (e) {
    session.error = sentenceOf(e);
  }
  return session;
}

/** False when asking for the key's session would start a process. */
export const hasTerminalSession = (key: string): boolean => sessions.get(key)?.error === null;

/** The session of a key: started once, and again only after a failed start. Never rejects; look at its `error`. */
export function ensureTerminalSession(key: string, request: TerminalRequest): Promise<TerminalSession> {
  subscribe();
  if (hasTerminalSession(key)) return sessions.get(key)!.ready;
  const session = {
    ptyId: null,
    pid: null,
    typed: '',
    buffer: new KeptOutput(),
    size: null,
    unacknowledged: 0,
    drewAt: performance.now(),
    exitCode: null,
    error: null,
    name: null,
    cwd: null,
  } as TerminalSession;
  sessions.set(key, session);
  session.ready = start(key, session, request);
  return session.ready;
}

/** There is one listener for each key. The returned function does not remove the listener of a newer view. */
export function onTerminalOutput(key: string, tell: Listener['tell']): () => void {
  const listener = { tell, behind: 0 };
  removeListener(key);
  listeners.set(key, listener);
  return () => {
    if (listeners.get(key) === listener) removeListener(key);
  };
}

const ptyOf = (key: string) => sessions.get(key)?.ptyId ?? null;

export function writeTerminalSession(key: string, data: string): void {
  const session = sessions.get(key);
  if (!session) return;
  if (session.ptyId === null) session.typed += data;
  else window.qv.terminal.write(session.ptyId, data);
}

/** Sends raw bytes to the program: each character stands for one byte. */
export function writeTerminalBytes(key: string, bytes: string): void {
  const id = ptyOf(key);
  if (id !== null) window.qv.terminal.write(id, bytes, true);
}

export function resizeTerminalSession(key: string, cols: number, rows: number): void {
  const session = sessions.get(key);
  if (!session || session.ptyId === null) return;
  session.size = { cols, rows };
  window.qv.terminal.resize(session.ptyId, cols, rows);
}

/** The output stays. */
export function endTerminalProgram(key: string): void {
  const id = ptyOf(key);
  if (id !== null) window.qv.terminal.kill(id);
}

export function killTerminalSession(key: string): void {
  endTerminalProgram(key);
  sessions.delete(key);
  listeners.delete(key);
}

/** Ends the programs in all panes of a tab. */
export function killTabTerminalSessions(tabId: string): void {
  for (const key of [...sessions.keys()]) if (key.startsWith(`${tabId}::`)) killTerminalSession(key);
  killTerminalSession(tabId);
}

export type TerminalEnd = { error: string } | { exitCode: number };

/** How the program of a terminal has ended, or why it did not start. Null before that, also while nobody has started it yet. */
export function terminalEnd(key: string): TerminalEnd | null {
  const { error = null, exitCode = null } = sessions.get(key) ?? {};
  if (error !== null) return { error };
  return exitCode === null ? null : { exitCode };
}

/** Whether its program runs, or is about to. */
export const isTerminalRunning = (key: string): boolean => hasTerminalSession(key) && !terminalEnd(key);

/** An agent at work draws every second, and one that waits for its user draws nothing. */
const SILENT_AFTER_MS = 300_000;
export const isTerminalSilent = (key: string): boolean =>
  isTerminalRunning(key) && performance.now() - sessions.get(key)!.drewAt >= SILENT_AFTER_MS;

/** The key of the terminal in which this process runs. */
export const terminalOfProcess = (pid: number): string | undefined =>
  [...sessions.keys()].find(key => sessions.get(key)!.pid === pid && isTerminalRunning(key));
