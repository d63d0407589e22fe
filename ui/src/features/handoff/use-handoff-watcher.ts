// Watches, for as long as the page is open, for work that is handed to the user and for the merge of its pull request.
import { useEffect } from 'react';
import type { HandoffRecord } from '#contract/handoff-text.js';
import { myOpenHandoffs } from '../../api/handoffs.js';
import { startPoll } from '../../api/poll.js';
import { fetchMyProfile } from '../../api/profile.js';
import { sharedLoad } from '../../api/shared-load.js';
import { isV4 } from '../../api/source.js';
import { fetchTaskDetail } from '../../api/tasks.js';
import { connectedSources } from '../../api/wiki.js';
import { toTaskIdentity } from '../../shared/tasks/task-identity.js';
import { useInbox, type MergedPullRequest } from '../../stores/inbox.js';
import { readStored, readStoredJson, tryWriteStored, writeStored } from '../../stores/local-storage.js';
import { announceHandoff, handoffInboxItem } from './announce.js';
import { useHandoffSettings } from './handoff-settings.js';

const HANDOFF_POLL_MS = 60_000;
const MERGE_POLL_MS = 180_000;
const REMEMBERED_MAX = 500;
/** The server and the person whose handoffs the list of seen ones holds. */
const ACCOUNT_KEY = 'qv.handoff.account';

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
    forget(): void {
      unsaved = undefined;
      writeStored(name, null);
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

  // To another account's list every open handoff would be new, and each could start an agent. A sign-out ends the page, so
  // one answer is enough.
  const claimSeenList = sharedLoad(async () => {
    const [{ serverOrigin }, { email = '' }] = await Promise.all([window.qv.info(), fetchMyProfile()]);
    const [account, earlier] = [`${serverOrigin} ${email}`, readStored(ACCOUNT_KEY)];
    if (earlier !== null && earlier !== account) seenList.forget();
    writeStored(ACCOUNT_KEY, account);
    return true;
  }).load;

  async function poll(): Promise<void> {
    const claim = claimSeenList().catch(() => false);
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
