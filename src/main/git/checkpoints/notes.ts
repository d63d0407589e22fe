// What a revert has to know of the folder as it was, and a tree cannot hold.
import { chmod } from 'node:fs/promises';
import { join } from 'node:path';
import { listOf, parseRecord, recordOf, textOf } from '../../../contract/values.js';
import { parentsOf } from '../parents-of.js';
import { splitAtZeros } from '../run.js';
import type { IndexEnvironment } from '../temporary-index.js';
import { indexedFiles, type IndexedFile } from './index-files.js';
import { recordLineEnds, type LineEnds } from './line-ends.js';
import { SNAPSHOT_TIMEOUT_MS, checkpointGit } from './run.js';
import type { Target } from './target.js';

const IGNORED = '!! ';

export interface FolderNotes extends LineEnds {
  /** Ignored files, and folders that are ignored as a whole, which end with a slash. */
  ignored: string[];
  /** From permissions in octal digits to the files that have them, where git would give others. */
  permissions: Record<string, string[]>;
  /** Files that are there, although git is told not to look at them. */
  marked: string[];
}

async function ignoredPaths({ top, pathspec }: Target): Promise<string[]> {
  const args = ['status', '--porcelain', '-z', '--no-renames', '--ignored=matching', '--untracked-files=all', '--'];
  const status = await checkpointGit(top, [...args, `:(literal)${pathspec}`], { timeLimit: SNAPSHOT_TIMEOUT_MS });
  return splitAtZeros(status).flatMap(entry => (entry.startsWith(IGNORED) ? entry.slice(IGNORED.length) : []));
}

function unusualPermissions(files: IndexedFile[]): Record<string, string[]> {
  const usual = [0o666, 0o777].map(all => all & ~process.umask());
  const found: Record<string, string[]> = {};
  for (const { path, permissions } of files) {
    if (!usual.includes(permissions)) (found[permissions.toString(8)] ??= []).push(path);
  }
  return found;
}

/** Changes the index where git would not keep what the file really holds. */
export async function takeNotes(target: Target, index: IndexEnvironment): Promise<Omit<FolderNotes, 'marked'>> {
  const [ignored, files] = await Promise.all([ignoredPaths(target), indexedFiles(target, index)]);
  return { ignored, permissions: unusualPermissions(files), ...(await recordLineEnds(target.top, index, files)) };
}

export const wasIgnored = ({ ignored }: FolderNotes): ((path: string) => boolean) => {
  const noted = new Set(ignored);
  return path => noted.has(path) || parentsOf(path).some(parent => noted.has(`${parent}/`));
};

export async function restorePermissions(top: string, paths: string[], { permissions }: FolderNotes): Promise<void> {
  const restored = new Set(paths);
  for (const [octal, files] of Object.entries(permissions)) {
    for (const path of files.filter(file => restored.has(file))) await chmod(join(top, path), parseInt(octal, 8));
  }
}

/** An earlier version of the app made checkpoints without notes. Nothing is known of those. */
export function readNotes(text: string): FolderNotes {
  const notes = parseRecord(text) ?? {};
  const texts = (value: unknown) => listOf(value).map(textOf);
  const permissions = Object.entries(recordOf(notes['permissions'])).map(([octal, files]) => [octal, texts(files)] as const);
  return {
    ignored: texts(notes['ignored']),
    marked: texts(notes['marked']),
    permissions: Object.fromEntries(permissions),
    crlf: texts(notes['crlf']),
    filtered: texts(notes['filtered']),
  };
}
