// Changes of many tasks at once. The server says which ones it refused.
import { anyText, integer, list, record } from '../../api/readers.js';
import { requestApi } from '../../api/request.js';
import type { Source } from '../../api/source.js';
import { discardDraftsOf } from '../../stores/drafts.js';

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
/** The newest go first. Deleting a parent also deletes its subtasks, which would then be reported as not found. */
export async function bulkDelete(ids: readonly number[], source: Source): Promise<BulkResult> {
  const result = await bulk('POST', 'bulk-delete', { task_ids: ids.toSorted((a, b) => b - a) }, source);
  for (const id of ids) {
    if (!result.failed.some(refused => refused.id === id)) discardDraftsOf(`task ${source} ${id}`);
  }
  return result;
}
