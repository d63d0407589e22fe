import { isAbsolute, relative } from 'node:path';

/** Whether a path is the folder or lies somewhere in it. Links are not followed. */
export function isInside(path: string, folder: string): boolean {
  const way = relative(folder, path);
  return !/^\.\.($|[\\/])/.test(way) && !isAbsolute(way);
}
