// Saves files that must reach the disk even if it is full for a while, by trying again.
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { Signal } from './signal.js';
import { writeWhole } from './write-file.js';

const RETRY_MS = 5000;

const whyNotSaved = ({ code, message }: NodeJS.ErrnoException) =>
  code === 'ENOSPC' || code === 'EDQUOT' ? 'The disk is full.' : `A file cannot be written (${code ?? message}).`;

export type FileSaver = ReturnType<typeof createFileSaver>;

export function createFileSaver() {
  /** How to write each file that is not saved yet, by its path. */
  const unsaved = new Map<string, () => void>();
  const failed = new Signal<[sentence: string]>();
  const caughtUp = new Signal();
  /** Set from the first failure until everything is saved. */
  let retrying: NodeJS.Timeout | undefined;

  /** Calls `write` now, and again until it no longer throws. A later call for the same file replaces it. */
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
    /** Tries once more to write what is not saved yet, as the app ends. */
    finish: retry,
    /** Called at each attempt that fails. */
    onFailed: failed.on,
    onCaughtUp: caughtUp.on,
  };
}
