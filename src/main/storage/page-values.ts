// What the page keeps from one start to the next: its tabs, chats, drafts, inbox and choices, each with its own key. The page
// gets all of it before its own scripts run, and sends each change at once.
import { closeSync, openSync, rmSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { createRequire } from 'node:module';
import type * as Sqlite from '@photostructure/sqlite';
import { sentenceOf } from '../../contract/channel.js';
import type { ValueChanges } from '../../contract/storage.js';
import type { FileSaver } from '../../system/file-saver.js';
import { putAside } from '../../system/put-aside.js';

/** A power cut loses at most the changes of this time. */
const SYNC_DELAY_MS = 500;
/** How long the database may be locked by another run of the app that is still ending. */
const OTHER_RUN_MS = 10_000;
/** With this lock, SQLite needs no second file (`-shm`), which would be for sharing the database with other programs. */
const SETUP = `
  PRAGMA locking_mode = EXCLUSIVE;
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = NORMAL;
  CREATE TABLE IF NOT EXISTS page_values (key TEXT NOT NULL UNIQUE, value TEXT NOT NULL)`;

const require = createRequire(import.meta.url);
const logOf = (file: string) => `${file}-wal`;

function connect(file: string): Sqlite.DatabaseSyncInstance {
  const { DatabaseSync } = require('@photostructure/sqlite') as typeof Sqlite; // native, so it loads on first use
  closeSync(openSync(file, 'a', 0o600)); // otherwise SQLite would create a file that other users can read
  const database = new DatabaseSync(file, { timeout: OTHER_RUN_MS });
  try {
    database.exec(SETUP);
    return database;
  } catch (e) {
    database.close();
    throw e;
  }
}

/** All SQLite errors have the same `code`. An error while rows are read has no name. */
const nameOf = (error: unknown) => (error as { sqliteCodeName?: string }).sqliteCodeName;
const isDamage = (error: unknown): boolean =>
  (error as NodeJS.ErrnoException).code === 'ERR_SQLITE_ERROR' &&
  [undefined, 'SQLITE_CORRUPT', 'SQLITE_NOTADB'].includes(nameOf(error));

export type PageValues = ReturnType<typeof openPageValues>;

export function openPageValues(file: string, saver: FileSaver) {
  /** In the same order as in the table, with the last change at the end. */
  const values = new Map<string, string>();
  let unsaved = new Map<string, string | null>();
  let database: Sqlite.DatabaseSyncInstance | undefined;
  let syncing: NodeJS.Timeout | undefined;

  function read(): void {
    database = connect(file);
    for (const { key, value } of database.prepare('SELECT key, value FROM page_values ORDER BY rowid').iterate())
      values.set(String(key), String(value));
  }

  /** Writes everything that could be read to a new file. */
  function startAnew(fault: unknown): void {
    database?.close();
    database = undefined;
    console.warn(`[page-values] the file cannot be read to its end. It is now ${putAside(file)}`, fault);
    rmSync(logOf(file), { force: true }); // otherwise its changes would get into the new file
    unsaved = new Map(values);
    saver.keepTrying(file, write);
  }

  function write(): void {
    try {
      database ??= connect(file);
      database.exec('BEGIN');
      const put = database.prepare('INSERT OR REPLACE INTO page_values VALUES (?, ?)');
      const remove = database.prepare('DELETE FROM page_values WHERE key = ?');
      for (const [key, value] of unsaved) {
        if (value === null) remove.run(key);
        else put.run(key, value);
      }
      database.exec('COMMIT');
    } catch (e) {
      if (database?.isTransaction) database.exec('ROLLBACK');
      if (isDamage(e)) return startAnew(e);
      throw nameOf(e) === 'SQLITE_FULL' ? Object.assign(e as Error, { code: 'ENOSPC' }) : e; // the file saver's code for a full disk
    }
    unsaved.clear();
    syncing ??= setTimeout(() => void sync(), SYNC_DELAY_MS).unref();
  }

  async function sync(): Promise<void> {
    syncing = undefined;
    try {
      const log = await open(logOf(file), 'r+');
      await log.datasync().finally(() => log.close());
    } catch (e) {
      console.warn('[page-values] the disk has not confirmed the latest changes', e);
    }
  }

  try {
    read();
  } catch (fault) {
    if (!isDamage(fault)) throw new Error(`${file} cannot be opened: ${sentenceOf(fault)}`, { cause: fault });
    startAnew(fault);
  }

  return {
    /** The changes of one call are stored completely or not at all. */
    save(changes: ValueChanges): void {
      for (const [key, value] of Object.entries(changes)) {
        for (const map of [values, unsaved]) map.delete(key);
        unsaved.set(key, value);
        if (value !== null) values.set(key, value);
      }
      saver.keepTrying(file, write);
    },
    /** The script that gives a page its values. */
    script: () => `qvStored = Object.fromEntries(${JSON.stringify([...values])})`,
  };
}
