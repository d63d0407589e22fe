import { request, text } from './channel.js';

export type SessionStatus = 'working' | 'needs_attention' | 'idle' | 'done' | 'error';

/** When a session ran, and the time and tokens that it has spent so far. */
export interface SessionTotals {
  /** Milliseconds since 1970, like all times here. */
  startedAt: number | null;
  lastEventAt: number | null;
  activeSeconds: number;
  tokensInput: number;
  tokensOutput: number;
  tokensCacheRead: number;
  tokensCacheWrite: number;
}

/** An agent's session on this machine. */
export interface SessionSummary extends SessionTotals {
  uuid: string;
  parentUuid: string | null;
  /** The id by which its tool reopens it; null when it cannot. */
  resumeId: string | null;
  cli: string;
  cwd: string | null;
  /** The folder in which it began: `cwd` follows an agent that changes its folder. */
  startCwd: string | null;
  cliVersion: string | null;
  branch: string | null;
  taskRef: string | null;
  model: string | null;
  status: SessionStatus;
  /** When the agent began to work, wait or rest as it does now. Another reminder of the same question does not change it. */
  phaseSince: number | null;
  /** The process that has the session open, if known. */
  pid: number | null;
  /** The agent has not ended its turn. After ten quiet minutes the session is idle all the same. */
  midTurn: boolean;
  /** The agent waits for an answer in the middle of its turn. With the status `needs_attention` alone, it may also have finished. */
  asks: boolean;
  title: string | null;
}

/** Identifies a session's current question, failure or end. The next one has another text, even after only a moment's work. */
export const sessionMoment = ({ status, phaseSince }: Pick<SessionSummary, 'status' | 'phaseSince'>): string =>
  `${status}@${phaseSince}`;

type SessionPlace = Pick<SessionSummary, 'title' | 'taskRef' | 'branch' | 'startCwd'>;

/**
 * A name by which people recognise the session, or the empty text. `taskRef` can be an id that only the server knows, so the
 * branch or the folder is named instead: both begin with the task's key.
 */
export function sessionName({ title, taskRef, branch, startCwd }: SessionPlace): string {
  const place = branch || startCwd?.split(/[/\\]/).findLast(Boolean);
  return title || (taskRef && place) || '';
}

export interface WorkspaceSession extends SessionSummary {
  /** The worktree that its folder lies in. */
  root: string | null;
  /** Identifies the repository, which all its worktrees share. */
  repo: string | null;
  /** Where its tool reopens it: in the folder in which it began, or at the top of the checkout to which it has moved since. */
  resumeCwd: string | null;
}

export interface LocalSessionList<Session = SessionSummary> {
  /** False while the user is signed out or has tracking turned off; there are no sessions then. */
  tracking: boolean;
  /** Newest first. */
  sessions: Session[];
}
export type WorkspaceSessions = LocalSessionList<WorkspaceSession>;

export const agents = {
  agentSessions: request('agents:sessions').as<() => WorkspaceSessions>(),
  /** The agent's last reply in a session; null when there is none, or its tool keeps no transcript. */
  agentLastMessage: request('agents:last-message', text).as<(uuid: string) => string | null>(),
  /** Where agents work on a task whose project has no code folder; made when missing. */
  agentTaskFolder: request('agents:task-folder', text, text).as<(key: string, taskUniqId: string) => string>(),
  /** The session in which workspace tools work on a task: the name, unless another task has it already. */
  agentTaskSession: request('agents:task-session', text, text).as<(name: string, taskUniqId: string) => string>(),
};
