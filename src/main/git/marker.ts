// The file in a worktree by which the agents' sessions there are reported against a task.
import { lstat, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { writeWhole } from '../../system/write-file.js';
import { hideFromGit } from './hide-from-git.js';

const MARKER_DIR = '.quorvel';
const MARKER_FILE = 'session.json';
export const MARKER_RELATIVE_PATH = join(MARKER_DIR, MARKER_FILE);
const EXCLUDE_LINE = `/${MARKER_DIR}/`;

/** Each writer adds members of its own; readers take `task_ref` alone. */
export interface TaskMarker {
  task_ref: string;
  [member: string]: unknown;
}

export async function writeMarker(worktree: string, marker: TaskMarker): Promise<void> {
  await hideFromGit(worktree, [EXCLUDE_LINE]);
  const folder = join(worktree, MARKER_DIR);
  await mkdir(folder, { recursive: true });
  // A branch may bring a link of this name, which would lead the write out of the worktree.
  if (!(await lstat(folder)).isDirectory()) throw new Error(`${folder} is a link, so the task's marker cannot be written there.`);
  writeWhole(join(folder, MARKER_FILE), JSON.stringify(marker, null, 2), 0o644);
}
