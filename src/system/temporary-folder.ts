// The app's own folders in the system's temporary folder. Their content is private, so none outlives the app for long.
import { lstatSync, mkdtempSync, readdirSync, rmSync, type Stats } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';

/** The beginnings of their names, by their use. */
const PREFIXES = { index: 'qv-checkpoint-', recording: 'qv-voice-' };
/** No work in such a folder takes this long, so an older one was left by an app that was killed. */
const LEFT_AFTER_MS = 60 * 60 * 1000;

const inUse = new Set<string>();
process.once('exit', () => inUse.forEach(removeOwnFolder));

/**
 * Returns null for a folder of another user. All users can write to the temporary folder. While the app empties a folder of
 * theirs, they could replace a part of it by a link to this user's files, which would then be deleted.
 */
export function ownFolder(path: string): Stats | null {
  const found = lstatSync(path, { throwIfNoEntry: false });
  const isOwn = found?.isDirectory() === true && found.uid === (process.getuid?.() ?? found.uid);
  return isOwn ? found : null;
}

function ignoringFailure(cleanUp: () => void): void {
  try {
    cleanUp();
  } catch {
    // A later run tries again.
  }
}

export function removeOwnFolder(path: string): void {
  ignoringFailure(() => {
    // A program that is being stopped may still write there.
    if (ownFolder(path)) rmSync(path, { recursive: true, maxRetries: 3 });
  });
}

/** Removes the app's folders with this beginning of their names that have not changed since that time. */
export function removeOldFolders(parent: string, prefix: string, unchangedSince: number): void {
  ignoringFailure(() => {
    const paths = readdirSync(parent).flatMap(name => (name.startsWith(prefix) ? join(parent, name) : []));
    for (const path of paths) {
      const found = ownFolder(path);
      if (found && found.mtimeMs < unchangedSince) removeOwnFolder(path);
    }
  });
}

/** Called at the start of the app. */
export function removeLeftFolders(parent: string, now: number): void {
  for (const prefix of Object.values(PREFIXES)) removeOldFolders(parent, prefix, now - LEFT_AFTER_MS);
}

/** Provides a folder until the work or the app has ended. */
export async function withTemporaryFolder<T>(
  parent: string,
  purpose: keyof typeof PREFIXES,
  work: (folder: string) => Promise<T>,
): Promise<T> {
  const folder = mkdtempSync(join(parent, PREFIXES[purpose]));
  inUse.add(folder);
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
    inUse.delete(folder);
  }
}
