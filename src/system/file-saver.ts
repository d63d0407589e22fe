// Saves what has to reach the disk even if it is full for a while: what fails is tried again.
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { Signal } from './signal.js';
import { writeWhole } from './write-file.js';

const RETRY_MS = 5000;

const whyNotSaved = ({ code, message }: NodeJS.ErrnoException) =>
  code === 'ENOSPC' || code === 'EDQUOT' ? 'The disk is full.' : `A file cannot be written (${code ?? message}).`;

export type FileSaver = ReturnType<typeof createFileSaver>;

export function createFileSaver() {
  /** By its path, how each file is written that the disk has not taken yet. */
  const unsaved = new Map<string, () => void>();
  const failed = new Signal<[sentence: string]>();
  const caughtUp = new Signal();
  /** Runs from the first failure until everything is saved. */
  let retrying: NodeJS.Timeout | undefined;

  /** Calls `write` at once, and again until it no longer throws. A newer one for the same file takes its place. */
  function keepTrying(path: string, write: () => void): void {
    try {
      write();
    } catch (e) {
      unsaved.set(path, write);
      if (!retrying) console.warn(`[files] could not save ${path}`, e);
      retrying ??= setInterval(retry, RETRY_MS).unref();
      failed.emit(whyNotSaved(e as NodeJS.ErrnoException));
      return;
    }
    unsaved.delete(path);
    if (!retrying || unsaved.size > 0) return;
    clearInterval(retrying);
    retrying = undefined;
    caughtUp.emit();
  }

  function retry(): void {
    for (const [path, write] of unsaved) keepTrying(path, write);
  }

  return {
    keepTrying,
    /** Replaces the whole file. */
    save: (path: string, text: string): void =>
      keepTrying(path, () => {
        mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
        writeWhole(path, text);
      }),
    /** Tries once more to write what is still missing on the disk; for the app's end. */
    finish: retry,
    /** Told at each attempt that fails. */
    onFailed: failed.on,
    onCaughtUp: caughtUp.on,
  };
}
