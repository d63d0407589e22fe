import type { TaskIdentity } from '../../../contract/task.js';
import type { BranchOptions, CreatedBranch, RepositoryFacts } from '../../../contract/taskgit.js';
import { validBranchName } from '../branches.js';
import { fetchFailure, fetchOrigin } from '../fetch.js';
import { localRef, originRef, refExists } from '../refs.js';
import { requireRepository } from '../repository.js';
import { NETWORK_TIMEOUT_MS, git, run } from '../run.js';
import { branchOwners, rememberOwner } from './branch-owner.js';
import { findTaskBranch } from './branch.js';
import { assertTask, newBranchFor, unclaimedName } from './naming.js';
import { createTaskWorktree, trackingOf } from './worktree.js';

/** How long origin is asked after a failed fetch. If the network hangs, the fetch has already taken its full time. */
const SECOND_TRY_MS = 20_000;

/** Whether a plain fetch updates the branch. In a clone of a single branch, it updates no other. */
async function isFollowed(root: string, branch: string): Promise<boolean> {
  const { stdout } = await run('git', root, ['config', '--get-all', 'remote.origin.fetch']);
  return ['*', branch].some(name => stdout.includes(`${localRef(name)}:`));
}

/**
 * The commit at which a new branch begins: origin's base, freshly fetched. When offline, or if origin does not have the base, the
 * clone's. `fetched` says whether the last plain fetch has succeeded, if there was one.
 */
async function startPoint(repo: RepositoryFacts, base: string, fetched?: boolean): Promise<string> {
  const { root } = repo;
  if (fetched && (await isFollowed(root, base)) && (await refExists(root, originRef(base)))) return originRef(base);
  const args = ['ls-remote', '--exit-code', '--heads', 'origin', localRef(base)];
  if ((await run('git', root, args, fetched === false ? SECOND_TRY_MS : NETWORK_TIMEOUT_MS)).ok) {
    const failure = await fetchFailure(repo, `+${localRef(base)}:${originRef(base)}`);
    if (failure) throw new Error(failure);
    return originRef(base);
  }
  for (const known of [localRef(base), originRef(base), base]) if (await refExists(root, known)) return known;
  if (!(await refExists(root, 'HEAD')))
    throw new Error('The repository has no commit yet, so no branch can start from it. Make a first commit.');
  const advice = ` In ${repo.mainRoot}, check out the branch that new work starts from, then try again.`;
  throw new Error(`There is no branch ${base}.${base === repo.defaultBranch ? advice : ''}`);
}

/**
 * Creates the task's branch. Existing checkouts keep their branch and files. If a colleague has pushed a branch with this name,
 * the new one continues it, as it could otherwise never be pushed.
 */
export async function createBranch(
  folder: string,
  task: TaskIdentity,
  options: BranchOptions = {},
  fetched?: boolean,
): Promise<CreatedBranch> {
  assertTask(task);
  const owners = await branchOwners(folder);
  const { base: chosenBase, name = newBranchFor(task, owners), worktree = true } = options;
  for (const typed of [chosenBase ?? name, name])
    if (!(await validBranchName(folder, typed))) throw new Error('That is not a valid branch name.');
  if (unclaimedName(name, task, owners) !== name) throw new Error(`The branch ${name} belongs to another task.`);

  // Only a fetch makes certain which branch is the default, and what colleagues have pushed.
  const isFetched = fetched ?? (await fetchOrigin(folder, name));
  const repo = await requireRepository(folder);
  const { branch: known } = await findTaskBranch(repo.root, task);
  if (name === repo.defaultBranch) throw new Error(`${name} is the default branch. Give the task a branch of its own.`);
  if (known && !known.local && known.name !== name) throw new Error(`The task already has a branch on origin: ${known.name}.`);
  const base = chosenBase ?? repo.defaultBranch;
  const pushed = originRef(name);
  const start = (await refExists(repo.root, pushed)) ? pushed : await startPoint(repo, base, isFetched);
  if (worktree) {
    const { path } = await createTaskWorktree(repo.root, { ...task, branchName: name }, start);
    await rememberOwner(repo.root, name, task); // also if the branch existed already
    return { branch: name, path };
  }
  await git(repo.root, ['branch', ...trackingOf(name, start), name, start]);
  await rememberOwner(repo.root, name, task);
  return { branch: name, path: null };
}
