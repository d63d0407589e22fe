import { message, push, record, request } from './channel.js';

/** Starts a terminal with a known tool, never with a command line. */
export interface TerminalRequest {
  toolId: string;
  /** Absolute. */
  cwd?: string | undefined;
  /** The first prompt, for an agent that takes one. */
  prompt?: string | undefined;
  /** The session of a workspace tool that runs in a terminal. */
  session?: string | undefined;
  taskUniqId?: string | undefined;
  taskId?: number | undefined;
  /** An agent's own session to continue. With `fork`, the agent continues a copy of it. */
  resume?: { id: string; fork: boolean } | undefined;
  model?: string | undefined;
  spinoffRef?: string | undefined;
  /** The agent may use its tools without asking. */
  autoApprove?: boolean | undefined;
  /** The agent starts without the user's request, so nobody may be looking. */
  unasked?: boolean | undefined;
  account?: string | undefined;
  cols?: number | undefined;
  rows?: number | undefined;
}

/** The shell of a tab that names none. Off Windows it stands for the first shell that is installed. */
export const DEFAULT_SHELL_ID = 'powershell';

export interface CreatedTerminal {
  id: number;
  /** The id of the program's process. */
  pid: number;
  name: string;
  /** The folder in which it was really started. */
  cwd: string;
  /** Tells the user what the agent will be missing. */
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
