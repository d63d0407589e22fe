// The worktree in which a start link's agent works. Nothing is fetched or pushed.
import { join, resolve } from 'node:path';
import { localRef, refExists } from '../git/refs.js';
import { git, run } from '../git/run.js';
import { listWorktrees, worktreesFolder } from '../git/worktrees.js';

const BRANCH_PREFIX = 'qv/';
const SLUG_MAX_LENGTH = 40;
const GIT_TIMEOUT_MS = 30_000;

/** The top-level folder of the repository around a folder; null outside one. */
export async function repoRoot(folder: string): Promise<string | null> {
  const { ok, stdout } = await run('git', folder, ['rev-parse', '--show-toplevel'], GIT_TIMEOUT_MS);
  return ok && stdout ? resolve(stdout) : null;
}

/** Such as "qv/ABC-12-creme-brulee-fix-login". */
export function branchName(taskKey: string, title: string): string {
  const ascii = title.normalize('NFKD').replace(/[^ -~]/g, '');
  const words = ascii.toLowerCase().replace(/[^a-z0-9]+/g, '-');
  const slug = words.replace(/^-/, '').slice(0, SLUG_MAX_LENGTH).replace(/-$/, '');
  return BRANCH_PREFIX + (slug ? `${taskKey}-${slug}` : taskKey);
}

/** Reuses the task's worktree, whatever the title was when it was made, or adds one. Fails with git's words. */
export async function ensureWorktree(root: string, taskKey: string, title: string) {
  const path = join(worktreesFolder(root), taskKey);
  const listed = await listWorktrees(root);
  const present = listed.filter(({ exists }) => exists);
  const reused =
    present.find(({ branch }) => `${branch}-`.startsWith(`${BRANCH_PREFIX}${taskKey}-`)) ??
    // A task that was started in the app has its worktree in the same folder, on a branch of another name.
    present.find(worktree => worktree.path === path);
  if (reused) return { path: reused.path, branch: reused.branch, created: false };

  const branch = branchName(taskKey, title);
  // Git holds on to the branch and the path of a worktree whose folder was deleted.
  for (const stale of listed.filter(other => !other.exists && (other.branch === branch || other.path === path)))
    await run('git', root, ['worktree', 'remove', '--force', stale.path], GIT_TIMEOUT_MS);
  const target = (await refExists(root, localRef(branch))) ? [path, branch] : ['-b', branch, path];
  await git(root, ['worktree', 'add', '--quiet', ...target], GIT_TIMEOUT_MS);
  return { path, branch, created: true };
}
