import { realpathSync } from 'node:fs';

/** The path with its links resolved; one that does not exist stays as it is. */
export function realPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}
