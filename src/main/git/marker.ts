// The file in a worktree by which the agents' sessions there are reported against a task.
import { appendFile, lstat, mkdir, readFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { writeWhole } from '../../system/write-file.js';
import { git, linesOf } from './run.js';

export const MARKER_DIR = '.quorvel';
export const MARKER_FILE = 'session.json';
const EXCLUDE_LINE = `/${MARKER_DIR}/`;

/** Each writer adds members of its own; readers take `task_ref` alone. */
export interface TaskMarker {
  task_ref: string;
  [member: string]: unknown;
}

/** The exclude file is shared by all worktrees, so the marker shows as a change in none of them. */
async function hideMarkers(worktree: string): Promise<void> {
  const file = resolve(worktree, await git(worktree, ['rev-parse', '--git-common-dir']), 'info', 'exclude');
  await mkdir(dirname(file), { recursive: true });
  const rules = await readFile(file, { encoding: 'utf8', flag: 'a+' });
  if (linesOf(rules).includes(EXCLUDE_LINE)) return;
  await appendFile(file, `${rules && !rules.endsWith('\n') ? '\n' : ''}${EXCLUDE_LINE}\n`);
}

export async function writeMarker(worktree: string, marker: TaskMarker): Promise<void> {
  await hideMarkers(worktree);
  const folder = join(worktree, MARKER_DIR);
  await mkdir(folder, { recursive: true });
  // A branch may bring a link of this name, which would lead the write out of the worktree.
  if (!(await lstat(folder)).isDirectory()) throw new Error(`${folder} is a link, so the task's marker cannot be written there.`);
  writeWhole(join(folder, MARKER_FILE), JSON.stringify(marker, null, 2), 0o644);
}
