import type { WorkspaceSession } from '#contract/agents.js';
import { grouped } from '#contract/grouped.js';
import { isLiveStatus, lastPathSegment, sessionTokenTotal } from '../../../shared/agents/agent-sessions.js';

/** One folder and branch, with the sessions that ran there. */
export interface Workspace {
  /** "<folder in lower case>|<branch>". Everything that is stored about a workspace has this key. */
  key: string;
  root: string;
  repo: string | null;
  branch: string | null;
  /** This is the repository's main checkout, not one of its worktrees. */
  primary: boolean;
  taskRef: string | null;
  sessions: WorkspaceSession[];
  /** The sessions without a known parent, newest first, with the empty ones at the end. */
  topLevel: WorkspaceSession[];
  lastEventAt: number;
  activeSeconds: number;
  tokens: number;
  live: boolean;
  needsAttention: boolean;
}

const newestFirst = (a: { lastEventAt: number | null }, b: { lastEventAt: number | null }) =>
  (b.lastEventAt ?? 0) - (a.lastEventAt ?? 0);
/** Whether an agent was started and never given any work. */
const isEmpty = (session: WorkspaceSession) =>
  !session.title && sessionTokenTotal(session) === 0 && !isLiveStatus(session.status);
const emptyLast = (a: WorkspaceSession, b: WorkspaceSession) => Number(isEmpty(a)) - Number(isEmpty(b)) || newestFirst(a, b);
const folderOf = ({ root, cwd }: WorkspaceSession) => root || cwd || '';

/** Newest first. Sessions without a folder are left out. */
export function groupWorkspaces(all: readonly WorkspaceSession[]): Workspace[] {
  const known = new Set(all.map(({ uuid }) => uuid));
  const groups = grouped(all.filter(folderOf), session => `${folderOf(session).toLowerCase()}|${session.branch ?? ''}`);
  const workspaces = [...groups].map(([key, sessions]): Workspace => {
    const { repo, branch } = sessions[0]!;
    const root = folderOf(sessions[0]!);
    return {
      key,
      root,
      repo,
      branch,
      primary: lastPathSegment(root) === repo,
      taskRef: sessions.find(({ taskRef }) => taskRef)?.taskRef ?? null,
      sessions,
      topLevel: sessions.filter(({ parentUuid }) => !parentUuid || !known.has(parentUuid)).sort(emptyLast),
      lastEventAt: Math.max(...sessions.map(({ lastEventAt }) => lastEventAt ?? 0)),
      activeSeconds: sessions.reduce((sum, session) => sum + session.activeSeconds, 0),
      tokens: sessions.reduce((sum, session) => sum + sessionTokenTotal(session), 0),
      live: sessions.some(({ status }) => status === 'working'),
      needsAttention: sessions.some(({ status }) => status === 'needs_attention'),
    };
  });
  return workspaces.sort(newestFirst);
}

export const workspaceTitle = ({ branch, root }: Workspace): string => branch || lastPathSegment(root);
export const workspaceAgents = ({ topLevel }: Workspace): string[] => topLevel.map(({ cli }) => cli);
