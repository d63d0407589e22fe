import { existsSync } from 'node:fs';
import { readDatabase, type Query } from '../../../system/sqlite.js';
import { warn } from '../warn.js';
import { statsOf } from './files.js';

/** Null if the database is missing, locked, damaged or of another format. */
export function withDatabase<T>(path: string, work: (query: Query) => T): T | null {
  if (!existsSync(path)) return null;
  try {
    return readDatabase(path, work);
  } catch (e) {
    warn(`could not read ${path}`, e);
    return null;
  }
}

/** When a database last changed; 0 if there is none. An empty write-ahead log is ignored, since reading creates one. */
export function databaseMtime(path: string): number {
  const log = statsOf(`${path}-wal`);
  return Math.max(statsOf(path)?.mtimeMs ?? 0, log?.size ? log.mtimeMs : 0);
}
