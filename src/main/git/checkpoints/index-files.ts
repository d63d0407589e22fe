// The files of an index and what they are on the disk.
import { lstatSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { joinWithZeros, splitAtZeros } from '../run.js';
import type { IndexEnvironment } from '../temporary-index.js';
import { LITERAL_PATHSPECS, checkpointGit, timeFor } from './run.js';
import type { Target } from './target.js';

const FILES_IN_A_TURN = 1000;
const PERMISSIONS = 0o777;

/** Little is kept of each file, as a repository may have very many. */
export interface FileOnDisk {
  path: string;
  isLink: boolean;
  size: number;
  permissions: number;
  inode: number;
  /** When its content, its name or its permissions last changed. */
  changedAt: number;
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
      if (!isLink && !stats.isFile()) {
        replaced.push(path);
        continue;
      }
      const { size, mode, ino, ctimeMs } = stats;
      files.push({ path, isLink, size, permissions: mode & PERMISSIONS, inode: ino, changedAt: ctimeMs });
    } catch {
      replaced.push(path);
    }
  }
  return { files, replaced };
}

export async function updateIndex(top: string, index: IndexEnvironment, flags: string[], paths: string[]): Promise<void> {
  if (paths.length === 0) return;
  const options = { env: index, input: joinWithZeros(paths), timeLimit: timeFor(paths.length) };
  await checkpointGit(top, ['-c', 'core.safecrlf=false', 'update-index', ...flags, '-z', '--stdin'], options);
}

/** Puts in what git has already, without a look at the files. */
export async function enterContents(
  top: string,
  index: IndexEnvironment,
  entries: { mode: string; id: string; path: string }[],
): Promise<void> {
  if (entries.length === 0) return;
  const input = joinWithZeros(entries.map(({ mode, id, path }) => `${mode} ${id}\t${path}`));
  await checkpointGit(top, ['update-index', '-z', '--index-info'], { env: index, input, timeLimit: timeFor(entries.length) });
}

export interface IndexedFile extends FileOnDisk {
  mode: string;
  /** Git's id of the content. */
  id: string;
}

/** The regular files of the target that are in the index and on the disk, as far as they are wanted. */
export async function indexedFiles(
  { top, pathspec }: Target,
  index: IndexEnvironment,
  isWanted: (path: string) => boolean,
): Promise<IndexedFile[]> {
  const args = ['ls-files', '--stage', '-z', '--', pathspec];
  const entries = new Map<string, { mode: string; id: string }>();
  for (const entry of splitAtZeros(await checkpointGit(top, args, { env: { ...index, ...LITERAL_PATHSPECS } }))) {
    const tab = entry.indexOf('\t');
    const path = entry.slice(tab + 1);
    if (!isWanted(path)) continue;
    const [mode = '', id = ''] = entry.slice(0, tab).split(' '); // "MODE ID STAGE"
    entries.set(path, { mode, id });
  }
  const { files } = await findOnDisk(top, [...entries.keys()]);
  return files.filter(file => !file.isLink).map(file => ({ ...file, ...entries.get(file.path)! }));
}

export interface MeasuredFile extends IndexedFile {
  /** Of the content that git has, which a filter or the rules for line ends can make differ from the file. */
  contentSize: number;
}

/** Git opens every object for this, so it takes long for many files. */
export async function measure(top: string, files: IndexedFile[]): Promise<MeasuredFile[]> {
  if (files.length === 0) return [];
  const input = files.map(({ id }) => `${id}\n`).join('');
  const options = { input, timeLimit: timeFor(files.length) };
  const sizes = (await checkpointGit(top, ['cat-file', '--buffer', '--batch-check=%(objectsize)'], options)).split('\n');
  return files.map((file, at) => ({ ...file, contentSize: Number(sizes[at]) }));
}
