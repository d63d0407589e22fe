/*
 * Lays out the fields of the new task form and turns each edit into a small patch, such as {
 * priority: '2' }, for `onChange`. The form belongs to the dialog, which merges the patch and
 * passes the new form and its problems down again. Choices are held as text, so the ids of types,
 * members and sprints become strings here, and NONE stands for an entry that names no particular
 * one.
 */
import type { AgentProfile } from '../../api/agent-board-records.js';
import type { ProjectDetail } from '../../api/projects.js';
import { isV4 } from '../../api/source.js';
import { PRIORITY_OPTIONS } from '../../api/task-fields.js';
import { DateField } from '../../kit/date-field.js';
import { Field } from '../../kit/field.js';
import { Select, type Option } from '../../kit/select.js';
import { TextField } from '../../kit/text-field.js';
import { agentOption } from '../../shared/agents/agent-profiles.js';
import { memberName } from '../../shared/tasks/MemberAvatar.js';
import { NONE, newTaskProblems, offeredTypes, type NewTaskChoices, type NewTaskForm } from './new-task.js';

export interface NewTaskPropertiesProps extends NewTaskChoices {
  agents: readonly AgentProfile[];
  form: NewTaskForm;
  /**
   * Gets only the fields that changed; the caller has to keep the others.
   */
  onChange: (fields: Partial<NewTaskForm>) => void;
  project: ProjectDetail;
  /**
   * A field without a problem is null here, which is why the inputs below compare with null.
   */
  problems: ReturnType<typeof newTaskProblems>;
  /** The user has tried to create the task without a type. */
  isTypeRefused: true | undefined;
}

const byId = (id: number, label: string): Option => ({ value: String(id), label });
/**
 * Made once, as the priorities do not depend on the project.
 */
const priorities = PRIORITY_OPTIONS.map(({ value, label }) => byId(value, label));

/** All fields of a new task except its title and description, in two columns. */
export function NewTaskProperties({ form, onChange, project, problems, isTypeRefused, ...lists }: NewTaskPropertiesProps) {
  // A missing or zero task type counts as no default, and the user then has to choose one.
  const hasDefaultType = Boolean(project.task_type);
  const types = offeredTypes(lists.types).map(type => byId(type.id, type.name));
  const members = lists.members.map(member => byId(member.user_id, memberName(member)));
  const sprints = lists.sprints.map(sprint => byId(sprint.id, sprint.title));
  // The props that tie a select to one field of the form, for selects that report the bare value.
  const chosen = (key: keyof NewTaskForm) => ({
    value: form[key],
    onChange: (value: string) => onChange({ [key]: value }),
  });
  // The same for text inputs, which report an event instead of a value.
  const typed = (key: keyof NewTaskForm) => ({
    value: form[key],
    onChange: (event: { target: { value: string } }) => onChange({ [key]: event.target.value }),
  });

  // The type's `value` has to come after the spread to override it: without a default type, NONE
  // is not among the options, and undefined lets the placeholder show. The agent field is left out
  // for a v4 project. The due date is an empty string in the form but null in the date field, so
  // it is converted both ways.
  return (
    <div className="grid grid-cols-2 gap-3">
      <Field label="Type">
        <Select
          placeholder="Choose a type"
          options={hasDefaultType ? [{ value: NONE, label: 'Project default' }, ...types] : types}
          aria-invalid={isTypeRefused}
          {...chosen('typeId')}
          value={form.typeId === NONE && !hasDefaultType ? undefined : form.typeId}
        />
      </Field>
      <Field label="Priority">
        <Select options={priorities} {...chosen('priority')} />
      </Field>
      <Field label="Assignee">
        <Select options={[{ value: NONE, label: 'Project default' }, ...members]} {...chosen('assignee')} />
      </Field>
      {!isV4(project) && (
        <Field label="Agent">
          <Select options={[{ value: NONE, label: 'No agent' }, ...lists.agents.map(agentOption)]} {...chosen('agent')} />
        </Field>
      )}
      <Field label="Sprint">
        <Select options={[{ value: NONE, label: 'Backlog' }, ...sprints]} {...chosen('sprint')} />
      </Field>
      <Field label="Due date">
        <DateField aria-label="Due date" value={form.dueDate || null} onChange={date => onChange({ dueDate: date ?? '' })} />
      </Field>
      <Field label="Story points">
        <TextField
          inputMode="numeric"
          placeholder="0"
          aria-invalid={problems.storyPoints !== null || undefined}
          {...typed('storyPoints')}
        />
      </Field>
      <Field label="Estimate">
        <TextField placeholder="HH:MM" aria-invalid={problems.estimate !== null || undefined} {...typed('estimate')} />
      </Field>
    </div>
  );
}
