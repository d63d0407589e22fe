// The running terminals. They belong to the workbench's page: only that page can use them, and they end with it.
import type { Push } from '../../contract/channels.js';
import type { CreatedTerminal, TerminalRequest } from '../../contract/terminal.js';
import { loadPseudoTerminals, type PseudoTerminal } from '../../system/pseudo-terminal.js';
import { TERMINAL_VARIABLE } from '../bridge/info.js';
import { isBusy, programName } from './busy.js';
import { createOutputFlow, type OutputFlow } from './output-flow.js';
import { prepareStart, type StartOptions, type TerminalStart } from './terminal-start.js';

const DEFAULT_COLS = 120;
const MAX_COLS = 1000;
const DEFAULT_ROWS = 32;
const MAX_ROWS = 500;

/**
 * By this sequence, the Program Status Protocol, a program can tell its terminal what it is doing. Codex does so by default, and
 * reports its questions to the user nowhere else.
 */
const STATUS_REPORT = /\p{Cc}\]7501;state=(\w+)\W/gu;
/** Longer than the beginning of a report up to its state, as a report may arrive in two pieces. */
const REPORT_CHARS = 40;

export interface TerminalSummary {
  id: number;
  name: string;
}

interface TerminalRecord {
  pty: PseudoTerminal;
  output: OutputFlow;
  name: string;
  kind: TerminalStart['kind'];
  program: string;
  /** The id by which the terminal's agents identify themselves to the bridge. Undefined without a bridge. */
  bridgeId: string | undefined;
  lastOutput: string;
  /** The program has reported that it is waiting for the user. */
  waitsForUser: boolean;
}

function clampSize(value: unknown, fallback: number, max: number): number {
  const size = Math.floor(Number(value));
  return Number.isFinite(size) && size > 0 ? Math.min(size, max) : fallback;
}

function noteStatus(terminal: TerminalRecord, text: string): void {
  const output = terminal.lastOutput + text;
  const state = [...output.matchAll(STATUS_REPORT)].at(-1)?.[1];
  if (state) terminal.waitsForUser = state === 'blocked';
  terminal.lastOutput = output.slice(-REPORT_CHARS);
}

const sizeOf = (cols: unknown, rows: unknown) => ({
  cols: clampSize(cols, DEFAULT_COLS, MAX_COLS),
  rows: clampSize(rows, DEFAULT_ROWS, MAX_ROWS),
});

export interface TerminalsOptions extends StartOptions {
  push: Push;
  /** Links the session of an agent that has just started to its task. */
  hintLaunch: (toolId: string, cwd: string, taskRef?: string, spinoffRef?: string, pid?: number, resumes?: string) => void;
  /** The saved account to which a session belongs, since only that account can continue it, and the task for which it was started. */
  startOf: (toolId: string, sessionId: string) => Pick<TerminalRequest, 'account' | 'taskUniqId'>;
}

export type Terminals = ReturnType<typeof createTerminals>;

export function createTerminals({ push, hintLaunch, startOf, ...startOptions }: TerminalsOptions) {
  const terminals = new Map<number, TerminalRecord>();
  /** Terminals that are being killed but may still be running. */
  const ending = new Set<Promise<void>>();
  let nextId = 1;
  /** Increased whenever all terminals are killed, which also cancels the starts that are under way. */
  let generation = 0;

  async function createTerminal(request: TerminalRequest): Promise<CreatedTerminal> {
    const asked = generation;
    const { toolId, resume } = request;
    const before = resume && startOf(toolId, resume.id);
    const { account = before?.account, taskUniqId = before?.taskUniqId } = request;
    const [{ name, kind, notice, ...start }, spawn] = await Promise.all([
      prepareStart({ ...request, account, taskUniqId }, startOptions),
      loadPseudoTerminals(),
    ]);
    if (asked !== generation) throw new Error('The terminal was closed while it started.');

    // No `await` from here on: the page has to know the id before it gets the first output.
    const pty = spawn({ ...start, ...sizeOf(request.cols, request.rows) });
    const id = nextId++;
    const output = createOutputFlow({ send: data => push('term:data', { id, data }), source: pty });
    const [program, bridgeId] = [programName(start.file), start.env[TERMINAL_VARIABLE]];
    const record = { pty, output, name, kind, program, bridgeId, lastOutput: '', waitsForUser: false };
    terminals.set(id, record);
    pty.onData(text => {
      if (!terminals.has(id)) return; // the terminal was killed, so nobody reads its output
      output.add(text);
      noteStatus(record, text);
    });
    pty.onExit(exitCode => {
      if (terminals.delete(id)) output.flush();
      // If all terminals were killed, their page is ending too. If it got this message, it would close its panes for good.
      if (asked === generation) void push('term:exit', { id, exitCode });
    });
    const resumes = resume?.fork ? undefined : resume?.id;
    hintLaunch(toolId, start.cwd, taskUniqId, request.spinoffRef, pty.pid, resumes);
    return { id, pid: pty.pid, name, cwd: start.cwd, notice };
  }

  function killTerminal(id: number): void {
    const record = terminals.get(id);
    if (!record) return;
    terminals.delete(id);
    const killed = record.pty.kill().finally(() => ending.delete(killed));
    ending.add(killed);
  }

  return {
    createTerminal,
    killTerminal,
    writeTerminal: (id: number, data: unknown, binary = false): void =>
      terminals.get(id)?.pty.write(binary ? Buffer.from(String(data), 'latin1') : String(data)),
    acknowledgeOutput: (id: number, chars: unknown): void => terminals.get(id)?.output.acknowledge(Number(chars) || 0),

    resizeTerminal(id: number, cols: unknown, rows: unknown): void {
      const size = sizeOf(cols, rows);
      terminals.get(id)?.pty.resize(size.cols, size.rows);
    },

    /** All terminals count as closed at once. Resolves when the processes of all killed terminals have ended. */
    killAllTerminals: async (): Promise<void> => {
      generation++;
      for (const id of [...terminals.keys()]) killTerminal(id);
      await Promise.all(ending);
    },

    isTerminalOpen: (bridgeId: string): boolean => [...terminals.values()].some(terminal => terminal.bridgeId === bridgeId),

    waitsForUser: (pid: number): boolean =>
      [...terminals.values()].some(({ pty, waitsForUser }) => waitsForUser && pty.pid === pid),

    busyTerminals: async (): Promise<TerminalSummary[]> => {
      const all = [...terminals];
      const busy = await Promise.all(all.map(([, record]) => isBusy(record)));
      return all.filter((_, i) => busy[i]).map(([id, { name }]) => ({ id, name }));
    },
  };
}
