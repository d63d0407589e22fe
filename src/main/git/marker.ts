// The file in a worktree by which the agents' sessions there are reported against a task.
import { join } from 'node:path';
import { isFolder } from '../../system/is-folder.js';
import { writeWhole } from '../../system/write-file.js';
import { hideFromGit } from './hide-from-git.js';
import { ownFolder } from './repository-files.js';

/** The folder in a checkout that holds what the app leaves there for agents. */
export const AGENT_FILES_DIR = '.quorvel';
const MARKER_FILE = 'session.json';
export const MARKER_RELATIVE_PATH = join(AGENT_FILES_DIR, MARKER_FILE);

/** Each writer adds members of its own; readers take `task_ref` alone. */
export interface TaskMarker {
  task_ref: string;
  [member: string]: unknown;
}

/**
 * A worktree is made for one task, and keeps to it. The main checkout goes from branch to branch, so there only the branch tells the
 * task. A marker would go on naming an earlier one.
 */
export const isMainCheckout = (folder: string): boolean => isFolder(join(folder, '.git'));

export async function writeMarker(worktree: string, marker: TaskMarker): Promise<void> {
  if (isMainCheckout(worktree)) return;
  await hideFromGit(worktree, [`${AGENT_FILES_DIR}/`]);
  writeWhole(join(ownFolder(worktree, AGENT_FILES_DIR), MARKER_FILE), JSON.stringify(marker, null, 2), 0o644);
}
