import { useRef, useState, type KeyboardEvent } from 'react';
import { flushSync } from 'react-dom';
import { Plus } from 'lucide-react';
import { useNewest } from '../../api/answer.js';
import type { BacklogPage } from '../../api/backlog.js';
import type { ProjectDetail } from '../../api/projects.js';
import { sentenceOf } from '../../api/sentence.js';
import { isV4 } from '../../api/source.js';
import { PRIORITY_OPTIONS } from '../../api/task-fields.js';
import type { NewTask } from '../../api/tasks.js';
import { Button } from '../../kit/button.js';
import { Checkbox } from '../../kit/checkbox.js';
import { DateField } from '../../kit/date-field.js';
import { Dialog, DialogCancel, DialogContent } from '../../kit/dialog.js';
import { Field } from '../../kit/field.js';
import { Select, type Option } from '../../kit/select.js';
import { TextArea } from '../../kit/text-area.js';
import { TextField } from '../../kit/text-field.js';
import { toast } from '../../kit/toaster.js';
import { memberName } from '../../shared/tasks/MemberAvatar.js';
import { agentOption, useAgentProfiles } from '../../shared/agents/agent-profiles.js';
import { typedSince } from '../../shared/fields/typed-since.js';
import {
  DESCRIPTION_MAX,
  NEW_TASK_DEFAULTS,
  NONE,
  createTask,
  newTaskProblems,
  offeredTypes,
  type NewTaskForm,
} from './new-task.js';

export interface NewTaskDialogProps extends Pick<BacklogPage, 'types' | 'members' | 'sprints'> {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  project: ProjectDetail;
  onCreated: (task: NewTask) => void;
  onOpenTask: (task: NewTask) => void;
}

const optionsOf = (none: string | null, options: readonly Option[]): Option[] =>
  none === null ? [...options] : [{ value: NONE, label: none }, ...options];
const byId = (id: number, label: string): Option => ({ value: String(id), label });
const priorities = PRIORITY_OPTIONS.map(({ value, label }) => byId(value, label));

interface SheetProps extends Pick<NewTaskDialogProps, 'types' | 'members' | 'sprints' | 'project'> {
  form: NewTaskForm;
  onChange: (changed: Partial<NewTaskForm>) => void;
  another: boolean;
  onAnother: (another: boolean) => void;
  creating: boolean;
  /** `isOpen` tells whether the dialog that started the request is still open. */
  create: (isOpen: () => boolean) => Promise<void>;
}

/** Mounted only while the dialog is open. What was typed is kept by NewTaskDialog. */
function NewTaskSheet({ form, onChange, another, onAnother, creating, create, project, types, members, sprints }: SheetProps) {
  const hasDefaultType = Boolean(project.task_type);
  const profiles = useAgentProfiles();
  const { begin } = useNewest();
  const title = useRef<HTMLInputElement>(null);
  const [tried, setTried] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);

  const problems = newTaskProblems(form, hasDefaultType);
  const problem = Object.values(problems).find(Boolean) ?? null;
  const message = failure ?? (tried ? problem : null);
  const isRefused = (found: string | null) => (message !== null && found !== null) || undefined;

  const submit = async () => {
    if (creating) return;
    setFailure(null);
    setTried(problem !== null);
    if (problem) return;
    const isOpen = begin();
    try {
      await create(isOpen);
      title.current?.focus(); // for the next one
    } catch (e) {
      if (isOpen()) setFailure(sentenceOf(e));
      else toast.error(sentenceOf(e));
    }
  };
  // A form whose submit button is disabled ignores Enter, and the user would not learn what is wrong.
  const submitByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing || !(event.target instanceof HTMLInputElement)) return;
    event.preventDefault();
    void submit();
  };
  const field = <Key extends keyof NewTaskForm>(key: Key) => ({
    value: form[key],
    onChange: (value: string) => onChange({ [key]: value }),
  });
  const text = (key: keyof NewTaskForm) => ({
    value: form[key],
    onChange: (event: { target: { value: string } }) => onChange({ [key]: event.target.value }),
  });

  return (
    <DialogContent
      title="New task"
      description="Add a task to this project. Only the title is required."
      className="[--width:560px]"
      onKeyDown={submitByKey}
      footer={
        <>
          <Checkbox checked={another} onCheckedChange={on => onAnother(on === true)} className="mr-auto">
            Create another
          </Checkbox>
          <DialogCancel />
          <Button
            kind="primary"
            icon={<Plus />}
            busy={creating}
            disabled={!creating && problems.title !== null}
            onClick={() => void submit()}
            className="min-w-28"
          >
            {creating ? 'Creating' : 'Create task'}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <TextField
          ref={title}
          size="lg"
          aria-label="Title"
          placeholder="Task title"
          maxLength={255}
          aria-invalid={isRefused(problems.title)}
          {...text('title')}
        />
        <TextArea
          aria-label="Description"
          placeholder="Description (optional)"
          maxLength={DESCRIPTION_MAX}
          {...text('description')}
        />
        <div className="grid grid-cols-2 gap-3">
          <Field label="Type">
            <Select
              placeholder="Choose a type"
              options={optionsOf(
                hasDefaultType ? 'Project default' : null,
                offeredTypes(types).map(type => byId(type.id, type.name)),
              )}
              aria-invalid={isRefused(problems.type)}
              {...field('typeId')}
              value={form.typeId === NONE && !hasDefaultType ? undefined : form.typeId}
            />
          </Field>
          <Field label="Priority">
            <Select options={priorities} {...field('priority')} />
          </Field>
          <Field label="Assignee">
            <Select
              options={optionsOf(
                'Project default',
                members.map(member => byId(member.user_id, memberName(member))),
              )}
              {...field('assignee')}
            />
          </Field>
          {!isV4(project) && (
            <Field label="Agent">
              <Select options={optionsOf('No agent', profiles.map(agentOption))} {...field('agent')} />
            </Field>
          )}
          <Field label="Sprint">
            <Select
              options={optionsOf(
                'Backlog',
                sprints.map(sprint => byId(sprint.id, sprint.title)),
              )}
              {...field('sprint')}
            />
          </Field>
          <Field label="Due date">
            <DateField aria-label="Due date" value={form.dueDate || null} onChange={date => onChange({ dueDate: date ?? '' })} />
          </Field>
          <Field label="Story points">
            <TextField
              inputMode="numeric"
              placeholder="0"
              aria-invalid={problems.storyPoints !== null || undefined}
              {...text('storyPoints')}
            />
          </Field>
          <Field label="Estimate">
            <TextField placeholder="HH:MM" aria-invalid={problems.estimate !== null || undefined} {...text('estimate')} />
          </Field>
        </div>
        {message && (
          <p role="alert" className="text-sm text-destructive">
            {message}
          </p>
        )}
      </div>
    </DialogContent>
  );
}

/** Keeps what was typed until the task is created. Use the project as its React key. */
export function NewTaskDialog({ open, onOpenChange, project, onCreated, onOpenTask, ...lists }: NewTaskDialogProps) {
  const [form, setForm] = useState(NEW_TASK_DEFAULTS);
  const [another, setAnother] = useState(false);
  const [creating, setCreating] = useState(false);

  const create = async (isOpen: () => boolean) => {
    setCreating(true);
    try {
      const task = await createTask(project, form);
      onCreated(task);
      toast.success(`Created #${task.case_no} ${task.title}`, {
        action: {
          label: 'Open',
          onClick() {
            onOpenChange(false); // the dialog would cover the task; what was typed is kept
            onOpenTask(task);
          },
        },
      });
      const rest = (now: NewTaskForm) => ({
        ...now,
        title: typedSince(form.title, now.title),
        description: typedSince(form.description, now.description),
      });
      // If the dialog was closed and opened again meanwhile, the user is already typing the next task.
      // At once, as a key pressed before a later render would bring the sent texts back.
      flushSync(() => setForm(now => (another || now !== form ? rest(now) : NEW_TASK_DEFAULTS)));
      if (!another && isOpen()) onOpenChange(false);
    } finally {
      setCreating(false);
    }
  };

  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      {open && (
        <NewTaskSheet
          {...lists}
          project={project}
          form={form}
          onChange={changed => setForm(now => ({ ...now, ...changed }))}
          another={another}
          onAnother={setAnother}
          creating={creating}
          create={create}
        />
      )}
    </Dialog>
  );
}
