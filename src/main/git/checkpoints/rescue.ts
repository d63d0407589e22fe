// Restoring a path destroys what stands in its way. A snapshot lacks some of that, such as files that are ignored by now.
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { parentsOf } from '../parents-of.js';
import { splitAtZeros } from '../run.js';
import type { IndexEnvironment } from '../temporary-index.js';
import { checkpointGit } from './run.js';
import { GITLINK_MODE, recordFiles } from './snapshot.js';

interface Held {
  /** Files and links whose present content the index has. */
  files: Set<string>;
  repositories: Set<string>;
}

async function heldBy(top: string, index: IndexEnvironment): Promise<Held> {
  const held: Held = { files: new Set(), repositories: new Set() };
  const listing = await checkpointGit(top, ['ls-files', '-v', '--stage', '-z'], { env: index });
  for (const entry of splitAtZeros(listing)) {
    const [tag, mode] = entry.split(' ', 2);
    const path = entry.slice(entry.indexOf('\t') + 1);
    if (mode === GITLINK_MODE) held.repositories.add(path);
    // The other tags are those of assume-unchanged and skip-worktree, whose files git has not looked at.
    else if (tag === 'H') held.files.add(path);
  }
  return held;
}

async function holdsAllOf(top: string, folder: string, held: Held): Promise<boolean> {
  for (const entry of await readdir(join(top, folder), { withFileTypes: true })) {
    const path = `${folder}/${entry.name}`;
    if (!(entry.isDirectory() ? await holdsAllOf(top, path, held) : held.files.has(path))) return false;
  }
  return true;
}

const refusal = (what: string) => new Error(`Nothing was reverted, because ${what}.`);

/** The file or link that restoring the path would replace: the path itself, or one that stands where a folder of it was. */
async function fileInTheWay(top: string, path: string, held: Held): Promise<string | null> {
  for (const step of [...parentsOf(path), path]) {
    if (held.repositories.has(step)) throw refusal(`${step} is a git repository of its own now`);
    const stats = await lstat(join(top, step)).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error;
    });
    if (!stats) return null;
    if (stats.isFile() || stats.isSymbolicLink()) return step;
    if (!stats.isDirectory()) throw refusal(`${step} is no longer a file`);
  }
  if (await holdsAllOf(top, path, held)) return null;
  throw refusal(`${path} is a folder now and holds ignored files or a repository, which a checkpoint cannot bring back`);
}

/**
 * Adds to the snapshot's index every file that restoring the paths would destroy, or fails where that cannot be done. Answers
 * whether there was any.
 */
export async function rescueWhatIsInTheWay(top: string, index: IndexEnvironment, paths: string[]): Promise<boolean> {
  const held = await heldBy(top, index);
  const endangered = new Set<string>();
  for (const path of paths) {
    const file = await fileInTheWay(top, path, held);
    if (file !== null && !held.files.has(file)) endangered.add(file);
  }
  await recordFiles(top, index, [...endangered]);
  return endangered.size > 0;
}
