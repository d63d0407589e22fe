// Looks for work that is handed to the user, and for the merge of its pull request, as long as the page is open.
import { useEffect } from 'react';
import { SOURCE_DESKTOP, SOURCE_V4, SOURCES } from '#contract/data.js';
import type { HandoffRecord } from '#contract/handoff-text.js';
import { myOpenHandoffs } from '../../api/handoffs.js';
import { startPoll } from '../../api/poll.js';
import { isV4, type Source } from '../../api/source.js';
import { fetchTaskDetail } from '../../api/tasks.js';
import { toTaskIdentity } from '../../shared/tasks/task-identity.js';
import { useHandoffSettings } from '../../stores/handoff-settings.js';
import { inboxClaim } from '../../stores/inbox-account.js';
import { useInbox, type MergedPullRequest } from '../../stores/inbox.js';
import { readStoredJson, writeStoredJson } from '../../stores/stored-values.js';
import { announceHandoff, handoffInboxItem } from './announce.js';

const HANDOFF_POLL_MS = 60_000;
const MERGE_POLL_MS = 180_000;
const REMEMBERED_MAX = 500;

/** In these states an agent would deploy, so none starts without asking. */
const HANDOFF_ASK_FIRST_STATES: readonly HandoffRecord['state'][] = ['ready_to_deploy', 'merged'];
const HANDOFF_MERGE_WATCH_STATES: readonly HandoffRecord['state'][] = ['ready_to_merge', 'ready_to_deploy'];

const keyOf = ({ source, itemId }: HandoffRecord) => `${source}-${itemId}`;

const SEEN_KEYS = { [SOURCE_DESKTOP]: 'qv.handoff.seen', [SOURCE_V4]: 'qv.handoff.seen.v4' };
const MERGED_KEY = 'qv.handoff.merged';
/**
 * A list without this entry comes from a version that did not recognise handoffs in projects such as "QA 2". All old handoffs
 * there are still open, and must not be reported as new.
 */
const WITH_BLANKS = 'with blanks';

/** The keys of the handoffs that were announced; null if there is no list yet. */
function readAnnounced(name: string): Set<string> | null {
  const stored = readStoredJson(name);
  return Array.isArray(stored) ? new Set(stored.filter(key => typeof key === 'string')) : null;
}

/** Forgets the oldest, but none that is still open: it would be announced as new, and could start an agent. */
function writeAnnounced(name: string, keys: ReadonlySet<string>, handoffs: readonly HandoffRecord[]): void {
  const open = [WITH_BLANKS, ...handoffs.map(keyOf)].filter(key => keys.has(key));
  const closed = [...keys].filter(key => !open.includes(key));
  writeStoredJson(name, [...closed.slice(-REMEMBERED_MAX), ...open]);
}

async function mergedPullRequest({ taskId, source }: HandoffRecord): Promise<MergedPullRequest | undefined> {
  if (!taskId) return undefined;
  const task = await fetchTaskDetail(taskId, source);
  const state = await window.qv.taskGit.state(task.project.uniq_id, toTaskIdentity(task));
  const pr = state.repo && state.pr;
  return pr?.state === 'MERGED' ? { number: pr.number, url: pr.url, base: pr.base } : undefined;
}

/** Returns a function that stops it. */
export function watchHandoffs(): () => void {
  const { upsert } = useInbox.getState();
  /** The last answer of each server. */
  const current = new Map<Source, HandoffRecord[]>();
  let stopped = false;
  let stopMergeChecks: (() => void) | undefined;

  async function poll(source: Source): Promise<void> {
    // In another user's list, every open handoff would be new, and each could start an agent.
    const claim = inboxClaim.load().then(
      () => true,
      () => false,
    );
    const handoffs = await myOpenHandoffs(source).catch(() => null);
    const isOwnList = await claim;
    if (stopped || !handoffs) return;
    current.set(source, handoffs);
    const seen = readAnnounced(SEEN_KEYS[source]);
    for (const record of handoffs) {
      const row = handoffInboxItem(record);
      const wasRecognised = seen?.has(WITH_BLANKS) || !record.taskKey.includes(' ');
      const isNew = seen !== null && wasRecognised && !seen.has(keyOf(record));
      upsert(row, { renotify: isNew });
      if (isNew) announceHandoff(row, !isOwnList || isV4(record) || HANDOFF_ASK_FIRST_STATES.includes(record.state));
    }
    writeAnnounced(SEEN_KEYS[source], new Set([...(seen ?? []), WITH_BLANKS, ...handoffs.map(keyOf)]), handoffs);
    stopMergeChecks ??= startPoll(checkMerges, { every: MERGE_POLL_MS, first: 0 });
  }

  async function checkMerges(): Promise<void> {
    if (!useHandoffSettings.getState().watchMerges) return;
    const told = readAnnounced(MERGED_KEY) ?? new Set();
    const watched = [...current.values()]
      .flat()
      .filter(record => !isV4(record) && HANDOFF_MERGE_WATCH_STATES.includes(record.state));
    for (const record of watched.filter(one => !told.has(keyOf(one)))) {
      const merged = await mergedPullRequest(record).catch(() => undefined); // the next check tries again
      if (stopped) return;
      if (!merged) continue;
      writeAnnounced(MERGED_KEY, told.add(keyOf(record)), watched);
      const row = handoffInboxItem(record, merged);
      upsert(row, { renotify: true });
      announceHandoff(row, true);
    }
  }

  // Each server has its own poll, so that one that does not answer does not delay the other.
  const stopPolls = SOURCES.map(source => startPoll(() => poll(source), { every: HANDOFF_POLL_MS, first: 0 }));
  return () => {
    stopped = true;
    for (const stop of stopPolls) stop();
    stopMergeChecks?.();
  };
}

export function useHandoffWatcher(): void {
  useEffect(watchHandoffs, []);
}
