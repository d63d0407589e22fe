// Repositories for tests. They are deleted when the test or its file has ended, and so is the GitHub stand-in.
import { appendFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { PLAIN_GIT, checkoutAt, type Checkout } from './github/checkout.js';
import { startGitHub } from './github/stand-in.js';
import { newFolder } from './test-folder.js';

/** For the git and gh that the tested code starts in this process. */
function useEnvironment(env: Record<string, string>): void {
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  onTestFinished(() => void vi.unstubAllEnvs());
}

/** A repository "shop" without origin. `files` are in one commit on main; without them there is no commit. */
export function localRepository(files?: Record<string, string>): Checkout {
  useEnvironment(PLAIN_GIT);
  const parent = newFolder();
  checkoutAt(parent).git('init', '--quiet', '--initial-branch=main', 'shop');
  const repo = checkoutAt(join(parent, 'shop'));
  // Otherwise each commit starts a second git that cleans up.
  appendFileSync(join(repo.folder, '.git/config'), '[maintenance]\nauto = false\n');
  if (files) repo.commit('Start', files);
  return repo;
}

/** Adds the branch "broken", whose commit is missing. */
export function addBrokenBranch(repo: Checkout): void {
  const commit = repo.git('commit-tree', 'HEAD^{tree}', '-m', 'Gone');
  repo.git('branch', 'broken', commit);
  rmSync(join(repo.folder, '.git/objects', commit.slice(0, 2), commit.slice(2)));
}

/** A clone "shop" of acme/shop on the GitHub stand-in, with these files pushed to main. An app that uses it needs `env`. */
export async function githubRepository(files: Record<string, string> = { 'README.md': '# Shop\n' }) {
  const hub = await startGitHub(newFolder());
  onTestFinished(hub.close);
  const env = { ...PLAIN_GIT, ...hub.env };
  useEnvironment(env);
  const origin = await hub.addRepository('acme/shop');

  /** Another clone, such as a colleague's. */
  function clone(): Checkout {
    const parent = newFolder();
    checkoutAt(parent, env).git('clone', '--quiet', origin.url, 'shop');
    return checkoutAt(join(parent, 'shop'), env);
  }
  const repo = clone();
  repo.commit('Start', files);
  repo.git('push', '--quiet');
  return { hub, origin, env, repo, clone, at: (folder: string) => checkoutAt(folder, env) };
}
