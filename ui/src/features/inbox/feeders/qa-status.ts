import { SOURCE_DESKTOP } from '#contract/data.js';
import type { QaStatus } from '#contract/qa.js';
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
  if (error) {
    const id = 'qa-error';
    const at = rowTime(id, lastCheck);
    upsert(
      { id, source: 'qa', title: 'QA check failed', body: error, at, attention: true },
      { renotify: error !== memory.error },
    );
  }
  memory.error = error;
}
