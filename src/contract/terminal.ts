import { message, push, record, request } from './channel.js';

/** The start of a terminal: a known tool, never a command line. */
export interface TerminalRequest {
  toolId: string;
  /** Absolute. */
  cwd?: string | undefined;
  /** For an agent that takes one. */
  prompt?: string | undefined;
  /** Of a workspace tool that runs in a terminal. */
  session?: string | undefined;
  taskUniqId?: string | undefined;
  taskId?: number | undefined;
  /** An agent's own session to go on with; `fork` leaves that one as it is. */
  resume?: { id: string; fork: boolean } | undefined;
  model?: string | undefined;
  spinoffRef?: string | undefined;
  /** The agent may use its tools without asking. */
  autoApprove?: boolean | undefined;
  /** The agent starts by itself, and nobody may be looking. */
  unasked?: boolean | undefined;
  account?: string | undefined;
  cols?: number | undefined;
  rows?: number | undefined;
}

/** The shell of a tab that names none. Off Windows it stands for the first shell that is installed. */
export const DEFAULT_SHELL_ID = 'powershell';

export interface CreatedTerminal {
  id: number;
  /** The process of its program. */
  pid: number;
  name: string;
  /** Where it really started. */
  cwd: string;
  /** Tells the user what the agent has to do without. */
  notice?: string | undefined;
}

export const terminal = {
  create: request('term:create', record).as<(request: TerminalRequest) => CreatedTerminal>(),
  /** With `binary`, each character is one byte: the oldest form of mouse reports is not UTF-8. */
  write: message('term:write').as<(id: number, data: string, binary?: boolean) => void>(),
  resize: message('term:resize').as<(id: number, cols: number, rows: number) => void>(),
  /** The page has parsed this many more characters of the output. A terminal pauses while too many are outstanding. */
  parsed: message('term:parsed').as<(id: number, chars: number) => void>(),
  kill: message('term:kill').as<(id: number) => void>(),
  onData: push('term:data').of<{ id: number; data: string }>(),
  onExit: push('term:exit').of<{ id: number; exitCode: number }>(),
};
