import { checkTaskTitle } from '../../api/task-fields.js';
import { taskEdits } from '../../api/task-edits.js';
import { cx } from '../../kit/cx.js';
import { InlineTextField } from '../../shared/fields/InlineTextField.js';
import { saveTaskEdit } from '../../shared/tasks/save-task-edit.js';
import type { PatchTask, TaskDetail } from '../../api/task-detail.js';

interface Props {
  task: TaskDetail;
  onTaskPatched: PatchTask;
  /** The size of the text. */
  className: string;
}

/** The heading of a task, which can be edited in place. */
export function TaskTitle({ task, onTaskPatched, className }: Props) {
  const { id, title, source } = task;
  return (
    <>
      {/* The field itself cannot be a heading. */}
      <h2 className="sr-only">{title}</h2>
      <InlineTextField
        ariaLabel="Title"
        value={title}
        validate={checkTaskTitle}
        onSave={text => saveTaskEdit(id, source, taskEdits.title(text), onTaskPatched)}
        wrap
        // The negative margin aligns the field's text, not its border, with other text.
        className={cx('-ml-[9px] w-[calc(100%+18px)]! font-semibold text-balance', className)}
        inputClassName={cx('font-semibold', className)}
      />
    </>
  );
}
