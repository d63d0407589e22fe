// Where a whisper install lies on this machine.
import { readdir, stat } from 'node:fs/promises';
import { delimiter, join, resolve } from 'node:path';

const MODEL_GLOB = /^ggml-.*\.bin$/;
const MODEL_FOLDERS = ['.cache/whisper', 'whisper.cpp/models', '.local/share/whisper'];
const SUFFIXES = process.platform === 'win32' ? ['.exe', '.cmd', '.bat', ''] : [''];

const statOf = (path: string) => stat(path).catch(() => null);

/** The first of these programs that is on the search path. Paths are made absolute, since it runs in another folder. */
export async function onPath(names: readonly string[], env: NodeJS.ProcessEnv): Promise<string | null> {
  const folders = (env['PATH'] ?? '').split(delimiter).filter(Boolean);
  const candidates = names.flatMap(name => folders.flatMap(folder => SUFFIXES.map(suffix => resolve(folder, name + suffix))));
  for (const candidate of candidates) if ((await statOf(candidate))?.isFile()) return candidate;
  return null;
}

/** The model file for whisper.cpp. */
export async function cppModel(env: NodeJS.ProcessEnv, home: string): Promise<string | null> {
  const named = env['WHISPER_MODEL'];
  if (named && (await statOf(named))) return resolve(named);
  for (const folder of MODEL_FOLDERS) {
    const names = await readdir(join(home, folder)).catch(() => []);
    const [first] = names.filter(name => MODEL_GLOB.test(name)).sort();
    if (first) return join(home, folder, first);
  }
  return null;
}
