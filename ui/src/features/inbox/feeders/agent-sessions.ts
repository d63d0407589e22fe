// Agent sessions of this computer that wait for the user or have ended.
import { agentName } from '#contract/agent-tools.js';
import { sessionMoment, sessionName, type SessionStatus, type WorkspaceSession } from '#contract/agents.js';
import type { MyTaskItem } from '../../../api/my-tasks.js';
import { liveResumeTarget, toolIdForCli } from '../../../shared/agents/agent-sessions.js';
import { useAutomationsState } from '../../../stores/automations.js';
import { isFresh, useInbox } from '../../../stores/inbox.js';
import { terminalOfProcess } from '../../../stores/terminal-sessions.js';
import { taskLabel } from '../task-label.js';
import { inboxTaskRef, upsert } from './rows.js';

/** A session in any other status gets no row. */
const SESSION_INBOX_TITLES: Partial<Record<SessionStatus, string>> = {
  needs_attention: 'Agent needs you',
  error: 'Agent stopped with an error',
  done: 'Agent finished',
};

/** Such as an agent in a tab that came back at the last start, and ended with the app. It has finished nothing. */
const wasOnlyOpened = ({ status, title, model, tokensOutput }: WorkspaceSession) =>
  status === 'done' && title === null && model === null && tokensOutput === 0;

/** An agent that has finished reminds its user a minute later. */
const REMINDER_MS = 120_000;

/**
 * The row of an automation's run tells how it has ended, so that its agent only has to tell that it waits. Whatever comes later is
 * between the agent and its user, except its end: that is mostly the next run's doing.
 */
function isToldByRun({ uuid, status, asks, phaseSince, pid }: WorkspaceSession): boolean {
  const runs = Object.values(useAutomationsState.getState().state?.runs ?? {}).flat();
  const terminal = pid !== null && terminalOfProcess(pid); // which session a run has is noted only seconds later
  const run = runs.find(({ sessionUuid, tabId }) => sessionUuid === uuid || (terminal && tabId === terminal));
  if (!run || asks) return false;
  if (run.endedAt === null) return status !== 'needs_attention';
  const toldUntil = run.endedAt + (status === 'needs_attention' ? REMINDER_MS : 0);
  return status === 'done' || (phaseSince ?? 0) < toldUntil;
}

/** By uniq id or by key. */
const findMyTask = (ref: string, items: readonly MyTaskItem[]) =>
  items.find(item => item.task.uniq_id === ref || inboxTaskRef(item).key.toLowerCase() === ref.toLowerCase());

/**
 * `lastMoments` holds each session's moment at the previous look, and is brought up to date. Returns whether the session has
 * news and its task is missing among `myTasks`, as one is that was created a moment ago.
 */
export function feedAgentSession(
  session: WorkspaceSession,
  lastMoments: Map<string, string>,
  myTasks: readonly MyTaskItem[],
): boolean {
  const { uuid, status, cli, taskRef, pid } = session;
  const previous = lastMoments.get(uuid);
  const moment = sessionMoment(session);
  lastMoments.set(uuid, moment);
  // Whoever has it work, or has answered it, knows how it stands. A question that ended with its agent still waits.
  const isAttended = status === 'working' || (status === 'idle' && pid !== null);
  if (isAttended && previous !== moment) useInbox.getState().markRead(`agent-${uuid}`);

  const at = session.lastEventAt ?? session.startedAt ?? 0;
  const statusText = SESSION_INBOX_TITLES[status];
  if (!statusText || !isFresh(at) || wasOnlyOpened(session)) return false;
  if (isToldByRun(session)) {
    useInbox.getState().leaveOut({ id: `agent-${uuid}`, at });
    return false;
  }

  const found = taskRef ? findMyTask(taskRef, myTasks) : undefined;
  const task = found && inboxTaskRef(found);
  const tool = agentName(toolIdForCli(cli));
  const toolAndPlace = [tool, session.branch || session.repo].filter(Boolean).join(' on ');
  const resume = liveResumeTarget(session);
  upsert(
    {
      id: `agent-${uuid}`,
      source: 'agent',
      title: `${statusText}: ${task ? taskLabel(task) : sessionName(session) || tool}`,
      body: toolAndPlace,
      at,
      attention: status !== 'done',
      ...(task && { task }),
      ...(resume && { resume }),
    },
    { renotify: previous !== undefined && previous !== moment },
  );
  return previous !== moment && !!taskRef && !task;
}

/** A session may go on after its row was written. Opening the row continues it, or a copy while it works elsewhere. */
export function renewResumeTargets(sessions: readonly WorkspaceSession[]): void {
  const targets = new Map(sessions.map(session => [session.uuid, liveResumeTarget(session)]));
  for (const item of useInbox.getState().items) {
    const resume = item.resume && targets.get(item.resume.uuid);
    if (resume) upsert({ ...item, resume });
  }
}
