/*
 * Summarises the git state of a folder: branch, distance to the upstream, changed files and last
 * commit. A first command decides whether there is a repository at all; only then do four reads
 * run side by side.
 */
import type { GitSummary } from '../../contract/taskgit.js';
import { currentBranch } from './branches.js';
import { aheadBehind, lastCommit } from './refs.js';
import { run } from './run.js';
import { repositoryProblem } from './repository.js';
import { readStatus } from './status.js';

const GIT_TIMEOUT_MS = 5000;
const MAX_STATUS_BYTES = 1024 * 1024;
const MAX_FILES = 50;

/** Only reads, and never fails. What git cannot find out is missing from the result. */
export async function gitInfo(cwd: string): Promise<GitSummary> {
  // Stops before git is run, so an empty path is not reported as a problem.
  if (!cwd) return { repo: false, problem: null };
  const top = await run('git', cwd, ['rev-parse', '--show-toplevel'], GIT_TIMEOUT_MS);
  if (!top.ok) return { repo: false, problem: await repositoryProblem(cwd) };
  const [branch, counts, status, commit] = await Promise.all([
    currentBranch(cwd, GIT_TIMEOUT_MS),
    aheadBehind(cwd, 'HEAD', '@{upstream}', GIT_TIMEOUT_MS),
    readStatus(cwd, 'normal', { timeLimit: GIT_TIMEOUT_MS, outputLimit: MAX_STATUS_BYTES }).catch(() => null),
    lastCommit(cwd, 'HEAD', GIT_TIMEOUT_MS),
  ]);
  const files = (status ?? []).slice(0, MAX_FILES).map(({ index, worktree, path, oldPath }) => ({
    status: `${index}${worktree}`.trim(),
    path: oldPath ? `${oldPath} -> ${path}` : path,
  }));
  // The count covers changes beyond the listed ones: 70 changes give 50 files and a count of 70.
  // Null means that the status could not be read, unlike 0.
  return { repo: true, root: top.stdout, branch, ...counts, changedCount: status?.length ?? null, files, lastCommit: commit };
}
