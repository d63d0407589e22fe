import type { Source } from '../../api/source.js';
import type { TaskChange, TaskEdit } from '../../api/task-edits.js';
import { notifyTaskUpdated, taskFieldRequest } from '../../api/tasks.js';
import { sendFieldEdit } from '../../stores/field-edits.js';

/** `onSaved` updates this screen, before the other screens are told to load the task again. */
export async function saveTaskEdit(
  taskId: number,
  source: Source,
  { field, body, change, text }: TaskEdit,
  onSaved: (change: TaskChange) => void,
): Promise<void> {
  await sendFieldEdit(`task ${source} ${taskId}`, taskFieldRequest(taskId, field, body, source), text);
  onSaved(change);
  notifyTaskUpdated(taskId, source);
}
