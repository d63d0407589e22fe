// What several screens need to know of an agent's session on this computer.
import { agentHas, AGENTS } from '#contract/agent-tools.js';
import type { SessionSummary, WorkspaceSession } from '#contract/agents.js';
import { showProcess, useWorkbench, type ResumeTarget } from '../../stores/workbench.js';
import { modelLabel } from './models.js';

/** The id of the agent tool, which sessions may store under another name. */
export const toolIdForCli = (cli: string): string => AGENTS.find(({ sessionName }) => sessionName === cli)?.id ?? cli;

export const sessionTokenTotal = (
  s: Pick<SessionSummary, 'tokensInput' | 'tokensOutput' | 'tokensCacheRead' | 'tokensCacheWrite'>,
): number => s.tokensInput + s.tokensOutput + s.tokensCacheRead + s.tokensCacheWrite;

export const lastPathSegment = (path: string): string => path.split(/[/\\]/).findLast(Boolean) ?? path;

/** The same folder may be written in several ways. On Windows, upper and lower case are the same too. */
export function sameFolder(a: string | null | undefined, b: string | null | undefined): boolean {
  const plain = (path: string) => {
    const slashed = path.replaceAll('\\', '/').replace(/\/+$/, '');
    return /^[a-z]:(\/|$)/i.test(slashed) ? slashed.toLowerCase() : slashed;
  };
  return Boolean(a && b) && plain(a!) === plain(b!);
}

/** The agent is working, or waits for the user in the middle of its work. */
export const isLiveStatus = (status: string): boolean => status === 'working' || status === 'needs_attention';

/** Whether the session can be continued in the details pane. */
export const canResumeSession = ({ resumeId, cli }: Pick<SessionSummary, 'resumeId' | 'cli'>): boolean =>
  Boolean(resumeId) && agentHas(toolIdForCli(cli), 'resume');

export const sessionLabel = ({ title, model }: Pick<SessionSummary, 'title' | 'model'>): string =>
  title || modelLabel(model) || 'Agent session';

/**
 * Null for a session that cannot be continued in the details pane. One that still runs elsewhere is forked: two programs in one
 * session would not see each other's work.
 */
export function liveResumeTarget(session: WorkspaceSession): ResumeTarget | null {
  const { uuid, resumeId, cli, resumeCwd: cwd, pid, status } = session;
  if (!resumeId || !canResumeSession(session)) return null;
  const title = sessionLabel(session);
  return { uuid, resumeId, toolId: toolIdForCli(cli), cli, cwd, pid, title, fork: isLiveStatus(status) };
}

/**
 * Continues the session in the details pane. An agent that waits for the user is shown in its own terminal tab: a second program
 * in its session would not see what the first one does, and a fork would lack its question. False when neither is possible.
 */
export function resumeSession(session: WorkspaceSession, title = sessionLabel(session)): boolean {
  const isForked = session.status === 'working' && agentHas(toolIdForCli(session.cli), 'forks');
  if (!isForked && showProcess(session.pid)) return true;
  const target = liveResumeTarget(session);
  if (target) useWorkbench.getState().setResumeTarget({ ...target, title });
  return target !== null;
}
