import { statSync } from 'node:fs';

/** Follows links. False for a path that cannot be checked. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}
