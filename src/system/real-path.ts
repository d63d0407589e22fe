import { realpathSync } from 'node:fs';

/** Resolves the links in a path. A path that does not exist is returned unchanged. */
export function realPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}
