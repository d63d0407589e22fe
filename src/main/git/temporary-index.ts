// A separate index, in which git can stage and refresh without changing or locking the user's.
import { copyFile, stat, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { withTemporaryFolder } from '../../system/temporary-folder.js';
import { git } from './run.js';

/** The environment that makes git use the temporary index. */
export type IndexEnvironment = { GIT_INDEX_FILE: string };

export const withEmptyIndex = <T>(work: (env: IndexEnvironment) => Promise<T>): Promise<T> =>
  withTemporaryFolder(tmpdir(), 'index', folder => work({ GIT_INDEX_FILE: join(folder, 'index') }));

/** Begins with a copy of the user's index. Its list of sizes and times saves git from reading unchanged files. */
export const withIndexCopy = <T>(root: string, work: (env: IndexEnvironment) => Promise<T>): Promise<T> =>
  withEmptyIndex(async env => {
    const original = resolve(root, await git(root, ['rev-parse', '--git-path', 'index']));
    const written = await stat(original).catch(() => null);
    if (written) {
      await copyFile(original, env.GIT_INDEX_FILE);
      // Git reads files again that are as new as the index. If the copy were newer, git could miss a change to such a file.
      const seconds = Math.floor(written.mtimeMs / 1000);
      await utimes(env.GIT_INDEX_FILE, seconds, seconds);
    }
    return work(env);
  });
