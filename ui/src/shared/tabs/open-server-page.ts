import { sentenceOf } from '../../api/sentence.js';
import { isV4, type Source } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { toast } from '../../kit/toaster.js';
import { useWorkbench } from '../../stores/workbench.js';

/**
 * Shows a page of the server that a record belongs to. The desktop server's opens in a tab; web tabs are signed in there
 * and nowhere else, so pages of v4 production open in the system browser. Encode what the path takes from a record.
 */
export async function openServerPage({ path, title, source }: { path: string; title: string; source: Source }): Promise<void> {
  if (!isV4({ source })) return void useWorkbench.getState().openTab({ kind: 'web', title, params: { path } });
  try {
    const { liveOrigin } = await window.qv.info();
    await window.qv.openExternal(liveOrigin + path);
  } catch (e) {
    toast.error(sentenceOf(e));
  }
}

export const openTaskPage = (task: Pick<TaskDetail, 'uniq_id' | 'case_no' | 'source'>): Promise<void> =>
  openServerPage({
    path: `/dashboard#details/${encodeURIComponent(task.uniq_id)}`,
    title: `#${task.case_no}`,
    source: task.source,
  });
