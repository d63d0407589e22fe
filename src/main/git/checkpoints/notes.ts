// What a revert has to know of the folder as it was, and a tree cannot hold.
import { chmod } from 'node:fs/promises';
import { join } from 'node:path';
import { listOf, parseRecord, recordOf, textOf } from '../../../contract/values.js';
import { parentsOf } from '../parents-of.js';
import type { IndexEnvironment } from '../temporary-index.js';
import { indexedFiles, type IndexedFile } from './index-files.js';
import { readLineEnds, type Reading } from './known-files.js';
import type { LineEnds } from './line-ends.js';
import type { Target } from './target.js';

export interface FolderNotes extends LineEnds {
  /** Ignored files, and folders that are ignored as a whole, which end with a slash. */
  ignored: string[];
  /** From permissions in octal digits to the files that have them, where git would give others. */
  permissions: Record<string, string[]>;
  /** Files that are there, although git is told not to look at them. */
  marked: string[];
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
export async function takeNotes(
  target: Target,
  index: IndexEnvironment,
  reading: Reading,
): Promise<Omit<FolderNotes, 'ignored' | 'marked'>> {
  const { spared } = reading;
  const files = await indexedFiles(target, index, path => !spared.has(path));
  const lineEnds = await readLineEnds(target.top, index, files, reading);
  return { permissions: unusualPermissions([...spared.values(), ...files]), ...lineEnds };
}

/** The files whose permissions are others by now, though a tree may not tell. */
export function changedPermissions(from: FolderNotes, now: FolderNotes): string[] {
  const permissionsOf = ({ permissions }: FolderNotes) =>
    new Map(Object.entries(permissions).flatMap(([octal, paths]) => paths.map(path => [path, octal] as const)));
  const [before, after] = [permissionsOf(from), permissionsOf(now)];
  return [...new Set([...before.keys(), ...after.keys()])].filter(path => before.get(path) !== after.get(path));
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

/** Null for a checkpoint without notes, as an earlier version of the app made them. */
export function readNotes(text: string): FolderNotes | null {
  const notes = parseRecord(text);
  if (!notes) return null;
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
