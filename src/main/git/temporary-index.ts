// An index of the app's own, so that git can stage and refresh without touching or locking the user's.
import { copyFile, stat, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { withTemporaryFolder } from '../../system/temporary-folder.js';
import { git } from './run.js';

/** The environment in which git uses the temporary index. */
export type IndexEnvironment = { GIT_INDEX_FILE: string };

export const withEmptyIndex = <T>(work: (env: IndexEnvironment) => Promise<T>): Promise<T> =>
  withTemporaryFolder(tmpdir(), 'index', folder => work({ GIT_INDEX_FILE: join(folder, 'index') }));

/** Starts from the user's index, whose record of sizes and times spares git from reading unchanged files. */
export const withIndexCopy = <T>(root: string, work: (env: IndexEnvironment) => Promise<T>): Promise<T> =>
  withEmptyIndex(async env => {
    const original = resolve(root, await git(root, ['rev-parse', '--git-path', 'index']));
    const written = await stat(original).catch(() => null);
    if (written) {
      await copyFile(original, env.GIT_INDEX_FILE);
      // Git distrusts its record of files that are as new as the index. With a newer copy it would miss such a file's edit.
      const seconds = Math.floor(written.mtimeMs / 1000);
      await utimes(env.GIT_INDEX_FILE, seconds, seconds);
    }
    return work(env);
  });
