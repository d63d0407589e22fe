// The files of an index and what they are on the disk.
import { lstatSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { splitAtZeros } from '../run.js';
import type { IndexEnvironment } from '../temporary-index.js';
import { LITERAL_PATHSPECS, checkpointGit } from './run.js';
import type { Target } from './target.js';

const FILES_IN_A_TURN = 1000;
const PERMISSIONS = 0o777;

/** Little is kept of each file, as a repository may have very many. */
export interface FileOnDisk {
  path: string;
  isLink: boolean;
  size: number;
  permissions: number;
}

interface Found {
  /** Those of the paths that are files or links. */
  files: FileOnDisk[];
  /** Those where a folder stands now, or a file where a folder above them was. */
  replaced: string[];
}

/** Asks for one path after the other, as so many questions at once take ten times as long. */
export async function findOnDisk(top: string, paths: string[]): Promise<Found> {
  const [files, replaced]: [FileOnDisk[], string[]] = [[], []];
  for (const [at, path] of paths.entries()) {
    if (at % FILES_IN_A_TURN === FILES_IN_A_TURN - 1) await nextTurn(); // the windows have to stay responsive
    try {
      const stats = lstatSync(`${top}/${path}`, { throwIfNoEntry: false });
      if (!stats) continue;
      const isLink = stats.isSymbolicLink();
      if (isLink || stats.isFile()) files.push({ path, isLink, size: stats.size, permissions: stats.mode & PERMISSIONS });
      else replaced.push(path);
    } catch {
      replaced.push(path);
    }
  }
  return { files, replaced };
}

export interface IndexedFile extends FileOnDisk {
  /** Git's id of the content. */
  id: string;
  /** Of that content, which a filter or the rules for line ends can make differ from the file. */
  contentSize: number;
}

/** The regular files of the target that are in the index and on the disk, or those of them that are wanted. */
export async function indexedFiles(
  { top, pathspec }: Target,
  index: IndexEnvironment,
  wanted?: ReadonlySet<string>,
): Promise<IndexedFile[]> {
  const args = ['ls-files', '--stage', '-z', '--', pathspec];
  const ids = new Map<string, string>();
  for (const entry of splitAtZeros(await checkpointGit(top, args, { env: { ...index, ...LITERAL_PATHSPECS } }))) {
    const tab = entry.indexOf('\t');
    const path = entry.slice(tab + 1);
    if (!wanted || wanted.has(path)) ids.set(path, entry.slice(entry.indexOf(' ') + 1, tab - 2)); // "MODE ID STAGE"
  }
  const files = (await findOnDisk(top, [...ids.keys()])).files.filter(file => !file.isLink);
  const input = files.map(({ path }) => `${ids.get(path)}\n`).join('');
  const sizes = (await checkpointGit(top, ['cat-file', '--buffer', '--batch-check=%(objectsize)'], { input })).split('\n');
  return files.map((file, at) => ({ ...file, id: ids.get(file.path)!, contentSize: Number(sizes[at]) }));
}
