import { MAY_BE_DONE } from '#contract/answers.js';
import { noteChange } from '../api/known-changes.js';
import { notifyTaskUpdated } from '../api/tasks.js';
import { flushChats, useHomeChat } from '../stores/chat/home-chat.js';
import { gatherEvents } from '../stores/chat/gather-events.js';

/** These tools also change other tasks than those in their input, such as a new subtask's parent or the tasks of a sprint. */
const CHANGES_OTHER_TASKS = /checklist|feature|sprint|subtask/;
const ADDS_COMMENT = 'add_task_comment';
const CHANGES_DEFECTS = /defect/;
const CHANGES_WIKI = /wiki|handoff/;

/** Informs the page of what agents do, for as long as the page exists. */
export function subscribeChatAndActivity(): void {
  if (!window.qv) return;
  const events = gatherEvents(useHomeChat.getState().apply);
  window.qv.chat.onEvent(events.take);
  window.addEventListener('pagehide', () => {
    events.flush();
    flushChats();
  });
  // Screens load again what an agent has changed with the app's tools.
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
