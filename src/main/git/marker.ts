// The file in a worktree that links the sessions of agents there to a task.
import { join } from 'node:path';
import { isFolder } from '../../system/is-folder.js';
import { writeWhole } from '../../system/write-file.js';
import { hideFromGit } from './hide-from-git.js';
import { ownFolder } from './repository-files.js';

/** The folder in a checkout with the app's files for agents. */
export const AGENT_FILES_DIR = '.quorvel';
const MARKER_FILE = 'session.json';
export const MARKER_RELATIVE_PATH = join(AGENT_FILES_DIR, MARKER_FILE);

/** Each writer adds fields of its own; readers use only `task_ref`. */
export interface TaskMarker {
  task_ref: string;
  [member: string]: unknown;
}

/**
 * Whether this is the main checkout, in which only the branch tells the task. A worktree is created for one task and keeps it,
 * but in the main checkout, a marker could name an earlier task.
 */
export const isMainCheckout = (folder: string): boolean => isFolder(join(folder, '.git'));

export async function writeMarker(worktree: string, marker: TaskMarker): Promise<void> {
  if (isMainCheckout(worktree)) return;
  await hideFromGit(worktree, [`${AGENT_FILES_DIR}/`]);
  writeWhole(join(ownFolder(worktree, AGENT_FILES_DIR), MARKER_FILE), JSON.stringify(marker, null, 2), 0o644);
}
