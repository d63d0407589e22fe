import { MAY_BE_DONE } from '#contract/answers.js';
import { noteChange } from '../api/known-changes.js';
import { notifyTaskUpdated } from '../api/tasks.js';
import { flushChats, useHomeChat } from '../stores/chat/home-chat.js';
import { gatherEvents } from '../stores/chat/gather-events.js';

/** These agent tools change tasks that they do not name: the owner of a checklist item, a new subtask's parent, a sprint's tasks. */
const CHANGES_OTHER_TASKS = /checklist|feature|sprint|subtask/;
const ADDS_COMMENT = 'add_task_comment';
const CHANGES_DEFECTS = /defect/;
const CHANGES_WIKI = /wiki|handoff/;

/** Connects what agents do to the page, for as long as it lives. */
export function subscribeChatAndActivity(): void {
  if (!window.qv) return;
  const events = gatherEvents(useHomeChat.getState().apply);
  window.qv.chat.onEvent(events.take);
  window.addEventListener('pagehide', () => {
    events.flush();
    flushChats();
  });
  // Screens read again what an agent has changed through the app's tools.
  window.qv.onAgentActivity(({ ok, summary, kind, tool, item, taskId, source }) => {
    const mayHaveChanged = kind !== 'read' && (ok || summary.endsWith(MAY_BE_DONE));
    if (!mayHaveChanged || !source || source === 'both') return;
    const changed = item?.id || taskId;
    if (changed) notifyTaskUpdated(changed, source, tool === ADDS_COMMENT);
    if (CHANGES_OTHER_TASKS.test(tool)) notifyTaskUpdated(undefined, source);
    if (CHANGES_DEFECTS.test(tool)) noteChange({ kind: 'defect', source });
    if (CHANGES_WIKI.test(tool)) noteChange({ kind: 'wiki', source });
  });
}
