// What a folder's repository is, and which repositories lie in a folder that is none.
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { run } from './run.js';

/** Folders looked at in search of repositories. */
const REPO_SCAN_MAX = 40;
const GITHUB_URL = /github\.com[:/]([^/\s]+)\/([^/\s]+?)(?:\.git)?\/?$/i;

export interface RepositoryFacts {
  /** Top folder of the working tree. */
  root: string;
  /** The main checkout: of a linked worktree, the one it belongs to. */
  mainRoot: string;
  defaultBranch: string;
  github: { owner: string; repo: string } | null;
  /** Origin's address. */
  remoteUrl: string | null;
}

export interface FoundRepository {
  /** The main checkout. */
  root: string;
  remoteUrl: string | null;
}

export function githubOf(remoteUrl: string): RepositoryFacts['github'] {
  const [, owner, repo] = GITHUB_URL.exec(remoteUrl) ?? [];
  return owner && repo ? { owner, repo } : null;
}

async function defaultBranchOf(root: string): Promise<string> {
  const head = await run('git', root, ['symbolic-ref', '--short', 'refs/remotes/origin/HEAD']);
  if (head.ok) return head.stdout.replace(/^origin\//, '');
  for (const name of ['main', 'master'])
    if ((await run('git', root, ['rev-parse', '--verify', '--quiet', `refs/heads/${name}`])).ok) return name;
  return 'main';
}

/** Null for a folder that is in no repository, or gone. */
export async function repository(folder: string | null): Promise<RepositoryFacts | null> {
  if (!folder || !existsSync(folder)) return null;
  const top = await run('git', folder, ['rev-parse', '--show-toplevel']);
  if (!top.ok) return null;
  const root = resolve(top.stdout); // git writes "/" on Windows too
  const [shared, origin, defaultBranch] = await Promise.all([
    run('git', root, ['rev-parse', '--git-common-dir']),
    run('git', root, ['remote', 'get-url', 'origin']),
    defaultBranchOf(root),
  ]);
  const common = resolve(root, shared.stdout || '.git');
  return {
    root,
    // A submodule keeps its files in the repository around it, which is not its main checkout.
    mainRoot: basename(common) === '.git' ? dirname(common) : root,
    defaultBranch,
    github: origin.ok ? githubOf(origin.stdout) : null,
    remoteUrl: origin.ok ? origin.stdout : null,
  };
}

/** Worktrees and further checkouts of one repository count once. */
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
