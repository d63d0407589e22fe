import { notifyTaskUpdated } from '../api/tasks.js';
import { flushChats, useHomeChat } from '../stores/chat/home-chat.js';

/** Connects what agents do to the page, for as long as it lives. */
export function subscribeChatAndActivity(): void {
  if (!window.qv) return;
  window.qv.chat.onEvent(useHomeChat.getState().apply);
  window.addEventListener('pagehide', flushChats);
  // Screens read a task again when an agent has changed it through the app's tools.
  window.qv.onAgentActivity(({ ok, kind, item, taskId, source }) => {
    const changed = item?.id || taskId;
    if (ok && kind !== 'read' && changed && source && source !== 'both') notifyTaskUpdated(changed, source);
  });
}
