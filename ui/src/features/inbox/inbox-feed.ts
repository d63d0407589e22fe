// Starts the feeders: listens to events, and polls the rest.
import { SOURCE_DESKTOP, SOURCES } from '#contract/data.js';
import { onPageEvent } from '../../api/page-events.js';
import { startPoll } from '../../api/poll.js';
import type { Source } from '../../api/source.js';
import { inboxClaim } from '../../stores/inbox-account.js';
import { useInboxSyncStatus } from '../../stores/inbox-sync.js';
import { readMyTasks, renewMyTasks, tasksIn, useMyTaskStore } from '../../stores/my-tasks.js';
import { feedAgentActivity } from './feeders/agent-activity.js';
import { feedAgentSession, renewResumeTargets } from './feeders/agent-sessions.js';
import { feedChatReply } from './feeders/chat-replies.js';
import { feedQaStatus } from './feeders/qa-status.js';
import { countOwnComment, feedTaskUpdates, hasTaskSnapshot, noteOwnChange } from './feeders/task-updates.js';
import { feedWikiNotifications } from './feeders/wiki-notifications.js';
import { feedWikiPageUpdates } from './feeders/wiki-page-updates.js';
import { onFinishedReply } from './finished-reply.js';

const SESSION_POLL_MS = 30_000;
const QA_POLL_MS = 60_000;
const MY_TASKS_POLL_MS = 300_000;
const WIKI_POLL_MS = 60_000;

/** Fills the inbox until the signal is aborted. Later answers are ignored. */
export function startInboxFeed(signal: AbortSignal): void {
  if (signal.aborted) return;
  const lastMoments = new Map<string, string>();
  const qaErrors = new Map<string, number>();
  /** The servers whose tasks could not all be read the last time. */
  const unread = new Set<Source>(SOURCES);
  /** The servers whose tasks were never read for this inbox. */
  let unseen: Set<Source> | undefined;
  /** The servers whose tasks were neither read nor reported as failed yet. */
  const unheard = new Set<Source>(SOURCES);

  function markFailing(): void {
    if (!signal.aborted && !useInboxSyncStatus.getState().failing) useInboxSyncStatus.setState({ failing: true });
  }

  async function answerOf<T>(request: Promise<T>): Promise<T> {
    const answer = await request;
    signal.throwIfAborted();
    return answer;
  }

  async function syncTasks(source: Source): Promise<void> {
    const server = await answerOf(readMyTasks(source));
    const isComplete = server.error === null && !server.projects.some(({ failed }) => failed);
    if (isComplete) unread.delete(source);
    else unread.add(source);
    if (!isComplete) markFailing();
    else if (unread.size === 0) useInboxSyncStatus.setState({ failing: false, lastTaskSync: Date.now() });
    if (server.error !== null) return;
    unseen ??= new Set(hasTaskSnapshot() ? [] : SOURCES);
    feedTaskUpdates(source, server, unseen.delete(source));
    if (source === SOURCE_DESKTOP) await feedWikiPageUpdates(tasksIn(server), signal);
  }

  async function pollSessions(): Promise<void> {
    const { sessions } = await answerOf(window.qv.agentSessions());
    renewResumeTargets(sessions);
    if (unheard.size > 0) return; // the row of a session names its task, so the tasks have to be there first
    const myTasks = Object.values(useMyTaskStore.getState()).flatMap(tasksIn);
    const unnamed = sessions.filter(session => feedAgentSession(session, lastMoments, myTasks));
    if (unnamed.length === 0) return;
    // The rows exist already. They get the names of their tasks once the projects with new tasks were read.
    await Promise.all(SOURCES.map(source => answerOf(renewMyTasks(source)).then(pollSessions)));
  }

  async function pollTasks(source: Source): Promise<void> {
    await syncTasks(source).catch(markFailing);
    unheard.delete(source);
    await pollSessions();
  }

  async function pollQa(): Promise<void> {
    feedQaStatus(await answerOf(window.qv.qa.status()), qaErrors);
  }

  async function readActivityLog(): Promise<void> {
    const entries = await answerOf(window.qv.agentActivity());
    for (const entry of entries.toSorted((a, b) => Date.parse(a.at) - Date.parse(b.at))) feedAgentActivity(entry);
  }

  // Until the signed-in user is known, the rows would get into the previous user's inbox.
  const claimed = inboxClaim.load().catch(() => {});
  const poll = (round: () => Promise<void>, every: number) =>
    startPoll(() => claimed.then(round).catch(markFailing), { every, first: 0 });
  const stops = [
    onFinishedReply(feedChatReply),
    onPageEvent('qv:task-updated', ({ taskId, source, isComment }) => {
      if (!taskId || !source) return;
      noteOwnChange(source, taskId);
      if (isComment) countOwnComment(source, taskId);
    }),
    window.qv.onAgentActivity(feedAgentActivity),
    ...SOURCES.map(source => poll(() => pollTasks(source), MY_TASKS_POLL_MS)),
    poll(pollSessions, SESSION_POLL_MS),
    poll(pollQa, QA_POLL_MS),
    ...SOURCES.map(source => poll(() => feedWikiNotifications(source, signal), WIKI_POLL_MS)),
  ];
  for (const stop of stops) signal.addEventListener('abort', stop);
  claimed.then(readActivityLog).catch(markFailing);
}
