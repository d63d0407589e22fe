// Changes of many tasks at once. The server reports which ones it refused.
import { anyText, integer, list, record } from '../../api/readers.js';
import { ApiError, requestApi } from '../../api/request.js';
import type { Source } from '../../api/source.js';
import { fetchTaskDetail } from '../../api/tasks.js';
import { discardDraftsOf } from '../../stores/drafts.js';
import { useWorkbench } from '../../stores/workbench.js';

const readBulkResult = record({ failed: list(record({ id: integer, error: anyText })) });
export type BulkResult = ReturnType<typeof readBulkResult>;

const bulk = async (method: string, action: string, body: object, source: Source) =>
  readBulkResult(await requestApi({ method, path: `/scrum/api/tasks/${action}`, body, source }));

export const bulkSetStatus = (ids: readonly number[], statusId: number, source: Source) =>
  bulk('PATCH', 'status', { task_ids: ids, custom_status_id: statusId }, source);
/** Null takes the assignee away. */
export const bulkAssign = (ids: readonly number[], userId: number | null, source: Source) =>
  bulk('PATCH', 'assignee', { task_ids: ids, assign_to: userId }, source);
/** Null is the backlog. */
export const bulkMoveToSprint = (ids: readonly number[], sprintId: number | null, source: Source) =>
  bulk('PATCH', 'sprint', { task_ids: ids, milestone_id: sprintId }, source);

/** Closes the details of a task that was deleted, also of one that went with its parent. */
async function closeDetailsOfDeleted(ids: readonly number[], source: Source): Promise<void> {
  const { quickTask, setQuickTask } = useWorkbench.getState();
  if (quickTask?.source !== source) return;
  const isGone = (e: unknown) => e instanceof ApiError && e.status === 404;
  const gone = ids.includes(quickTask.id) || (await fetchTaskDetail(quickTask.id, source).then(() => false, isGone));
  if (gone && useWorkbench.getState().quickTask === quickTask) setQuickTask(null);
}

/** The newest go first. Deleting a parent also deletes its subtasks, which would then be reported as not found. */
export async function bulkDelete(ids: readonly number[], source: Source): Promise<BulkResult> {
  const result = await bulk('POST', 'bulk-delete', { task_ids: ids.toSorted((a, b) => b - a) }, source);
  const deleted = ids.filter(id => !result.failed.some(refused => refused.id === id));
  for (const id of deleted) discardDraftsOf(`task ${source} ${id}`);
  void closeDetailsOfDeleted(deleted, source);
  return result;
}
