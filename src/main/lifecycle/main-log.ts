// The crash log, with an entry for each unexpected event. An error's stack takes several lines.
import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';

const MAIN_LOG_FILE = 'main.log';
const MAIN_LOG_ROTATED_FILE = 'main.log.old';
const MAIN_LOG_MAX_BYTES = 1024 * 1024;

export type WriteMainLog = (label: string, detail: string) => void;

/** Leaves out the fields of an error, which may contain a password. */
export const describeError = (e: unknown) => (e instanceof Error ? (e.stack ?? e.message) : String(e));

export const openMainLog =
  (folder: string): WriteMainLog =>
  (label, detail) => {
    try {
      mkdirSync(folder, { recursive: true });
      const file = join(folder, MAIN_LOG_FILE);
      if ((statSync(file, { throwIfNoEntry: false })?.size ?? 0) > MAIN_LOG_MAX_BYTES)
        renameSync(file, join(folder, MAIN_LOG_ROTATED_FILE));
      appendFileSync(file, `${new Date().toISOString()} [${label}] ${detail}\n`);
    } catch (e) {
      console.warn('[log] could not write the main log', e);
    }
  };
