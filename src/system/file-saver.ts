// Saves files that have to reach the disk even if it is full for a while: what fails is kept, and tried again.
import { mkdirSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { Signal } from './signal.js';
import { writeWhole } from './write-file.js';

const RETRY_MS = 5000;

const whyNotSaved = ({ code, message }: NodeJS.ErrnoException) =>
  code === 'ENOSPC' || code === 'EDQUOT' ? 'The disk is full.' : `A file cannot be written (${code ?? message}).`;

export type FileSaver = ReturnType<typeof createFileSaver>;

export function createFileSaver() {
  const unsaved = new Map<string, string | null>();
  const failed = new Signal<[sentence: string]>();
  const caughtUp = new Signal();
  /** Runs from the first failure until everything is saved. */
  let retrying: NodeJS.Timeout | undefined;

  function write(path: string, text: string | null): void {
    try {
      if (text === null) rmSync(path, { force: true });
      else {
        mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
        writeWhole(path, text);
      }
      unsaved.delete(path);
    } catch (e) {
      if (!unsaved.has(path)) console.warn(`[files] could not save ${path}`, e);
      unsaved.set(path, text);
      retrying ??= setInterval(retry, RETRY_MS).unref();
      failed.emit(whyNotSaved(e as NodeJS.ErrnoException));
    }
  }

  function retry(): void {
    for (const [path, text] of unsaved) write(path, text);
    if (!retrying || unsaved.size > 0) return;
    clearInterval(retrying);
    retrying = undefined;
    caughtUp.emit();
  }

  return {
    /** Writes at once and never fails. Null removes the file. */
    save: write,
    /** Tries now what has failed; for the app's end. */
    retry,
    /** Told at each attempt that fails. */
    onFailed: failed.on,
    onCaughtUp: caughtUp.on,
  };
}
