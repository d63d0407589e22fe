// Saves files that have to reach the disk even if it is full for a while: what fails is kept, and tried again.
import { mkdirSync, rmSync } from 'node:fs';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { Signal } from './signal.js';
import { writeWhole, writeWholeAsync } from './write-file.js';

const RETRY_MS = 5000;
const FOLDER = { recursive: true, mode: 0o700 };

const whyNotSaved = ({ code, message }: NodeJS.ErrnoException) =>
  code === 'ENOSPC' || code === 'EDQUOT' ? 'The disk is full.' : `A file cannot be written (${code ?? message}).`;

function write(path: string, text: string | null): void {
  if (text === null) return rmSync(path, { force: true });
  mkdirSync(dirname(path), FOLDER);
  writeWhole(path, text);
}

async function writeAsync(path: string, text: string | null): Promise<void> {
  if (text === null) return rm(path, { force: true });
  const bytes = Buffer.from(text);
  if ((await readFile(path).catch(() => null))?.equals(bytes)) return;
  await mkdir(dirname(path), FOLDER);
  await writeWholeAsync(path, bytes);
}

export type FileSaver = ReturnType<typeof createFileSaver>;

export function createFileSaver() {
  /** The newest text of each file that the disk has not taken yet; null for a file that has to go. */
  const unsaved = new Map<string, string | null>();
  /** The files that are being written in the background, where a newer text waits for its turn. */
  const inBackground = new Set<string>();
  const failed = new Signal<[sentence: string]>();
  const caughtUp = new Signal();
  /** Runs from the first failure until everything is saved. */
  let retrying: NodeJS.Timeout | undefined;

  function noteSaved(path: string): void {
    unsaved.delete(path);
    if (!retrying || unsaved.size > 0) return;
    clearInterval(retrying);
    retrying = undefined;
    caughtUp.emit();
  }

  function noteFailure(path: string, e: unknown): void {
    if (!retrying) console.warn(`[files] could not save ${path}`, e);
    retrying ??= setInterval(retry, RETRY_MS).unref();
    failed.emit(whyNotSaved(e as NodeJS.ErrnoException));
  }

  function saveNow(path: string, text: string | null): void {
    try {
      write(path, text);
      noteSaved(path);
    } catch (e) {
      unsaved.set(path, text);
      noteFailure(path, e);
    }
  }

  async function saveInBackground(path: string, text: string | null): Promise<void> {
    unsaved.set(path, text);
    if (inBackground.has(path)) return;
    inBackground.add(path);
    try {
      for (let next = unsaved.get(path); next !== undefined; next = unsaved.get(path)) {
        await writeAsync(path, next);
        if (unsaved.get(path) === next) noteSaved(path);
      }
    } catch (e) {
      noteFailure(path, e);
    }
    inBackground.delete(path);
  }

  function retry(): void {
    for (const [path, text] of unsaved) void saveInBackground(path, text);
  }

  return {
    /** Writes at once and never fails. Null removes the file. */
    save(path: string, text: string | null): void {
      if (inBackground.has(path)) unsaved.set(path, text);
      else saveNow(path, text);
    },
    /** As `save`, for large files, whose writing would hold up the app. */
    saveInBackground,
    /** Writes at once what is still missing on the disk; for the app's end. */
    finish(): void {
      for (const [path, text] of unsaved) saveNow(path, text);
    },
    /** Told at each attempt that fails. */
    onFailed: failed.on,
    onCaughtUp: caughtUp.on,
  };
}
