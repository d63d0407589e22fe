import { useEffect, useRef, useState, type KeyboardEvent } from 'react';
import { Plus } from 'lucide-react';
import type { ProjectDetail } from '../../api/projects.js';
import type { NewTask } from '../../api/tasks.js';
import { markUserDone } from '../../api/user-busy.js';
import { Button } from '../../kit/button.js';
import { Checkbox } from '../../kit/checkbox.js';
import { Dialog, DialogCancel, DialogContent } from '../../kit/dialog.js';
import { TextArea } from '../../kit/text-area.js';
import { TextField } from '../../kit/text-field.js';
import { toast } from '../../kit/toaster.js';
import { useAgentProfiles } from '../../shared/agents/agent-profiles.js';
import { UnsavedEntries, UnsureNote } from '../../shared/fields/DraftNotes.js';
import { useEntries } from '../../shared/fields/use-entries.js';
import { useSentDraft } from '../../shared/fields/use-sent-draft.js';
import { discardChoicesAlone, discardDraft, draftOf } from '../../stores/drafts.js';
import { useSentKeys } from '../../stores/sent-drafts.js';
import {
  NEW_TASK_DEFAULTS,
  createTask,
  newTaskProblems,
  withOfferedChoices,
  type NewTaskChoices,
  type NewTaskForm,
} from './new-task.js';
import { NewTaskProperties } from './NewTaskProperties.js';

export interface NewTaskDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  project: ProjectDetail;
  /** The project's choices; null until the server has sent them. */
  lists: Omit<NewTaskChoices, 'agents'> | null;
  onCreated: (task: NewTask) => void;
  onOpenTask: (task: NewTask) => void;
}

interface SheetProps extends Omit<NewTaskDialogProps, 'open' | 'onOpenChange'> {
  another: boolean;
  onAnother: (another: boolean) => void;
  onClose: () => void;
}

const NO_LISTS = { types: [], members: [], sprints: [] };

const draftKeyOf = ({ source, id }: ProjectDetail) => `new task project ${source} ${id}`;

/** Mounted only while the dialog is open. */
function NewTaskSheet({ another, onAnother, onClose, onCreated, onOpenTask, project, lists }: SheetProps) {
  const draftKey = draftKeyOf(project);
  const agents = useAgentProfiles();
  const offered = (kept: NewTaskForm) => (lists ? withOfferedChoices(kept, { ...lists, agents }) : kept);
  const { value, setValue, send, isSending, isUnsure } = useSentDraft(draftKey, NEW_TASK_DEFAULTS);
  const { add, unsaved } = useEntries(draftKey, NEW_TASK_DEFAULTS, create);
  const title = useRef<HTMLInputElement>(null);
  const fields = useRef<HTMLFormElement>(null);
  const [tried, setTried] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);

  const form = offered(value);
  const problems = newTaskProblems(form, Boolean(project.task_type));
  const problem = Object.values(problems).find(Boolean) ?? null;
  const message = failure ?? (tried ? problem : null);
  const isRefused = (found: string | null) => (message !== null && found !== null) || undefined;
  const change = (fields: Partial<NewTaskForm>) => setValue(now => ({ ...now, ...fields }));

  async function create(asked: NewTaskForm): Promise<void> {
    markUserDone();
    const task = await createTask(project, offered(asked));
    onCreated(task);
    toast.success(`Created #${task.case_no} ${task.title}`, {
      action: {
        label: 'Open',
        onClick() {
          onClose(); // otherwise the dialog would cover the task
          onOpenTask(task);
        },
      },
    });
  }
  const submit = async () => {
    setFailure(null);
    setTried(problem !== null);
    if (problem || !fields.current!.checkValidity()) return; // the field itself reports a date that cannot be read
    if (another) {
      add({ ...form, title: '', description: '' }); // the next task is usually similar
      title.current?.focus();
    } else if ((await send(create, setFailure)) && !draftOf(draftKey)) onClose(); // otherwise the user is writing the next task
  };
  // If the submit button is disabled, a form ignores Enter, and the user would not learn what is wrong.
  const submitByKey = (event: KeyboardEvent) => {
    if (event.defaultPrevented) return; // the key has chosen an entry in a field's list
    if (event.key !== 'Enter' || event.nativeEvent.isComposing || !(event.target instanceof HTMLInputElement)) return;
    event.preventDefault();
    void submit();
  };

  return (
    <DialogContent
      title="New task"
      description="Add a task to this project. Only the title is required."
      className="[--width:560px]"
      onKeyDown={submitByKey}
      footer={
        <>
          <Checkbox
            checked={another}
            onCheckedChange={on => {
              onAnother(on === true);
              title.current?.focus(); // Enter creates the task there
            }}
            className="mr-auto"
          >
            Create another
          </Checkbox>
          <DialogCancel />
          <Button
            kind="primary"
            icon={<Plus />}
            busy={isSending}
            disabled={!isSending && problems.title !== null}
            onClick={() => void submit()}
            className="min-w-28"
          >
            {isSending ? 'Creating' : 'Create task'}
          </Button>
        </>
      }
    >
      <form ref={fields} className="flex flex-col gap-3">
        <TextField
          ref={title}
          size="lg"
          aria-label="Title"
          placeholder="Task title"
          problem={form.title.trim() && problems.title}
          aria-invalid={isRefused(problems.title)}
          value={form.title}
          onChange={event => change({ title: event.target.value })}
        />
        <TextArea
          aria-label="Description"
          placeholder="Description (optional)"
          problem={problems.description}
          value={form.description}
          onChange={event => change({ description: event.target.value })}
        />
        <NewTaskProperties
          form={form}
          onChange={change}
          project={project}
          problems={problems}
          isTypeRefused={isRefused(problems.type)}
          agents={agents}
          {...(lists ?? NO_LISTS)}
        />
        <UnsureNote shown={isUnsure} what="the task" />
        {/* Only failures are listed. Rows for tasks that are being created would move the buttons under the pointer. */}
        <UnsavedEntries entries={unsaved.filter(entry => !entry.isSending)} textOf={entry => entry.title} />
        {message && (
          <p role="alert" className="text-sm text-destructive">
            {message}
          </p>
        )}
      </form>
    </DialogContent>
  );
}

export function NewTaskDialog({ open, onOpenChange, ...props }: NewTaskDialogProps) {
  const [another, setAnother] = useState(false);
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      {open && <NewTaskSheet another={another} onAnother={setAnother} onClose={() => onOpenChange(false)} {...props} />}
    </Dialog>
  );
}

/**
 * The typed text is kept when the dialog closes. When the current project changes, the form is cleared, except for a task that is
 * being created, since the server may refuse it.
 */
export function useFormOfProject(project: ProjectDetail | null): void {
  const key = project && draftKeyOf(project);
  const last = useRef<string>(null);
  useEffect(() => {
    if (!key || key === last.current) return;
    // The choices that "Create another" has left are for the next task, not for a later visit.
    if (!last.current) discardChoicesAlone(key, 'title', 'description');
    else if (!useSentKeys.getState().keys.includes(last.current)) discardDraft(last.current);
    last.current = key;
  }, [key]);
}
