// Reads the tools' files. They may be missing, or vanish at any moment, which gives an empty result.
import { existsSync, readdirSync, readFileSync, statSync, type Dirent, type Stats } from 'node:fs';

// Most of these paths do not exist, and checking that is many times faster than an exception.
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
