import { sentenceOf } from '../../api/sentence.js';
import { isV4, type Source } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { toast } from '../../kit/toaster.js';
import { useWorkbench } from '../../stores/workbench.js';

/**
 * Opens a page on the server of a record. Pages of the desktop server open in a tab. Tabs are not signed in to v4 production, so
 * its pages open in the system browser. Values from a record must be encoded in the path.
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
