import { SOURCE_DESKTOP } from '#contract/data.js';
import type { QaStatus } from '#contract/qa.js';
import { useInbox } from '../../../stores/inbox.js';
import { rowTime, upsert } from './rows.js';

/** Tells of the QA runs that have started, and of a failed check. `memory` holds the error of the previous poll. */
export function feedQaStatus({ started, error, lastCheck }: QaStatus, memory: { error: string | null }): void {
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
  const id = 'qa-error';
  const isNews = error !== memory.error;
  // A check that goes on failing moves its row up, but does not bring back one that was cleared.
  if (error && (isNews || useInbox.getState().items.some(item => item.id === id))) {
    const at = rowTime(id, lastCheck);
    upsert({ id, source: 'qa', title: 'QA check failed', body: error, at, attention: true }, { renotify: isNews });
  }
  memory.error = error;
}
