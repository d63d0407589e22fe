import type { StatusEntry } from '#contract/taskgit.js';
import { readStored, writeStored } from '../../stores/local-storage.js';

const POST_COMMIT_KEY = 'qv.taskGit.postCommitToTask';

/** Whether a commit is told on the task as a comment. */
export const readPostCommitToTask = (): boolean => readStored(POST_COMMIT_KEY) === '1';
export const writePostCommitToTask = (on: boolean): void => writeStored(POST_COMMIT_KEY, on ? '1' : '0');

/** "staged M, unstaged M" */
export function changeStateText({ conflicted, untracked, staged, unstaged, index, worktree }: StatusEntry): string {
  if (conflicted) return 'conflict';
  if (untracked) return 'new';
  return [staged && `staged ${index}`, unstaged && `unstaged ${worktree}`].filter(Boolean).join(', ');
}
