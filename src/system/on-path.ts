import { stat } from 'node:fs/promises';
import { delimiter, resolve } from 'node:path';

const SUFFIXES = process.platform === 'win32' ? ['.exe', '.cmd', '.bat', ''] : [''];

/** The first of these programs that is on the search path of `env`. Its path is absolute, since it may run in another folder. */
export async function onPath(
  names: readonly string[],
  env: NodeJS.ProcessEnv,
  isIgnored: (path: string) => boolean = () => false,
): Promise<string | null> {
  const folders = (env['PATH'] ?? '').split(delimiter).filter(Boolean);
  const candidates = names.flatMap(name => folders.flatMap(folder => SUFFIXES.map(suffix => resolve(folder, name + suffix))));
  for (const candidate of candidates) {
    if ((await stat(candidate).catch(() => null))?.isFile() && !isIgnored(candidate)) return candidate;
  }
  return null;
}
