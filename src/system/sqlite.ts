// Reads the SQLite databases of other programs while they write to them.
import { createRequire } from 'node:module';
import type * as Sqlite from '@photostructure/sqlite';

export type Row = Record<string, unknown>;
/** Returns all rows of a statement with `?` parameters. */
export type Query = (sql: string, ...parameters: (string | number)[]) => Row[];

const require = createRequire(import.meta.url);

/** All queries of `work` see the same state of the database. Throws at once if it is locked, instead of waiting for a writer. */
export function readDatabase<T>(path: string, work: (query: Query) => T): T {
  const { DatabaseSync } = require('@photostructure/sqlite') as typeof Sqlite; // native, so it loads on first use
  const database = new DatabaseSync(path, { readOnly: true, timeout: 0 });
  const statements = new Map<string, ReturnType<typeof database.prepare>>();
  try {
    database.exec('BEGIN');
    return work((sql, ...parameters) => {
      const statement = statements.get(sql) ?? database.prepare(sql);
      statements.set(sql, statement);
      return statement.all(...parameters) as Row[];
    });
  } finally {
    // The connection stays open until its statements are garbage collected, and must hold no lock until then.
    if (database.isTransaction) database.exec('ROLLBACK');
    database.close();
  }
}
