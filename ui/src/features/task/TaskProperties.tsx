/*
 * Shows the fields of a task and saves each edit by itself. The lists of members, types and
 * sprints are loaded for the task's project and feed the select fields, while the statuses come
 * from the parent. A field's onSave builds an edit with taskEdits and gives it to one shared save
 * function, which passes it to saveTaskEdit together with onTaskPatched. Lists that fail to load
 * are named above the fields, with a button to retry, and the other fields stay usable.
 */
import type { ReactNode } from 'react';
import { useAnswerInSight } from '../../api/answer.js';
import { isV4, type Source } from '../../api/source.js';
import type { PatchTask, TaskDetail } from '../../api/task-detail.js';
import { taskEdits, type TaskEdit } from '../../api/task-edits.js';
import { checkDuration, checkStoryPoints, formatDuration } from '../../api/task-fields.js';
import { currentStatus, fetchSprints, fetchTaskTypes, type TaskStatus } from '../../api/tasks.js';
import { Badge } from '../../kit/badge.js';
import { cx } from '../../kit/cx.js';
import { AgentField } from '../../shared/agents/AgentField.js';
import { InlineDateField } from '../../shared/fields/InlineDateField.js';
import { InlineSelectField } from '../../shared/fields/InlineSelectField.js';
import { InlineTextField } from '../../shared/fields/InlineTextField.js';
import { MemberAvatar } from '../../shared/tasks/MemberAvatar.js';
import { TaskTypeBadge } from '../../shared/tasks/task-badges.js';
import { priorityOptions, statusOptions, typeOptions } from '../../shared/tasks/task-options.js';
import { saveTaskEdit } from '../../shared/tasks/save-task-edit.js';
import { projectMembers } from './project-members.js';
import { formatShortDate } from './task-dates.js';

/** The choices in the fields. If a list cannot be loaded, only its own field has no choices. */
function useProjectLists(projectId: number, source: Source) {
  // The three requests depend on the same project and source, so their keptAs names are what tells
  // them apart.
  const about = [projectId, source];
  const assignees = useAnswerInSight(() => projectMembers(projectId, source), about, { keptAs: 'members' });
  const types = useAnswerInSight(() => fetchTaskTypes(projectId, source), about, { keptAs: 'task types' });
  const sprints = useAnswerInSight(() => fetchSprints(projectId, source), about, { keptAs: 'sprints' });
  // The user sees these keys: if types and sprints fail, the message reads 'Could not load types,
  // sprints.'
  const lists = { assignees, types, sprints };
  // A list counts as failed only if it has an error and is not loading, so one that is being
  // loaded again is not reported. The values are undefined until there is an answer.
  return {
    assignees: assignees.value,
    types: types.value,
    sprints: sprints.value,
    failed: Object.entries(lists).flatMap(([name, { error, loading }]) => (error && !loading ? [name] : [])),
    // Reloads all three lists, including those that loaded well.
    retry() {
      for (const list of Object.values(lists)) list.reload();
    },
  };
}

/**
 * The panel is a full-width block that becomes a side column once its container is wide enough.
 * The stack is a container itself, so the 210px limit in PropertyRow is measured against its own
 * width. The card changes to two columns by the width of the window, not of a container.
 */
const layouts = {
  panel: {
    box: 'w-full border-b px-4 py-3 @3xl:w-80 @3xl:border-b-0 @3xl:border-l',
    rows: 'grid-cols-2 @3xl:grid-cols-1',
  },
  stack: { box: 'w-full @container', rows: 'grid-cols-1' },
  card: { box: 'w-full', rows: 'sm:grid-cols-2' },
};

/**
 * Gives a dt and a dd, so it has to stand inside the dl of TaskProperties.
 */
const PropertyRow = ({ label, children }: { label: string; children: ReactNode }) => (
  // If there is no room beside it, the label is above the field.
  <div className="flex min-h-8 min-w-0 items-center @max-[210px]:block @max-[210px]:pt-2">
    <dt className="w-[5.75rem] flex-none text-muted-foreground @max-[210px]:text-sm">{label}</dt>
    <dd className="-mr-2 max-w-80 min-w-0 flex-1 @max-[210px]:-ml-2">{children}</dd>
  </div>
);

/** A value that cannot be changed, in line with the text of the fields. */
const Fixed = ({ children }: { children: ReactNode }) => <span className="block px-[9px]">{children}</span>;

/**
 * Zero is a real value here: 0 gives '0', while null, undefined and an empty string give null. A
 * priority or story points of 0 would be lost with a plain check for truth.
 */
const selectValue = (value: unknown) => (value === null || value === undefined || value === '' ? null : String(value));
/**
 * For an id, zero means that nothing is chosen, so 0 gives null just like a missing id, and 7
 * gives '7'.
 */
const idOrNull = (value: number | null | undefined) => (value ? String(value) : null);

interface FieldsProps {
  task: TaskDetail;
  save: (edit: TaskEdit) => Promise<void>;
}

interface ChoicesProps extends FieldsProps, Pick<TaskPropertiesProps, 'statuses'> {
  /**
   * Types and sprints fall back to empty lists until they are loaded. Assignees have no such
   * default, because the field must tell a list that is not there yet, with an empty placeholder,
   * from a loaded one that lacks the assignee, with 'Not in this project'.
   */
  lists: ReturnType<typeof useProjectLists>;
}

/** The fields with values from the project. */
function Choices({ task, save, statuses, lists: { assignees, types = [], sprints = [] } }: ChoicesProps) {
  // Completed sprints are not offered as choices. The placeholder of the sprint field searches the
  // full list instead, so a task in a completed sprint still shows that sprint's title.
  const openSprints = sprints.filter(sprint => !sprint.completed_date);
  // Options hold their ids as strings, so the current value is turned into a string as well, or
  // the two would not match. The placeholders for status and type come from the task itself and so
  // do not depend on a loaded list.
  return (
    <>
      <PropertyRow label="Status">
        <InlineSelectField
          ariaLabel="Status"
          value={selectValue(currentStatus(task, statuses)?.id)}
          options={statusOptions(statuses)}
          placeholder={task.status_name || 'Status'}
          disabled={statuses.length === 0}
          onSave={choice => save(taskEdits.status(choice, statuses))}
        />
      </PropertyRow>
      <PropertyRow label="Priority">
        <InlineSelectField
          ariaLabel="Priority"
          value={selectValue(task.priority)}
          options={priorityOptions}
          onSave={choice => save(taskEdits.priority(choice))}
        />
      </PropertyRow>
      <PropertyRow label="Assignee">
        <InlineSelectField
          ariaLabel="Assignee"
          value={idOrNull(task.assign_to)}
          options={[...(assignees?.values() ?? [])].map(member => ({
            value: String(member.user_id),
            label: member.name,
            content: (
              <span className="flex items-center gap-1.5">
                <MemberAvatar member={member} source={task.source} />
                <span className="truncate">{member.name}</span>
              </span>
            ),
          }))}
          placeholder={assignees ? 'Not in this project' : ''}
          clearLabel="Unassigned"
          onSave={choice => save(taskEdits.assignee(choice))}
        />
      </PropertyRow>
      <PropertyRow label="Agent">
        <Agent task={task} />
      </PropertyRow>
      <PropertyRow label="Type">
        <InlineSelectField
          ariaLabel="Type"
          value={idOrNull(task.type_id)}
          options={typeOptions(types)}
          placeholder={<TaskTypeBadge shortName={task.type_short_name} name={task.type_name} />}
          onSave={choice => save(taskEdits.type(choice, types))}
        />
      </PropertyRow>
      <PropertyRow label="Sprint">
        <InlineSelectField
          ariaLabel="Sprint"
          value={idOrNull(task.milestone_id)}
          options={openSprints.map(({ id, title }) => ({ value: String(id), label: title }))}
          placeholder={sprints.find(({ id }) => id === task.milestone_id)?.title ?? ''}
          clearLabel="Backlog"
          onSave={choice => save(taskEdits.sprint(choice))}
        />
      </PropertyRow>
    </>
  );
}

/**
 * A v4 task gets a fixed note in place of the field, so AgentField is mounted only for tasks of
 * the other source.
 */
const Agent = ({ task }: { task: TaskDetail }) =>
  isV4(task) ? (
    <Fixed>
      <span className="text-muted-foreground" title="Agent activity for v4 tasks arrives with the Agent Board link to v4.">
        Not on v4 tasks yet
      </span>
    </Fixed>
  ) : (
    <AgentField taskId={task.id} taskUniqId={task.uniq_id} source={task.source} />
  );

/** The fields for a date or a number. */
const Amounts = ({ task, save }: FieldsProps) => (
  <>
    <PropertyRow label="Due date">
      <InlineDateField ariaLabel="Due date" value={task.due_date} onSave={day => save(taskEdits.dueDate(day))} />
    </PropertyRow>
    <PropertyRow label="Estimate">
      <InlineTextField
        ariaLabel="Estimate (HH:MM)"
        placeholder="HH:MM"
        value={formatDuration(task.estimated_hours)}
        validate={checkDuration}
        inputClassName="max-w-24 tabular-nums"
        onSave={text => save(taskEdits.estimate(text))}
      />
    </PropertyRow>
    <PropertyRow label="Story points">
      <InlineTextField
        ariaLabel="Story points"
        placeholder="0"
        value={selectValue(task.story_point)}
        validate={checkStoryPoints}
        inputClassName="max-w-24 tabular-nums"
        onSave={text => save(taskEdits.storyPoints(text))}
      />
    </PropertyRow>
  </>
);

/**
 * Takes the fields of the task directly as props, which is why TaskProperties spreads the task
 * into it. None of these rows gets a save function.
 */
const ReadOnly = ({ labels, dt_created, last_updated_at }: TaskDetail) => (
  <>
    <PropertyRow label="Labels">
      <Fixed>
        {labels.length === 0 ? (
          <span className="text-muted-foreground">None</span>
        ) : (
          <span className="flex flex-wrap gap-1">
            {labels.map(label => (
              <Badge key={label.id}>{label.name}</Badge>
            ))}
          </span>
        )}
      </Fixed>
    </PropertyRow>
    <PropertyRow label="Created">
      <Fixed>{formatShortDate(dt_created)}</Fixed>
    </PropertyRow>
    <PropertyRow label="Updated">
      <Fixed>{formatShortDate(last_updated_at)}</Fixed>
    </PropertyRow>
  </>
);

export interface TaskPropertiesProps {
  task: TaskDetail;
  /** The statuses of the task's project; may be empty. */
  statuses: readonly TaskStatus[];
  onTaskPatched: PatchTask;
  /**
   * Picks one of the layouts above. If it is left out, the panel is used, the only one with the
   * heading 'Properties'.
   */
  variant?: keyof typeof layouts;
}

/** All fields of a task except its texts. Each change is saved at once. */
export function TaskProperties({ task, statuses, onTaskPatched, variant = 'panel' }: TaskPropertiesProps) {
  const lists = useProjectLists(task.project.id, task.source);
  // The one way to save for all fields below. It binds the task and its source, so a field only
  // has to say what changes.
  const save = (edit: TaskEdit) => saveTaskEdit(task.id, task.source, edit, onTaskPatched);
  const layout = layouts[variant];
  return (
    <div className={layout.box}>
      {variant === 'panel' && <h2 className="mb-1 text-xs font-medium text-muted-foreground uppercase">Properties</h2>}
      {lists.failed.length > 0 && (
        <p role="alert" className="py-1 text-destructive">
          Could not load {lists.failed.join(', ')}.{' '}
          <button type="button" onClick={lists.retry} className="rounded-sm underline underline-offset-2">
            Retry
          </button>
        </p>
      )}
      <dl className={cx('grid gap-x-6', layout.rows)}>
        <Choices task={task} save={save} statuses={statuses} lists={lists} />
        <Amounts task={task} save={save} />
        <ReadOnly {...task} />
      </dl>
    </div>
  );
}
