// The tools' files may be missing, or vanish at any moment: here that is an empty answer.
import { existsSync, readdirSync, readFileSync, statSync, type Dirent, type Stats } from 'node:fs';

// Most paths that are asked for do not exist, and a test is many times cheaper than an exception.
function read<T>(path: string, reader: () => T, otherwise: T): T {
  try {
    return existsSync(path) ? reader() : otherwise;
  } catch {
    return otherwise;
  }
}

export const entriesOf = (folder: string): Dirent[] => read(folder, () => readdirSync(folder, { withFileTypes: true }), []);

export const textIn = (file: string): string => read(file, () => readFileSync(file, 'utf8'), '');

export function statsOf(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}
