import { splitAtZeros } from '../run.js';
import type { IndexEnvironment } from '../temporary-index.js';
import { SNAPSHOT_TIMEOUT_MS, checkpointGit } from './run.js';
import type { Target } from './target.js';

/** How the folder differs from an index. */
export interface FolderStatus {
  /** Ignored files, and folders that are ignored as a whole, which end with a slash. */
  ignored: string[];
  /** Files in whose place there is nothing, or something else. */
  gone: string[];
  /** Files and links that are new or have changed, and submodules with another commit. */
  changed: string[];
  /** New repositories inside this one. */
  repositories: string[];
}

const OPTIONS = ['--porcelain', '-z', '--no-renames', '--ignored=matching', '--untracked-files=all', '--ignore-submodules=dirty'];

export async function folderStatus({ top, pathspec }: Target, index: IndexEnvironment): Promise<FolderStatus> {
  const options = { env: index, timeLimit: SNAPSHOT_TIMEOUT_MS };
  const printed = await checkpointGit(top, ['status', ...OPTIONS, '--', `:(literal)${pathspec}`], options);
  const status: FolderStatus = { ignored: [], gone: [], changed: [], repositories: [] };
  for (const entry of splitAtZeros(printed)) {
    const path = entry.slice(3); // "XY PATH"
    if (entry.startsWith('!')) status.ignored.push(path);
    else if (entry.startsWith('?') && path.endsWith('/')) status.repositories.push(path.slice(0, -1));
    else {
      // Any other D in second place belongs to a conflict, in which the file may well be there.
      if (/^(?:[ MARCT]D|.T)/.test(entry)) status.gone.push(path);
      if (!/^(?:[ MARCT]D|. )/.test(entry)) status.changed.push(path);
    }
  }
  return status;
}
