import { noteChange } from '../api/known-changes.js';
import { notifyTaskUpdated } from '../api/tasks.js';
import { flushChats, useHomeChat } from '../stores/chat/home-chat.js';
import { gatherEvents } from '../stores/chat/gather-events.js';

const ADDS_COMMENT = 'add_task_comment';

/** Informs the page of what agents do, for as long as the page exists. */
export function subscribeChatAndActivity(): void {
  if (!window.qv) return;
  const events = gatherEvents(useHomeChat.getState().apply);
  window.qv.chat.onEvent(events.gatherEvent);
  window.addEventListener('pagehide', () => {
    events.flush();
    flushChats();
  });
  // Screens load again what an agent has changed with the app's tools.
  window.qv.onAgentActivity(({ changed, taskId, tool, source }) => {
    if (!changed || !source || source === 'both') return;
    if (taskId) notifyTaskUpdated(taskId, source, tool === ADDS_COMMENT);
    for (const change of changed) noteChange({ ...change, source });
  });
}
