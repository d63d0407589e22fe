// What snapshots have found out about files. The user's own index spares git only the files that it holds as they are.
import type { IndexEnvironment } from '../temporary-index.js';
import { findOnDisk, measure, type FileOnDisk, type IndexedFile } from './index-files.js';
import { recordLineEnds, type LineEnds } from './line-ends.js';

/** A disk may note times this coarsely, so a file that is as new could change once more without a sign of it. */
const COARSEST_CLOCK_MS = 2000;

export interface KnownFile extends IndexedFile {
  lineEnds: keyof LineEnds | 'kept';
}

/** From a repository's folder to the files in it that git would read again. */
const knownFiles = new Map<string, Map<string, KnownFile>>();

export const forgetFilesOf = (top: string): boolean => knownFiles.delete(top);

const isUnchanged = (file: FileOnDisk, known: KnownFile | undefined): known is KnownFile =>
  known?.inode === file.inode && known.size === file.size && known.changedAt === file.changedAt;

/** Those of the files that have not changed since they were last read, by their paths. */
export async function unchangedFiles(top: string, paths: string[]): Promise<Map<string, KnownFile>> {
  const unchanged = new Map<string, KnownFile>();
  const known = knownFiles.get(top);
  if (!known) return unchanged;
  const candidates = paths.filter(path => known.has(path));
  for (const file of (await findOnDisk(top, candidates)).files) {
    const earlier = known.get(file.path);
    if (isUnchanged(file, earlier)) unchanged.set(file.path, earlier);
  }
  return unchanged;
}

export interface Reading {
  /** When it began. */
  since: number;
  /** The files that were not as the user's own index has them. */
  changed: string[];
  /** Those of them that did not have to be read. */
  spared: ReadonlyMap<string, KnownFile>;
}

/** Tells and corrects the line ends of the files that were read, and adds what is known of the others. */
export async function readLineEnds(
  top: string,
  index: IndexEnvironment,
  files: IndexedFile[],
  { since, changed, spared }: Reading,
): Promise<LineEnds> {
  const known = new Map(spared);
  const unread: IndexedFile[] = [];
  for (const file of files) {
    const earlier = knownFiles.get(top)?.get(file.path);
    if (isUnchanged(file, earlier) && earlier.id === file.id) known.set(file.path, earlier);
    else unread.push(file);
  }
  const measured = await measure(top, unread);
  const { crlf, filtered } = await recordLineEnds(top, index, measured);
  for (const { path, lineEnds } of known.values()) {
    if (lineEnds === 'crlf') crlf.push(path);
    else if (lineEnds === 'filtered') filtered.push(path);
  }

  const [withCrlf, withFilter, isNew] = [new Set(crlf), new Set(filtered), new Set(changed)];
  for (const file of measured.filter(({ changedAt }) => changedAt < since - COARSEST_CLOCK_MS)) {
    if (withCrlf.has(file.path)) known.set(file.path, { ...file, lineEnds: 'crlf' });
    else if (withFilter.has(file.path)) known.set(file.path, { ...file, lineEnds: 'filtered' });
    else if (isNew.has(file.path) && file.size === file.contentSize) known.set(file.path, { ...file, lineEnds: 'kept' });
  }
  knownFiles.set(top, known);
  return { crlf, filtered };
}
