/*
 * Edits a task's description and saves it only when the server still has the text that the draft
 * began with. Otherwise the save fails and the user has to choose between the two texts.
 */
import { fetchTaskDetail, notifyTaskUpdated, saveTaskDescription } from '../../api/tasks.js';
import { looksTheSame } from '../../shared/fields/editable-html.js';
import { RichTextField } from '../../shared/fields/RichTextField.js';
import { draftOf } from '../../stores/drafts.js';
import { textOf } from '#contract/values.js';
import type { PatchTask, TaskDetail } from '../../api/task-detail.js';

export function TaskDescription({ task, onTaskPatched }: { task: TaskDetail; onTaskPatched: PatchTask }) {
  const { id, message, source } = task;
  const draftKey = `description task ${source} ${id}`;
  const save = async (html: string) => {
    const { message: latest } = await fetchTaskDetail(id, source);
    if (!looksTheSame(latest ?? '', textOf(draftOf(draftKey)?.from))) {
      // Patched before the throw, so that the field receives the newer text to choose from.
      onTaskPatched({ message: latest ?? null });
      throw new Error('Somebody has changed the description meanwhile. Choose which text to keep.');
    }
    await saveTaskDescription(id, html, source);
    onTaskPatched({ message: html });
    // Reached only after a successful save.
    notifyTaskUpdated(id, source);
  };
  return <RichTextField draftKey={draftKey} source={source} html={message} onSave={save} />;
}
