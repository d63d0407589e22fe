// Finds the repository of a folder, or the repositories in a folder that is not in one.
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { NOT_A_REPOSITORY, type RepositoryFacts } from '../../contract/taskgit.js';
import { currentBranch, localBranches, originBranches } from './branches.js';
import { githubOf } from './github/remote.js';
import { ORIGIN_HEAD, originRef } from './refs.js';
import { linesOf, run, runRaw } from './run.js';
import { looksLikeTaskBranch } from './task/naming.js';

/** The number of folders that are searched for repositories. */
const REPO_SCAN_MAX = 40;

export interface FoundRepository {
  /** The folder of the main checkout. */
  root: string;
  remoteUrl: string | null;
}

/** Removes the user part of an address, which may contain a token, before it goes to the page. */
const withoutUser = (remoteUrl: string): string => remoteUrl.replace(/^([a-z][a-z0-9+.-]*:\/\/)[^/]*@/i, '$1');

/** A submodule's git folder is in the repository around it, which is not its main checkout. */
export const mainRootOf = (root: string, commonFolder: string): string =>
  basename(commonFolder) === '.git' ? dirname(commonFolder) : root;

/** The default branch, as far as the clone knows it. A fetch updates that, so the app has to guess only when offline. */
async function defaultBranchOf(root: string, mainRoot: string, hasOrigin: boolean): Promise<string> {
  const known = await run('git', root, ['rev-parse', '--symbolic-full-name', ORIGIN_HEAD]); // fails if that branch no longer exists
  if (known.ok) return known.stdout.slice(originRef('').length);

  const names = await (hasOrigin ? originBranches(root) : localBranches(root)).catch((): string[] => []);
  const likely = ['main', 'master'].find(name => names.includes(name));
  if (likely) return likely;
  const others = names.filter(name => !looksLikeTaskBranch(name));
  const [only, ...more] = others.length > 0 ? others : names;
  if (only && more.length === 0) return only;
  const current = await currentBranch(mainRoot);
  return current && current !== 'HEAD' && !looksLikeTaskBranch(current) ? current : 'main';
}

/** Includes bare repositories, which have no files to work with. */
const NO_REPOSITORY = /not a git repository|must be run in a work tree|cannot use bare repository/;

interface TopFolder {
  /** The top folder of the working tree that contains the folder; null outside a repository. */
  top: string | null;
  /** Why git cannot read the repository, for example because it belongs to another user. Null if there is no repository or no git. */
  problem: string | null;
}

export async function findTopFolder(folder: string): Promise<TopFolder> {
  const { ok, stdout, stderr, stopped } = await runRaw('git', folder, ['rev-parse', '--show-toplevel']);
  if (ok) return { top: resolve(stdout.trim()), problem: null }; // git writes "/" even on Windows
  const isNone = stopped === 'missing' || NO_REPOSITORY.test(stderr);
  // On a Mac without developer tools, `git` only prints that it is not installed.
  const isProblem = !isNone && (stopped || /^fatal: /m.test(stderr));
  return { top: null, problem: isProblem ? linesOf(stderr).join(' ') : null };
}

/** Null if the folder is not in a repository, or does not exist. */
export const topFolder = async (folder: string | null): Promise<string | null> =>
  folder && existsSync(folder) ? (await findTopFolder(folder)).top : null;

/** Why the folder's repository cannot be read; null if git works and finds none. */
export async function repositoryProblem(folder: string): Promise<string | null> {
  const { problem } = await findTopFolder(folder);
  return problem ?? ((await run('git', '.', ['--version'])).ok ? null : 'git is not installed.');
}

export async function repository(folder: string | null): Promise<RepositoryFacts | null> {
  const root = await topFolder(folder);
  if (!root) return null;
  const [shared, origin] = await Promise.all([
    run('git', root, ['rev-parse', '--git-common-dir']),
    run('git', root, ['remote', 'get-url', 'origin']),
  ]);
  const mainRoot = mainRootOf(root, resolve(root, shared.stdout || '.git'));
  return {
    root,
    mainRoot,
    defaultBranch: await defaultBranchOf(root, mainRoot, origin.ok),
    github: origin.ok ? await githubOf(origin.stdout) : null,
    remoteUrl: origin.ok ? withoutUser(origin.stdout) : null,
  };
}

/** Agents can also work in the folder without git. */
const noRepository = async (folder: string) => new Error((await findTopFolder(folder)).problem ?? NOT_A_REPOSITORY);

export async function requireRepository(folder: string): Promise<RepositoryFacts> {
  const repo = await repository(folder);
  if (!repo) throw await noRepository(folder);
  return repo;
}

export async function requireTopFolder(folder: string): Promise<string> {
  const root = await topFolder(folder);
  if (!root) throw await noRepository(folder);
  return root;
}

/** Lists each repository once, even if it has several worktrees or checkouts. */
export async function repositoriesBelow(folder: string): Promise<FoundRepository[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const found = new Map<string, FoundRepository>();
  for (const { name } of entries.filter(e => e.isDirectory()).slice(0, REPO_SCAN_MAX)) {
    const below = join(folder, name);
    const facts = existsSync(join(below, '.git')) ? await repository(below) : null;
    if (facts && !found.has(facts.mainRoot)) found.set(facts.mainRoot, { root: facts.mainRoot, remoteUrl: facts.remoteUrl });
  }
  return [...found.values()];
}
