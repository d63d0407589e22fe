// Folders of the app in the system's temporary folder. They hold what only the user may see, so none outlives the app for long.
import { lstatSync, mkdtempSync, readdirSync, rmSync, type Stats } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';

/** How the names begin, by what the folder is for. */
const PREFIXES = { index: 'qv-checkpoint-', recording: 'qv-voice-' };
/** No work in such a folder takes this long, so one that is older belongs to an app that was killed. */
const LEFT_AFTER_MS = 60 * 60 * 1000;

const inUse = new Set<string>();
process.once('exit', () => inUse.forEach(removeOwnFolder));

/**
 * All users of the machine may write to the temporary folder. While a folder of theirs is being emptied, they could put a link to
 * this user's files in the place of a part of it; and what lies there would be theirs.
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
    // What stays is tried again in a later run.
  }
}

export function removeOwnFolder(path: string): void {
  ignoringFailure(() => {
    // A program that is being stopped may still write there.
    if (ownFolder(path)) rmSync(path, { recursive: true, maxRetries: 3 });
  });
}

/** Removes the app's own folders with such a name that have not changed since then. */
export function removeOldFolders(parent: string, prefix: string, unchangedSince: number): void {
  ignoringFailure(() => {
    const paths = readdirSync(parent).flatMap(name => (name.startsWith(prefix) ? join(parent, name) : []));
    for (const path of paths) {
      const found = ownFolder(path);
      if (found && found.mtimeMs < unchangedSince) removeOwnFolder(path);
    }
  });
}

/** For the start of the app. */
export function removeLeftFolders(parent: string, now: number): void {
  for (const prefix of Object.values(PREFIXES)) removeOldFolders(parent, prefix, now - LEFT_AFTER_MS);
}

/** The folder is there until the work has ended, or the app. */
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
