import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';

const MODEL_GLOB = /^ggml-.*\.bin$/;
const MODEL_FOLDERS = ['.cache/whisper', 'whisper.cpp/models', '.local/share/whisper'];

/** Finds the model file for whisper.cpp. */
export async function cppModel(env: NodeJS.ProcessEnv, home: string): Promise<string | null> {
  const named = env['WHISPER_MODEL'];
  if (named && existsSync(named)) return resolve(named);
  for (const folder of MODEL_FOLDERS) {
    const names = await readdir(join(home, folder)).catch(() => []);
    const [first] = names.filter(name => MODEL_GLOB.test(name)).sort();
    if (first) return join(home, folder, first);
  }
  return null;
}
