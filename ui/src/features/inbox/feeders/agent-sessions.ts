// Reports agent sessions on this computer that wait for the user or have ended.
import { agentName } from '#contract/agent-tools.js';
import { sessionMoment, sessionName, type SessionStatus, type WorkspaceSession } from '#contract/agents.js';
import type { MyTaskItem } from '../../../api/my-tasks.js';
import { liveResumeTarget, toolIdForCli } from '../../../shared/agents/agent-sessions.js';
import { useAutomationsState } from '../../../stores/automations.js';
import { isFresh, useInbox } from '../../../stores/inbox.js';
import { terminalOfProcess } from '../../../stores/terminal-sessions.js';
import { taskName } from '../task-name.js';
import { inboxTaskRef, upsert } from './rows.js';

/** There is no row for any other status. */
const SESSION_INBOX_TITLES: Partial<Record<SessionStatus, string>> = {
  needs_attention: 'Agent needs you',
  error: 'Agent stopped with an error',
  done: 'Agent finished',
};

/** Whether the agent has done nothing, for example because its tab was only restored at the last start. */
const wasOnlyOpened = ({ status, title, model, tokensOutput }: WorkspaceSession) =>
  status === 'done' && title === null && model === null && tokensOutput === 0;

/** An agent that has finished reminds the user a minute later. */
const REMINDER_MS = 120_000;

/**
 * Whether the row of an automation's run covers the session. That row reports how the run has ended, so its agent only has to
 * report that it waits. Later, the user works with the agent, and its end is usually caused by the next run.
 */
function isToldByRun({ uuid, status, asks, phaseSince, pid }: WorkspaceSession): boolean {
  const runs = Object.values(useAutomationsState.getState().state?.runs ?? {}).flat();
  const terminal = pid !== null && terminalOfProcess(pid); // the run's session is known only some seconds later
  const run = runs.find(({ sessionUuid, tabId }) => sessionUuid === uuid || (terminal && tabId === terminal));
  if (!run || asks) return false;
  if (run.endedAt === null) return status !== 'needs_attention';
  const toldUntil = run.endedAt + (status === 'needs_attention' ? REMINDER_MS : 0);
  return status === 'done' || (phaseSince ?? 0) < toldUntil;
}

/** `ref` is the task's uniq id or its key. */
const findMyTask = (ref: string, items: readonly MyTaskItem[]) =>
  items.find(item => item.task.uniq_id === ref || inboxTaskRef(item).key.toLowerCase() === ref.toLowerCase());

/**
 * `lastMoments` contains the state of each session at the previous check, and is updated. Returns whether there is news about the
 * session and its task is missing in `myTasks`, perhaps because it has just been created.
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
  // The user knows the state of an agent that is working, or that was answered. A question whose agent has ended is still open.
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
      title: `${statusText}: ${task ? taskName(task) : sessionName(session) || tool}`,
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

/** The sessions in existing rows may have continued. Opening a row continues its session, or a copy if it is running elsewhere. */
export function renewResumeTargets(sessions: readonly WorkspaceSession[]): void {
  const targets = new Map(sessions.map(session => [session.uuid, liveResumeTarget(session)]));
  for (const item of useInbox.getState().items) {
    const resume = item.resume && targets.get(item.resume.uuid);
    if (resume) upsert({ ...item, resume });
  }
}
