// The parts of a terminal that have to outlive its view: a view ends when its tab moves or a pane is arranged again.
import type { TerminalRequest } from '#contract/terminal.js';
import { sentenceOf } from '../api/sentence.js';
import { toast } from '../kit/toaster.js';
import { KeptOutput } from './kept-output.js';

/** Parsed output is acknowledged in batches. They are far smaller than what the main process allows to be outstanding. */
const ACKNOWLEDGE_CHARS = 32_768;

export interface TerminalSession {
  /** Null until the terminal has started, and after a failed start. */
  ptyId: number | null;
  /** The id of the program's process. */
  pid: number | null;
  /** What the user has typed before the program was there. The program gets it at once. */
  typed: string;
  /** The end of the output, which the next view replays. */
  buffer: KeptOutput;
  /** The number of parsed characters that were not reported to the main process yet. */
  unacknowledged: number;
  /** When the program last wrote something, by `performance.now()`. */
  drewAt: number;
  exitCode: number | null;
  /** Why the program did not start. */
  error: string | null;
  name: string | null;
  cwd: string | null;
  ready: Promise<TerminalSession>;
}

/** A listener has to call `parsed` when it has handled the data. If it falls behind, the program has to wait. */
export type TerminalEvent = { data: string; parsed: () => void } | { exitCode: number };

interface Listener {
  handleEvent: (event: TerminalEvent) => void;
  /** The number of characters that the listener has got, but not parsed yet. */
  behind: number;
}

/** By a tab's id, or "<tab id>::<pane>" for further panes. */
const terminals = new Map<string, TerminalSession>();
const listeners = new Map<string, Listener>();
let subscribed = false;

function acknowledge(terminal: TerminalSession | undefined, chars: number): void {
  if (!terminal || terminal.ptyId === null) return;
  terminal.unacknowledged += chars;
  if (terminal.unacknowledged < ACKNOWLEDGE_CHARS) return;
  window.qv.terminal.parsed(terminal.ptyId, terminal.unacknowledged);
  terminal.unacknowledged = 0;
}

/** Some agents make their window's title blink while they wait for the user. */
// oxlint-disable-next-line no-control-regex
const ONLY_TITLES = /^(\x1b\][^\x07\x1b]*(\x07|\x1b\\))*$/;

function takeOutput(key: string, terminal: TerminalSession, data: string): void {
  if (!ONLY_TITLES.test(data)) terminal.drewAt = performance.now();
  terminal.buffer.add(data);
  const listener = listeners.get(key);
  if (!listener) return acknowledge(terminal, data.length);
  listener.behind += data.length;
  listener.handleEvent({
    data,
    parsed() {
      if (listeners.get(key) !== listener) return;
      listener.behind -= data.length;
      acknowledge(terminal, data.length);
    },
  });
}

/** Counts the unparsed output of a removed listener as parsed. Otherwise the program would wait for ever. */
function removeListener(key: string): void {
  acknowledge(terminals.get(key), listeners.get(key)?.behind ?? 0);
  listeners.delete(key);
}

function subscribe(): void {
  if (subscribed) return;
  subscribed = true;
  window.qv.terminal.onData(({ id, data }) => {
    for (const [key, terminal] of terminals) if (terminal.ptyId === id) takeOutput(key, terminal, data);
  });
  window.qv.terminal.onExit(({ id, exitCode }) => {
    for (const [key, terminal] of terminals) {
      if (terminal.ptyId !== id) continue;
      terminal.exitCode = exitCode;
      listeners.get(key)?.handleEvent({ exitCode });
    }
  });
}

async function start(key: string, terminal: TerminalSession, request: TerminalRequest): Promise<TerminalSession> {
  try {
    const { id, pid, name, cwd, notice } = await window.qv.terminal.create(request);
    if (notice) toast.warning(notice);
    Object.assign(terminal, { ptyId: id, pid, name, cwd });
    // The terminal was closed while it was starting, so nobody could see or end this process.
    if (terminals.get(key) !== terminal) window.qv.terminal.kill(id);
    else if (terminal.typed) window.qv.terminal.write(id, terminal.typed);
  } catch (e) {
    terminal.error = sentenceOf(e);
  }
  return terminal;
}

/** False if `ensureTerminalSession` would start a process. */
export const hasTerminalSession = (key: string): boolean => terminals.get(key)?.error === null;

/** Returns the terminal for a key. It is started once, and again only after a failed start. Never rejects: check its `error`. */
export function ensureTerminalSession(key: string, request: TerminalRequest): Promise<TerminalSession> {
  subscribe();
  if (hasTerminalSession(key)) return terminals.get(key)!.ready;
  const terminal = {
    ptyId: null,
    pid: null,
    typed: '',
    buffer: new KeptOutput(),
    unacknowledged: 0,
    drewAt: performance.now(),
    exitCode: null,
    error: null,
    name: null,
    cwd: null,
  } as TerminalSession;
  terminals.set(key, terminal);
  terminal.ready = start(key, terminal, request);
  return terminal.ready;
}

/** There is one listener per key. The returned function removes only this one, not that of a newer view. */
export function onTerminalOutput(key: string, handleEvent: Listener['handleEvent']): () => void {
  const listener = { handleEvent, behind: 0 };
  removeListener(key);
  listeners.set(key, listener);
  return () => {
    if (listeners.get(key) === listener) removeListener(key);
  };
}

const ptyOf = (key: string) => terminals.get(key)?.ptyId ?? null;

export function writeTerminalSession(key: string, data: string): void {
  const terminal = terminals.get(key);
  if (!terminal) return;
  if (terminal.ptyId === null) terminal.typed += data;
  else window.qv.terminal.write(terminal.ptyId, data);
}

/** Sends bytes to the program, with one character for each byte. */
export function writeTerminalBytes(key: string, bytes: string): void {
  const id = ptyOf(key);
  if (id !== null) window.qv.terminal.write(id, bytes, true);
}

export function resizeTerminalSession(key: string, cols: number, rows: number): void {
  const terminal = terminals.get(key);
  if (!terminal || terminal.ptyId === null) return;
  terminal.buffer.size = { cols, rows };
  window.qv.terminal.resize(terminal.ptyId, cols, rows);
}

/** Ends the program, but keeps its output. */
export function endTerminalProgram(key: string): void {
  const id = ptyOf(key);
  if (id !== null) window.qv.terminal.kill(id);
}

export function killTerminalSession(key: string): void {
  endTerminalProgram(key);
  terminals.delete(key);
  listeners.delete(key);
}

/** The id of the tab that has the terminal in one of its panes. */
export const tabOfTerminal = (key: string): string => key.split('::', 1)[0]!;

/** Ends the programs in all panes of a tab. */
export function killTabTerminalSessions(tabId: string): void {
  for (const key of [...terminals.keys()]) if (tabOfTerminal(key) === tabId) killTerminalSession(key);
}

export type TerminalEnd = { error: string } | { exitCode: number };

/** How the terminal's program has ended, or why it did not start. Null before that, even if it was never started. */
export function terminalEnd(key: string): TerminalEnd | null {
  const { error = null, exitCode = null } = terminals.get(key) ?? {};
  if (error !== null) return { error };
  return exitCode === null ? null : { exitCode };
}

/** Whether the program is running or starting. */
export const isTerminalRunning = (key: string): boolean => hasTerminalSession(key) && !terminalEnd(key);

/** A working agent draws every second. One that waits for the user, or for a test in the background, draws nothing. */
const SILENT_AFTER_MS = 300_000;
export const isTerminalSilent = (key: string, after = SILENT_AFTER_MS): boolean =>
  isTerminalRunning(key) && performance.now() - terminals.get(key)!.drewAt >= after;

/** The key of the terminal in which this process is running. */
export const terminalOfProcess = (pid: number): string | undefined =>
  [...terminals.keys()].find(key => terminals.get(key)!.pid === pid && isTerminalRunning(key));
