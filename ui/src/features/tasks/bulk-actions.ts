// Changes of many tasks at once. The server says which ones it refused.
import { requestApi } from '../../api/request.js';

export interface BulkResult {
  failed: { id: number; error: string }[];
}

async function bulk(method: string, action: string, ids: readonly number[], change?: object): Promise<BulkResult> {
  const answer = await requestApi<Partial<BulkResult> | null>({
    method,
    path: `/scrum/api/tasks/${action}`,
    body: { task_ids: ids, ...change },
  });
  return { failed: answer?.failed ?? [] };
}

export const bulkSetStatus = (ids: readonly number[], statusId: number) =>
  bulk('PATCH', 'status', ids, { custom_status_id: statusId });
/** Null takes the assignee away. */
export const bulkAssign = (ids: readonly number[], userId: number | null) =>
  bulk('PATCH', 'assignee', ids, { assign_to: userId });
/** Null is the backlog. */
export const bulkMoveToSprint = (ids: readonly number[], sprintId: number | null) =>
  bulk('PATCH', 'sprint', ids, { milestone_id: sprintId });
/** The newest first: a subtask is newer than its parent, with which it would go, and then be missing when its turn comes. */
export const bulkDelete = (ids: readonly number[]) =>
  bulk(
    'POST',
    'bulk-delete',
    ids.toSorted((a, b) => b - a),
  );
