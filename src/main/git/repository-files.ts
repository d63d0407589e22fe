// Reads and writes files with fixed names in a repository. A clone contains what its authors have put there, so such a name could
// be a link to the user's own files.
import { lstatSync, mkdirSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { isInside } from '../../system/inside.js';
import { readRegularFile, type RegularFile } from '../../system/regular-file.js';

/** Far more than any file with rules or settings needs. */
const MAX_BYTES = 1024 * 1024;

/** `elsewhere`: a link leads out of the repository, or into its git folder, whose settings may contain a token. */
export type RepositoryFile = RegularFile | { problem: 'missing' | 'broken link' | 'elsewhere' | 'unreadable' };
export type FileProblem = NonNullable<RepositoryFile['problem']>;

const isLink = (path: string): boolean => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;

function leadsThroughLink(folder: string, path: string): boolean {
  const steps = path.split(/[\\/]/);
  return steps.some((_, i) => isLink(join(folder, ...steps.slice(0, i + 1))));
}

function isOwnFile(file: string, root: string): boolean {
  const steps = relative(root, file).toLowerCase().split(/[\\/]/);
  return isInside(file, root) && !steps.includes('.git');
}

/** Follows links only to the folder's own files. Never fails. */
export async function readRepositoryFile(folder: string, path: string, maxBytes = MAX_BYTES): Promise<RepositoryFile> {
  try {
    const [first = ''] = path.split(/[\\/]/);
    // Most folders have no such file, and this check is many times faster than an exception.
    if (!lstatSync(join(folder, first), { throwIfNoEntry: false })) return { problem: 'missing' };
    const [root, file] = await Promise.all([realpath(folder), realpath(join(folder, path))]);
    return isOwnFile(file, root) ? await readRegularFile(file, maxBytes) : { problem: 'elsewhere' };
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException;
    if (!['ENOENT', 'ENOTDIR'].includes(code)) return { problem: 'unreadable' };
    return { problem: leadsThroughLink(folder, path) ? 'broken link' : 'missing' };
  }
}

/** Empty if the file cannot be read. */
export async function repositoryText(folder: string, path: string): Promise<string> {
  const file = await readRepositoryFile(folder, path);
  return file.problem === undefined ? file.bytes.toString() : '';
}

/** Whether the app may write and delete its files in the folder with this name, which need not exist yet. */
export const isOwnFolder = (folder: string, name: string): boolean =>
  lstatSync(join(folder, name), { throwIfNoEntry: false })?.isDirectory() ?? true;

/** Fails with a sentence for the user. */
export function assertOwnFolder(folder: string, name: string): void {
  if (isOwnFolder(folder, name)) return;
  const path = join(folder, name);
  const found = isLink(path) ? 'a link' : 'not a folder';
  throw new Error(`${path} is ${found}, so Quorvel cannot keep the files there that agents need. Remove it, then try again.`);
}

/** Creates the folder if it is missing, and returns its path. Fails with a sentence for the user. */
export function ownFolder(folder: string, name: string): string {
  assertOwnFolder(folder, name);
  const path = join(folder, name);
  mkdirSync(path, { recursive: true });
  return path;
}
