import { statSync } from 'node:fs';

/** Links are followed. What cannot be looked at is no folder. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}
