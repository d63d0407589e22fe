import { notifyTaskUpdated } from '../api/tasks.js';

/** Screens read a task again when an agent has changed it through the app's tools. */
export function subscribeAgentActivity(): void {
  window.qv?.onAgentActivity(({ ok, kind, item, taskId, source }) => {
    const changed = item?.id || taskId;
    if (ok && kind !== 'read' && changed && source && source !== 'both') notifyTaskUpdated(changed, source);
  });
}
