import { sourceOf } from '../../api/source.js';
import { notifyTaskUpdated, saveTaskDescription } from '../../api/tasks.js';
import { RichTextField } from '../../shared/fields/RichTextField.js';
import type { PatchTask, TaskRecord } from '../../api/task-record.js';

export function TaskDescription({ task, onTaskPatched }: { task: TaskRecord; onTaskPatched: PatchTask }) {
  const { id, message } = task;
  const source = sourceOf(task);
  const save = async (html: string) => {
    await saveTaskDescription(id, html, source);
    onTaskPatched({ message: html });
    notifyTaskUpdated(id, source);
  };
  return <RichTextField html={message} onSave={save} />;
}
