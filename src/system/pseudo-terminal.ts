// Runs a program in a pseudo-terminal. No output is lost at its end, and nothing in its foreground outlives it.
import { closeSync, constants, openSync } from 'node:fs';
import type { ReadStream } from 'node:tty';
import type { IPty } from '@lydell/node-pty';
import type { Command } from './command.js';
import { processGroups, sendSignal } from './process-groups.js';
import { Signal, sleep } from './signal.js';
import { noteTerminalHandle, withoutDescriptorGaps } from './terminal-handles.js';

/** The time that a program has after the hang-up to save its work. The app waits for it when it quits. */
const HANG_UP_GRACE_MS = 1500;
const WATCH_MS = 20;
/** When a signal has ended a program, shells report this plus the signal's number as its exit code. */
const SIGNAL_EXIT_BASE = 128;
const IS_WINDOWS = process.platform === 'win32';

export interface PseudoTerminalOptions extends Command {
  cwd: string;
  /** The whole environment. */
  env: Record<string, string | undefined>;
  cols: number;
  rows: number;
}

/** Loads the native library. The returned function is synchronous, so its caller can return before the first output arrives. */
export async function loadPseudoTerminals(): Promise<(options: PseudoTerminalOptions) => PseudoTerminal> {
  const { spawn } = await import('@lydell/node-pty');
  return ({ file, args, verbatim, ...options }) =>
    new PseudoTerminal(
      withoutDescriptorGaps(() => spawn(file, verbatim ? args.join(' ') : args, { name: 'xterm-256color', ...options })),
    );
}

/** Keeps the program's side of the terminal open. If nobody did, the last output of a short program would be lost. */
function holdOpen(pty: IPty): () => void {
  if (IS_WINDOWS) return () => {};
  try {
    const descriptor = openSync((pty as IPty & { ptsName: string }).ptsName, constants.O_RDWR | constants.O_NOCTTY);
    return () => closeSync(descriptor);
  } catch {
    return () => {}; // the program runs without this too
  }
}

/** After this long without output, all has been read. */
const SILENCE_MS = 50;
/** More than the system buffers. Output after that comes from a program that is still running in the background. */
const REST_BYTES = 65_536;
/** A program in the background may write a little now and then for ever, so there is a last check. */
const MAX_LOOKS = 20;

/**
 * Keeps the library from closing the terminal while output arrives. By itself, it closes 200 ms after the end of the program, and
 * on a busy machine loses the rest. `setImmediate` lets the event loop read before each check, however late the timer is.
 */
function readToEnd(pty: IPty): void {
  if (IS_WINDOWS) return;
  const { _socket: socket } = pty as IPty & { _socket: ReadStream };
  const close = socket.destroy.bind(socket);
  socket.destroy = error => {
    const end = socket.bytesRead + REST_BYTES;
    const closeAfterSilence = (bytesBefore: number, looks: number) => {
      const { bytesRead } = socket;
      if (bytesRead === bytesBefore || bytesRead > end || looks === MAX_LOOKS) return void close(error);
      setTimeout(() => setImmediate(closeAfterSilence, bytesRead, looks + 1), SILENCE_MS);
    };
    closeAfterSilence(-1, 0);
    return socket;
  };
}

export class PseudoTerminal {
  readonly #pty: IPty;
  readonly #data = new Signal<[text: string]>();
  readonly #exit = new Signal<[exitCode: number]>();
  #exited = false;
  /** Set while the output is paused. */
  #watch: NodeJS.Timeout | undefined;
  onData = this.#data.on;
  /** Called after the last output. */
  onExit = this.#exit.on;

  constructor(pty: IPty) {
    this.#pty = pty;
    const release = holdOpen(pty);
    readToEnd(pty);
    const forget = noteTerminalHandle((pty as IPty & { fd: number }).fd);
    pty.onData(text => this.#data.emit(text));
    pty.onExit(({ exitCode, signal }) => {
      this.#exited = true;
      clearInterval(this.#watch);
      release();
      forget();
      this.#exit.emit(signal ? SIGNAL_EXIT_BASE + signal : exitCode);
    });
  }

  get pid(): number {
    return this.#pty.pid;
  }

  get alive(): boolean {
    return !this.#exited && sendSignal(this.pid, 0);
  }

  /** The name or path of the program in the foreground. */
  get foregroundProgram(): string {
    return this.#pty.process;
  }

  write(data: string | Buffer): void {
    this.#pty.write(data);
  }

  resize(cols: number, rows: number): void {
    try {
      this.#pty.resize(cols, rows);
    } catch {
      // The program has just ended.
    }
  }

  /** Makes the program wait at its next output. Ends by itself when the program ends, since the library closes soon after. */
  pause(): void {
    if (this.#watch || !this.alive) return;
    this.#pty.pause();
    this.#watch = setInterval(() => this.alive || this.resume(), WATCH_MS);
  }

  resume(): void {
    if (!this.#watch) return;
    clearInterval(this.#watch);
    this.#watch = undefined;
    this.#pty.resume();
  }

  /** Hangs up, and after a short wait kills what is still in the foreground. Programs that the user has detached stay. Never fails. */
  async kill(): Promise<void> {
    this.resume();
    if (!this.alive) return;
    if (IS_WINDOWS) return this.#closeConsole();
    // Asked before the hang-up: once the shell has ended, the foreground program cannot be found.
    const { foreground = this.pid } = (await processGroups(this.pid)) ?? {};
    let groups = [...new Set([this.pid, foreground])];
    this.#pty.kill('SIGHUP');
    if (foreground !== this.pid) sendSignal(-foreground, 'SIGHUP');
    for (const end = performance.now() + HANG_UP_GRACE_MS; groups.length > 0 && performance.now() < end;) {
      await sleep(WATCH_MS);
      groups = groups.filter(group => sendSignal(-group, 0));
    }
    // A shell that ignores the hang-up may have started its next command.
    const latest = this.alive ? await processGroups(this.pid) : undefined;
    for (const group of [...groups, ...(latest ? [latest.foreground] : [])]) sendSignal(-group, 'SIGKILL');
  }

  #closeConsole(): void {
    try {
      this.#pty.kill();
    } catch {
      // The program has just ended.
    }
  }
}
