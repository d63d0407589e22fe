import { notifyTaskUpdated, saveTaskDescription } from '../../api/tasks.js';
import { RichTextField } from '../../shared/fields/RichTextField.js';
import type { PatchTask, TaskDetail } from '../../api/task-detail.js';

export function TaskDescription({ task, onTaskPatched }: { task: TaskDetail; onTaskPatched: PatchTask }) {
  const { id, message, source } = task;
  const save = async (html: string) => {
    await saveTaskDescription(id, html, source);
    onTaskPatched({ message: html });
    notifyTaskUpdated(id, source);
  };
  return <RichTextField html={message} onSave={save} />;
}
