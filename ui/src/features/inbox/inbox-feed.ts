// Runs the feeders: listens to what is pushed, and polls the rest.
import { SOURCES } from '#contract/data.js';
import type { SessionStatus } from '#contract/agents.js';
import { allMyTasks, type MyTaskItem } from '../../api/my-tasks.js';
import { onPageEvent } from '../../api/page-events.js';
import { startPoll } from '../../api/poll.js';
import { inboxClaim } from '../../stores/inbox-account.js';
import { useInboxSyncStatus } from '../../stores/inbox-sync.js';
import { feedAgentActivity } from './feeders/agent-activity.js';
import { feedAgentSession } from './feeders/agent-sessions.js';
import { feedChatReply } from './feeders/chat-replies.js';
import { feedQaStatus } from './feeders/qa-status.js';
import { feedTaskUpdates, snapshotKey } from './feeders/task-updates.js';
import { feedWikiNotifications } from './feeders/wiki-notifications.js';
import { feedWikiPageUpdates } from './feeders/wiki-page-updates.js';
import { onFinishedReply } from './finished-reply.js';

const SESSION_POLL_MS = 30_000;
const QA_POLL_MS = 60_000;
const MY_TASKS_POLL_MS = 300_000;
const WIKI_POLL_MS = 60_000;

/** Keeps the inbox filled until the signal aborts; answers that come after that are dropped. */
export function startInboxFeed(signal: AbortSignal): void {
  if (signal.aborted) return;
  const ownChanges = new Map<string, number>();
  const lastStatus = new Map<string, SessionStatus>();
  const qaMemory = { error: null };
  /** Undefined until the first task sync has ended, however it went. */
  let myTasks: readonly MyTaskItem[] | undefined;

  function markFailing(): void {
    if (!signal.aborted && !useInboxSyncStatus.getState().failing) useInboxSyncStatus.setState({ failing: true });
  }

  async function answerOf<T>(request: Promise<T>): Promise<T> {
    const answer = await request;
    signal.throwIfAborted();
    return answer;
  }

  async function syncTasks(): Promise<void> {
    const all = await answerOf(allMyTasks());
    myTasks = all.items;
    feedTaskUpdates(all, ownChanges);
    if (all.failed.length > 0 || all.v4Failed) markFailing();
    else useInboxSyncStatus.setState({ failing: false, lastTaskSync: Date.now() });
    await feedWikiPageUpdates(all.items, signal);
  }

  async function pollSessions(): Promise<void> {
    // A session's row names its task, so the tasks come first.
    if (!myTasks) return;
    const { sessions } = await answerOf(window.qv.agentSessions());
    for (const session of sessions) feedAgentSession(session, lastStatus, myTasks);
  }

  async function pollTasks(): Promise<void> {
    await syncTasks().catch(markFailing);
    myTasks ??= [];
    await pollSessions();
  }

  async function pollQa(): Promise<void> {
    feedQaStatus(await answerOf(window.qv.qa.status()), qaMemory);
  }

  async function readActivityLog(): Promise<void> {
    const entries = await answerOf(window.qv.agentActivity());
    for (const entry of entries.toSorted((a, b) => Date.parse(a.at) - Date.parse(b.at))) feedAgentActivity(entry);
  }

  // While nobody says who has signed in, the rows go to the last person's inbox.
  const claimed = inboxClaim.load().catch(() => {});
  const poll = (round: () => Promise<void>, every: number) =>
    startPoll(() => claimed.then(round).catch(markFailing), { every, first: 0 });
  const stops = [
    onFinishedReply(feedChatReply),
    onPageEvent('qv:task-updated', ({ taskId, source }) => {
      if (taskId && source) ownChanges.set(snapshotKey(source, taskId), Date.now());
    }),
    window.qv.onAgentActivity(feedAgentActivity),
    poll(pollTasks, MY_TASKS_POLL_MS),
    poll(pollSessions, SESSION_POLL_MS),
    poll(pollQa, QA_POLL_MS),
    ...SOURCES.map(source => poll(() => feedWikiNotifications(source, signal), WIKI_POLL_MS)),
  ];
  for (const stop of stops) signal.addEventListener('abort', stop);
  claimed.then(readActivityLog).catch(markFailing);
}
