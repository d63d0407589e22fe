// The running terminals. They belong to the workbench's page: only it reaches their channels, and they end when it does.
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
 * A program can tell its terminal what it is doing by this sequence, the Program Status Protocol. Codex does so by itself, and
 * writes its questions to the user nowhere else.
 */
const STATUS_REPORT = /\p{Cc}\]7501;state=(\w+)\W/gu;
/** More than a report up to the end of its state, which may come in two pieces. */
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
  /** By this id its agents tell the bridge in which terminal they run. Missing when they have no bridge. */
  bridgeId: string | undefined;
  lastOutput: string;
  /** Its program has reported that it can only go on once the user has done something. */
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
  /** The saved account under which a session ran, as only that one can go on with it, and the task for which it was started. */
  startOf: (toolId: string, sessionId: string) => Pick<TerminalRequest, 'account' | 'taskUniqId'>;
}

export type Terminals = ReturnType<typeof createTerminals>;

export function createTerminals({ push, hintLaunch, startOf, ...startOptions }: TerminalsOptions) {
  const sessions = new Map<number, TerminalRecord>();
  /** Kills whose grace is not over. */
  const ending = new Set<Promise<void>>();
  let nextId = 1;
  /** Grows whenever all terminals are killed, which also ends the starts that are under way. */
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

    // Nothing is awaited from here on: the page has to know the id before the first output reaches it.
    const pty = spawn({ ...start, ...sizeOf(request.cols, request.rows) });
    const id = nextId++;
    const output = createOutputFlow({ send: data => push('term:data', { id, data }), source: pty });
    const [program, bridgeId] = [programName(start.file), start.env[TERMINAL_VARIABLE]];
    const record = { pty, output, name, kind, program, bridgeId, lastOutput: '', waitsForUser: false };
    sessions.set(id, record);
    pty.onData(text => {
      if (!sessions.has(id)) return; // nobody reads or acknowledges what a killed program says
      output.add(text);
      noteStatus(record, text);
    });
    pty.onExit(exitCode => {
      if (sessions.delete(id)) output.flush();
      // All terminals are killed only when their page ends, too. Told of it, the page would close their panes for good.
      if (asked === generation) void push('term:exit', { id, exitCode });
    });
    const resumes = resume?.fork ? undefined : resume?.id;
    hintLaunch(toolId, start.cwd, taskUniqId, request.spinoffRef, pty.pid, resumes);
    return { id, pid: pty.pid, name, cwd: start.cwd, notice };
  }

  function killTerminal(id: number): void {
    const record = sessions.get(id);
    if (!record) return;
    sessions.delete(id);
    const killed = record.pty.kill().finally(() => ending.delete(killed));
    ending.add(killed);
  }

  return {
    createTerminal,
    killTerminal,
    writeTerminal: (id: number, data: unknown, binary = false): void =>
      sessions.get(id)?.pty.write(binary ? Buffer.from(String(data), 'latin1') : String(data)),
    acknowledgeOutput: (id: number, chars: unknown): void => sessions.get(id)?.output.acknowledge(Number(chars) || 0),

    resizeTerminal(id: number, cols: unknown, rows: unknown): void {
      const size = sizeOf(cols, rows);
      sessions.get(id)?.pty.resize(size.cols, size.rows);
    },

    /** All terminals count as gone at once. Settles when their processes have ended, and those of terminals killed before. */
    killAllTerminals: async (): Promise<void> => {
      generation++;
      for (const id of [...sessions.keys()]) killTerminal(id);
      await Promise.all(ending);
    },

    isTerminalOpen: (bridgeId: string): boolean => [...sessions.values()].some(terminal => terminal.bridgeId === bridgeId),

    waitsForUser: (pid: number): boolean =>
      [...sessions.values()].some(({ pty, waitsForUser }) => waitsForUser && pty.pid === pid),

    busyTerminals: async (): Promise<TerminalSummary[]> => {
      const all = [...sessions];
      const busy = await Promise.all(all.map(([, record]) => isBusy(record)));
      return all.filter((_, i) => busy[i]).map(([id, { name }]) => ({ id, name }));
    },
  };
}
