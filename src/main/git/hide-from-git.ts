import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { realPath } from '../../system/real-path.js';
import { run } from './run.js';

const LOOKUP_TIMEOUT_MS = 4000;

/** Adds paths in the folder to the exclude file of the repository, which all its worktrees share. Never fails. */
export async function hideFromGit(folder: string, paths: readonly string[]): Promise<void> {
  const { ok, stdout } = await run('git', folder, ['rev-parse', '--git-common-dir', '--show-prefix'], LOOKUP_TIMEOUT_MS);
  if (!ok) return;
  const [gitFolder = '', subfolder = ''] = stdout.split('\n');
  // If the folder is a link, git's answer is relative to the link's target.
  const file = resolve(realPath(folder), gitFolder, 'info/exclude');
  // Patterns begin at the top of the repository. Its subfolders may have names such as "[id]".
  const patterns = paths.map(path => `/${subfolder.replace(/[\\*?[]/g, '\\$&')}${path}`);
  try {
    const text = existsSync(file) ? readFileSync(file, 'utf8') : '';
    const lines = text.split(/\r?\n/);
    const missing = patterns.filter(pattern => !lines.includes(pattern));
    if (missing.length === 0) return;
    mkdirSync(dirname(file), { recursive: true });
    appendFileSync(file, `${text && !text.endsWith('\n') ? '\n' : ''}${missing.join('\n')}\n`);
  } catch {
    // The files are then shown as untracked, which does no harm.
  }
}
