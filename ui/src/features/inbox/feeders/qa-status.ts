import { SOURCE_DESKTOP } from '#contract/data.js';
import type { QaStatus } from '#contract/qa.js';
import { useInbox } from '../../../stores/inbox.js';
import { rowTime, upsert } from './rows.js';

/** Half an hour. A failed start is tried again after 15 minutes, and the checks in between report no error. */
const SAME_ERROR_POLLS = 30;

/**
 * Reports QA runs that have started, and failed checks. `pollsSince` contains for each error how long ago it was reported last.
 * It counts polls, since there are no checks while the computer is asleep.
 */
export function feedQaStatus({ started, error, lastCheck }: QaStatus, pollsSince: Map<string, number>): void {
  for (const { taskId, taskKey, pr, at } of started) {
    const id = `qa-${taskId}-${pr.headSha || at}`;
    upsert({
      id,
      source: 'qa',
      title: `QA run started for ${taskKey}`,
      body: `PR #${pr.number} ${pr.title}`,
      at: rowTime(id, at),
      attention: false,
      task: { taskId, key: taskKey, title: pr.title, source: SOURCE_DESKTOP },
    });
  }
  for (const [known, polls] of pollsSince) pollsSince.set(known, polls + 1);
  if (!error) return;
  const id = 'qa-error';
  const isNews = (pollsSince.get(error) ?? Infinity) > SAME_ERROR_POLLS;
  pollsSince.set(error, 0);
  // A repeated failure moves its row up, but does not restore a row that was cleared.
  if (isNews || useInbox.getState().items.some(item => item.id === id)) {
    const at = rowTime(id, lastCheck);
    upsert({ id, source: 'qa', title: 'QA check failed', body: error, at, attention: true }, { renotify: isNews });
  }
}
