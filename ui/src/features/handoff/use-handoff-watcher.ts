// Watches, for as long as the page is open, for work that is handed to the user and for the merge of its pull request.
import { useEffect } from 'react';
import type { HandoffRecord } from '#contract/handoff-text.js';
import { myOpenHandoffs } from '../../api/handoffs.js';
import { startPoll } from '../../api/poll.js';
import { isV4 } from '../../api/source.js';
import { fetchTaskDetail } from '../../api/tasks.js';
import { connectedSources } from '../../api/wiki.js';
import { toTaskIdentity } from '../../shared/tasks/task-identity.js';
import { inboxClaim } from '../../stores/inbox-account.js';
import { useInbox, type MergedPullRequest } from '../../stores/inbox.js';
import { readStoredJson, tryWriteStored } from '../../stores/stored-values.js';
import { announceHandoff, handoffInboxItem } from './announce.js';
import { useHandoffSettings } from './handoff-settings.js';

const HANDOFF_POLL_MS = 60_000;
const MERGE_POLL_MS = 180_000;
const REMEMBERED_MAX = 500;

/** In these states an agent would deploy, so none starts without asking. */
const HANDOFF_ASK_FIRST_STATES: readonly HandoffRecord['state'][] = ['ready_to_deploy', 'merged'];
const HANDOFF_MERGE_WATCH_STATES: readonly HandoffRecord['state'][] = ['ready_to_merge', 'ready_to_deploy'];

const keyOf = ({ source, itemId }: HandoffRecord) => `${source}-${itemId}`;

/** The keys of what has been announced. While the storage is full they are kept here, or each poll would start the agent again. */
function announced(name: string) {
  let unsaved: string[] | undefined;
  return {
    /** Null when there is no list yet. */
    read(): Set<string> | null {
      const stored = unsaved ?? readStoredJson(name);
      return Array.isArray(stored) ? new Set(stored.filter(key => typeof key === 'string')) : null;
    },
    write(keys: Iterable<string>): void {
      const newest = [...new Set(keys)].slice(-REMEMBERED_MAX);
      unsaved = tryWriteStored(name, JSON.stringify(newest)) ? undefined : newest;
    },
  };
}

async function mergedPullRequest({ taskId, source }: HandoffRecord): Promise<MergedPullRequest | undefined> {
  if (!taskId) return undefined;
  const task = await fetchTaskDetail(taskId, source);
  const state = await window.qv.taskGit.state(task.project.uniq_id, toTaskIdentity(task));
  const pr = state.repo && state.pr;
  return pr?.state === 'MERGED' ? { number: pr.number, url: pr.url, base: pr.base } : undefined;
}

/** Answers the function that stops it. */
export function watchHandoffs(): () => void {
  const seenList = announced('qv.handoff.seen');
  const mergedList = announced('qv.handoff.merged');
  const { upsert } = useInbox.getState();
  let current: HandoffRecord[] = [];
  let stopped = false;
  let stopMergeChecks: (() => void) | undefined;

  async function poll(): Promise<void> {
    // To another person's list every open handoff would be new, and each could start an agent.
    const claim = inboxClaim.load().then(
      () => true,
      () => false,
    );
    const answers = await Promise.all((await connectedSources()).map(source => myOpenHandoffs(source).catch(() => null)));
    const isOwnList = await claim;
    if (stopped) return;
    current = answers.flatMap(handoffs => handoffs ?? []);
    const seen = seenList.read();
    for (const record of current) {
      const row = handoffInboxItem(record);
      const isNew = seen !== null && !seen.has(keyOf(record));
      upsert(row, { renotify: isNew });
      if (isNew) announceHandoff(row, !isOwnList || isV4(record) || HANDOFF_ASK_FIRST_STATES.includes(record.state));
    }
    // A first list that lacks a server's handoffs would make every one of them new at the next poll.
    if (seen || !answers.includes(null)) seenList.write([...(seen ?? []), ...current.map(keyOf)]);
    stopMergeChecks ??= startPoll(checkMerges, { every: MERGE_POLL_MS, first: 0 });
  }

  async function checkMerges(): Promise<void> {
    if (!useHandoffSettings.getState().watchMerges) return;
    const told = mergedList.read() ?? new Set();
    const watched = current.filter(record => !isV4(record) && HANDOFF_MERGE_WATCH_STATES.includes(record.state));
    for (const record of watched.filter(one => !told.has(keyOf(one)))) {
      const merged = await mergedPullRequest(record).catch(() => undefined); // the next check tries again
      if (stopped) return;
      if (!merged) continue;
      mergedList.write(told.add(keyOf(record)));
      const row = handoffInboxItem(record, merged);
      upsert(row, { renotify: true });
      announceHandoff(row, true);
    }
  }

  const stopPolls = startPoll(poll, { every: HANDOFF_POLL_MS, first: 0 });
  // A handoff made on this machine may be to the user, who would else wait up to a minute for it.
  const stopListening = window.qv.onAgentActivity(({ tool, ok }) => {
    if (ok && tool === 'create_handoff') poll().catch(() => {}); // the next poll tries again
  });
  return () => {
    stopListening();
    stopped = true;
    stopPolls();
    stopMergeChecks?.();
  };
}

export function useHandoffWatcher(): void {
  useEffect(watchHandoffs, []);
}
