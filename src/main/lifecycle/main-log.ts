// The crash log: one line for each event that should not have happened.
import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { cut } from '../../contract/text.js';

const MAIN_LOG_FILE = 'main.log';
const MAIN_LOG_ROTATED_FILE = 'main.log.old';
const MAIN_LOG_MAX_BYTES = 1024 * 1024;
const WRITE_FAILED = '[log] could not write the main log';
/** With these two, the warnings of one run cannot push the crashes out of the log. */
const MAX_PRINTED_LINES = 200;
const MAX_PRINTED_CHARS = 2000;

export type WriteMainLog = (label: string, detail: string) => void;

/** Without the fields of an error, which can hold a password. */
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
      console.warn(WRITE_FAILED, e);
    }
  };

/**
 * From now on, what the main process prints as a warning or an error is written down too: an app that the desktop has started
 * has no terminal. What only differs in its numbers from an earlier line counts as the same, and is written once.
 */
export function logPrinted(writeMainLog: WriteMainLog): void {
  const written = new Set<string>();
  for (const [method, label] of [
    ['warn', 'warning'],
    ['error', 'error'],
  ] as const) {
    const print = console[method].bind(console);
    console[method] = (...said: unknown[]) => {
      print(...said);
      const text = cut(said.map(describeError).join(' '), MAX_PRINTED_CHARS);
      const kind = text.replace(/\d+/g, '0');
      if (said[0] === WRITE_FAILED || written.has(kind) || written.size >= MAX_PRINTED_LINES) return;
      written.add(kind);
      writeMainLog(label, text);
    };
  }
}
