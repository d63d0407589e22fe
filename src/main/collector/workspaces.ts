// Adds to each local session its worktree and repository, by which the page groups them, and the folder in which it is reopened.
import { existsSync } from 'node:fs';
import { basename, dirname, resolve } from 'node:path';
import { CLAUDE_SESSIONS } from '../../contract/agent-tools.js';
import type { LocalSessionList, SessionSummary, WorkspaceSessions } from '../../contract/agents.js';
import { isInside } from '../../system/inside.js';
import { mapLimit } from '../../system/map-limit.js';
import { remembered } from '../../system/remembered.js';
import { run } from '../git/run.js';
import { GIT_TIMEOUT_MS } from './constants.js';

const REPO_CACHE_TTL_MS = 300_000;
/** If hundreds of git processes ran at once, they would exceed their time limit. */
const LOOKUP_CONCURRENCY = 8;

interface Checkout {
  root: string;
  repo: string;
  /** The folder with the repository's data, which all its worktrees share. */
  commonDir: string;
}

async function checkoutOf(cwd: string): Promise<Checkout | null> {
  const { ok, stdout } = await run('git', cwd, ['rev-parse', '--show-toplevel', '--git-common-dir'], GIT_TIMEOUT_MS);
  const [top, common = '.git'] = stdout.split(/\r?\n/);
  if (!ok || !top) return null;
  const root = resolve(top);
  const commonDir = resolve(cwd, common);
  return { root, repo: basename(basename(commonDir) === '.git' ? dirname(commonDir) : root), commonDir };
}

/**
 * The folder in which the session began, unless it has moved to another checkout. Agents often go into a subfolder, but Claude Code
 * reads its rules and hooks only from the folder in which it starts. `checkouts` has all folders that exist.
 */
function resumeFolder(session: SessionSummary, checkouts: ReadonlyMap<string, Checkout | null>): string | null {
  const { cli, cliVersion, cwd, startCwd } = session;
  const last = checkouts.get(cwd ?? '');
  if (!cwd || !startCwd || !last) return startCwd;
  const start = checkouts.get(startCwd);
  const isSameRepo = start?.commonDir === last.commonDir;
  const isBelow = !isSameRepo && isInside(cwd, startCwd); // a submodule, or one of several repositories in a folder
  if (start?.root === last.root || isBelow) return startCwd;
  const isBefore = (version: string) => (cliVersion ?? '').localeCompare(version, 'en', { numeric: true }) < 0;
  if (cli !== CLAUDE_SESSIONS || !isBefore('2.1.223')) return last.root;
  // Older versions find a session that began at the top of a checkout only from the same repository, and the oldest only from
  // the folder in which it began.
  const isFound = !isBefore('2.1.167') && start?.root === startCwd && isSameRepo;
  return isFound ? last.root : startCwd;
}

export function createWorkspaces(listSessions: () => LocalSessionList, now: () => number) {
  const cachedCheckoutOf = remembered(REPO_CACHE_TTL_MS, checkoutOf, now);

  return async function listWorkspaceSessions(): Promise<WorkspaceSessions> {
    const { tracking, sessions } = listSessions();
    const named = new Set(sessions.flatMap(({ cwd, startCwd }) => [cwd ?? '', startCwd ?? '']));
    const folders = [...named].filter(folder => existsSync(folder));
    const found = await mapLimit(folders, LOOKUP_CONCURRENCY, cachedCheckoutOf);
    const checkouts = new Map(folders.map((folder, i) => [folder, found[i]!]));
    return {
      tracking,
      sessions: sessions.map(session => {
        const { root = session.cwd, repo = null } = checkouts.get(session.cwd ?? '') ?? {};
        return { ...session, root, repo, resumeCwd: resumeFolder(session, checkouts) };
      }),
    };
  };
}
