// A program in a pseudo-terminal: no output is lost at its end, and nothing in its foreground outlives it.
import { closeSync, constants, openSync } from 'node:fs';
import type { ReadStream } from 'node:tty';
import type { IPty } from '@lydell/node-pty';
import type { Command } from './command.js';
import { processGroups, sendSignal } from './process-groups.js';
import { Signal, sleep } from './signal.js';
import { noteTerminalHandle, withoutDescriptorGaps } from './terminal-handles.js';

/** What a program has to save its work after the hang-up. The app waits for it when it quits. */
const HANG_UP_GRACE_MS = 1500;
const WATCH_MS = 20;
/** Shells report an end by signal as this plus the signal's number. */
const SIGNAL_EXIT_BASE = 128;
const IS_WINDOWS = process.platform === 'win32';

export interface PseudoTerminalOptions extends Command {
  cwd: string;
  /** The whole environment. */
  env: Record<string, string | undefined>;
  cols: number;
  rows: number;
}

/** Loads the native library. The start itself is synchronous, so a caller can answer before the first output comes. */
export async function loadPseudoTerminals(): Promise<(options: PseudoTerminalOptions) => PseudoTerminal> {
  const { spawn } = await import('@lydell/node-pty');
  return ({ file, args, verbatim, ...options }) =>
    new PseudoTerminal(
      withoutDescriptorGaps(() => spawn(file, verbatim ? args.join(' ') : args, { name: 'xterm-256color', ...options })),
    );
}

/** While nobody has the program's side open, reading fails and what a short program wrote last is lost. */
function holdOpen(pty: IPty): () => void {
  if (IS_WINDOWS) return () => {};
  try {
    const descriptor = openSync((pty as IPty & { ptsName: string }).ptsName, constants.O_RDWR | constants.O_NOCTTY);
    return () => closeSync(descriptor);
  } catch {
    return () => {}; // the program runs all the same
  }
}

/** After this long without output, everything has been read. */
const SILENCE_MS = 50;
/** More than the system keeps for a reader. What comes after that is from a program that was left in the background. */
const REST_BYTES = 65_536;
/** A program in the background may write little but for ever. A busy app reads at least 4 KB between two looks. */
const MAX_LOOKS = 20;

/**
 * The library closes its side 200 ms after the end of the program, read or not: on a busy machine the rest would be lost. So the
 * close waits until nothing more comes. However late the timer is, the event loop gets to read once more before the look.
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
  /** Runs while the output is paused. */
  #watch: NodeJS.Timeout | undefined;
  onData = this.#data.on;
  /** Comes after the last output. */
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

  /** Holds the program at its next write. Ends by itself with the program: the library closes 200 ms later, read or not. */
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

  /** Hangs up, and kills what is still in the foreground after a short grace. What the user detached stays. Never fails. */
  async kill(): Promise<void> {
    this.resume();
    if (!this.alive) return;
    if (IS_WINDOWS) return this.#closeConsole();
    // Asked before the hang-up: once the shell has gone, nobody knows what ran in front.
    const { foreground = this.pid } = (await processGroups(this.pid)) ?? {};
    let groups = [...new Set([this.pid, foreground])];
    this.#pty.kill('SIGHUP');
    if (foreground !== this.pid) sendSignal(-foreground, 'SIGHUP');
    for (const end = performance.now() + HANG_UP_GRACE_MS; groups.length > 0 && performance.now() < end;) {
      await sleep(WATCH_MS);
      groups = groups.filter(group => sendSignal(-group, 0));
    }
    // A shell that ignores the hang-up may have gone on to its next command.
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
