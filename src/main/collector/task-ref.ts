// Finds the task for work in a folder: by the worktree's marker, else by the branch's entry in git's settings, else by its name.
import { dirname } from 'node:path';
import { parseRecord, textOf } from '../../contract/values.js';
import { MARKER_RELATIVE_PATH, isMainCheckout } from '../git/marker.js';
import { repositoryText } from '../git/repository-files.js';
import { run } from '../git/run.js';
import { branchOwners } from '../git/task/branch-owner.js';
import { GIT_TIMEOUT_MS } from './constants.js';

/** The folder itself and four of its parents. */
const MARKER_SEARCH_DEPTH = 5;
const TASK_KEY_PATTERN = /(?:^|[/_.-])([A-Za-z][A-Za-z0-9]{1,15}-\d+)(?=$|[/_.-])/;

async function readMarker(cwd: string): Promise<string | null> {
  for (let folder = cwd, depth = 0; depth < MARKER_SEARCH_DEPTH; folder = dirname(folder), depth++) {
    const ref = textOf(parseRecord(await repositoryText(folder, MARKER_RELATIVE_PATH))?.['task_ref']).trim();
    if (ref && !isMainCheckout(folder)) return ref; // earlier versions of the app have left markers in main checkouts
  }
  return null;
}

export async function resolveTaskRef(cwd: string | null, branch: string | null, ownersOf = branchOwners): Promise<string | null> {
  const marked = cwd && (await readMarker(cwd));
  if (marked || !branch) return marked || null;
  const owner = cwd && (await ownersOf(cwd)).get(branch);
  return owner || TASK_KEY_PATTERN.exec(branch)?.[1]?.toUpperCase() || null;
}

/** Null outside a repository, on a detached head, and when git fails. */
export async function currentBranch(cwd: string): Promise<string | null> {
  const { ok, stdout } = await run('git', cwd, ['rev-parse', '--abbrev-ref', 'HEAD'], GIT_TIMEOUT_MS);
  return ok && stdout && stdout !== 'HEAD' ? stdout : null;
}
