// Adds the worktree and the repository to each local session, by which the page groups them.
import { existsSync } from 'node:fs';
import { basename, dirname, resolve } from 'node:path';
import type { LocalSessionList, WorkspaceSessions } from '../../contract/agents.js';
import { mapLimit } from '../../system/map-limit.js';
import { remembered } from '../../system/remembered.js';
import { run } from '../git/run.js';
import { GIT_TIMEOUT_MS } from './constants.js';

const REPO_CACHE_TTL_MS = 300_000;
/** If hundreds of git processes ran at once, they would exceed their time limit. */
const LOOKUP_CONCURRENCY = 8;

async function repoFor(cwd: string): Promise<{ root: string; repo: string } | null> {
  const { ok, stdout } = await run('git', cwd, ['rev-parse', '--show-toplevel', '--git-common-dir'], GIT_TIMEOUT_MS);
  const [top, common = '.git'] = stdout.split(/\r?\n/);
  if (!ok || !top) return null;
  const root = resolve(top);
  const commonDir = resolve(cwd, common);
  return { root, repo: basename(basename(commonDir) === '.git' ? dirname(commonDir) : root) };
}

export function createWorkspaces(listSessions: () => LocalSessionList, now: () => number) {
  const cachedRepoFor = remembered(REPO_CACHE_TTL_MS, repoFor, now);

  return async function listWorkspaceSessions(): Promise<WorkspaceSessions> {
    const { tracking, sessions } = listSessions();
    const folders = [...new Set(sessions.flatMap(({ cwd }) => cwd ?? []))].filter(folder => existsSync(folder));
    const repos = await mapLimit(folders, LOOKUP_CONCURRENCY, cachedRepoFor);
    const facts = new Map(folders.map((folder, i) => [folder, repos[i]]));
    return {
      tracking,
      sessions: sessions.map(session => ({ ...session, root: session.cwd, repo: null, ...facts.get(session.cwd ?? '') })),
    };
  };
}
