import type { ReactNode } from 'react';
import { useAnswer } from '../../api/answer.js';
import { isV4, type Source } from '../../api/source.js';
import { checkDuration, checkStoryPoints, formatDuration, parseDuration } from '../../api/task-fields.js';
import {
  currentStatus,
  fetchSprints,
  fetchTaskTypes,
  notifyTaskUpdated,
  patchTaskField,
  setTaskStatus,
  type TaskStatus,
} from '../../api/tasks.js';
import { Badge } from '../../kit/badge.js';
import { cx } from '../../kit/cx.js';
import { AgentField } from '../../shared/agents/AgentField.js';
import { InlineDateField } from '../../shared/fields/InlineDateField.js';
import { InlineSelectField } from '../../shared/fields/InlineSelectField.js';
import { InlineTextField } from '../../shared/fields/InlineTextField.js';
import { MemberAvatar } from '../../shared/tasks/MemberAvatar.js';
import { TaskTypeBadge } from '../../shared/tasks/task-badges.js';
import { priorityOptions, statusOptions, typeOptions } from '../../shared/tasks/task-options.js';
import { projectMembers } from './project-members.js';
import { formatShortDate } from './task-dates.js';
import type { PatchTask, TaskDetail } from '../../api/task-detail.js';

/** What the fields offer. A list that fails leaves its field without choices, and the others work. */
function useProjectLists(projectId: number, source: Source) {
  const about = [projectId, source];
  const assignees = useAnswer(() => projectMembers(projectId, source), about);
  const types = useAnswer(() => fetchTaskTypes(projectId, source), about);
  const sprints = useAnswer(() => fetchSprints(projectId, source), about);
  const lists = { assignees, types, sprints };
  return {
    assignees: assignees.value,
    types: types.value,
    sprints: sprints.value,
    failed: Object.entries(lists).flatMap(([name, { error, loading }]) => (error && !loading ? [name] : [])),
    retry() {
      for (const list of Object.values(lists)) list.reload();
    },
  };
}

const layouts = {
  panel: {
    box: 'w-full border-b px-4 py-3 @3xl:w-80 @3xl:border-b-0 @3xl:border-l',
    rows: 'grid-cols-2 @3xl:grid-cols-1',
  },
  stack: { box: 'w-full @container', rows: 'grid-cols-1' },
  card: { box: 'w-full', rows: 'sm:grid-cols-2' },
};

const PropertyRow = ({ label, children }: { label: string; children: ReactNode }) => (
  // Where there is no room beside it, the label stands above the field.
  <div className="flex min-h-8 min-w-0 items-center @max-[210px]:block @max-[210px]:pt-2">
    <dt className="w-[5.75rem] flex-none text-muted-foreground @max-[210px]:text-sm">{label}</dt>
    <dd className="-mr-2 max-w-80 min-w-0 flex-1 @max-[210px]:-ml-2">{children}</dd>
  </div>
);

/** In line with the text of the fields. */
const Fixed = ({ children }: { children: ReactNode }) => <span className="block px-[9px]">{children}</span>;

const textOf = (value: unknown) => (value === null || value === undefined || value === '' ? null : String(value));
const idOrNull = (value: number | null | undefined) => (value ? String(value) : null);

export interface TaskPropertiesProps {
  task: TaskDetail;
  /** Of the task's project; may be empty. */
  statuses: readonly TaskStatus[];
  onStatusChanged: (statusId: number, name: string) => void;
  onTaskPatched: PatchTask;
  variant?: keyof typeof layouts;
}

/** Every field of a task that stands beside its text. Each edit is saved at once, on its own. */
export function TaskProperties({ task, statuses, onStatusChanged, onTaskPatched, variant = 'panel' }: TaskPropertiesProps) {
  const { id, project, source } = task;
  const { assignees, types, sprints, failed, retry } = useProjectLists(project.id, source);
  const save = async (field: string, body: object, change: Partial<TaskDetail>) => {
    await patchTaskField(id, field, body, source);
    onTaskPatched(change);
    notifyTaskUpdated(id, source);
  };

  const status = currentStatus(task, statuses);
  const saveStatus = async (value: string | null) => {
    const chosen = statuses.find(one => String(one.id) === value)!;
    await setTaskStatus(id, chosen.id, source);
    onStatusChanged(chosen.id, chosen.name);
    notifyTaskUpdated(id, source);
  };
  const sprint = sprints?.find(one => one.id === task.milestone_id);
  const layout = layouts[variant];
  return (
    <div className={layout.box}>
      {variant === 'panel' && <h2 className="mb-1 text-xs font-medium text-muted-foreground uppercase">Properties</h2>}
      {failed.length > 0 && (
        <p role="alert" className="py-1 text-destructive">
          Could not load {failed.join(', ')}.{' '}
          <button type="button" onClick={retry} className="rounded-sm underline underline-offset-2">
            Retry
          </button>
        </p>
      )}
      <dl className={cx('grid gap-x-6', layout.rows)}>
        <PropertyRow label="Status">
          <InlineSelectField
            ariaLabel="Status"
            value={textOf(status?.id)}
            options={statusOptions(statuses)}
            placeholder={task.status_name || 'Status'}
            disabled={statuses.length === 0}
            onSave={saveStatus}
          />
        </PropertyRow>
        <PropertyRow label="Priority">
          <InlineSelectField
            ariaLabel="Priority"
            value={textOf(task.priority)}
            options={priorityOptions}
            onSave={value => save('priority', { priority: Number(value) }, { priority: Number(value) })}
          />
        </PropertyRow>
        <PropertyRow label="Assignee">
          <InlineSelectField
            ariaLabel="Assignee"
            value={idOrNull(task.assign_to)}
            options={[...(assignees?.values() ?? [])].map(member => ({
              value: String(member.user_id),
              label: (
                <span className="flex items-center gap-1.5">
                  <MemberAvatar member={member} source={source} />
                  <span className="truncate">{member.name}</span>
                </span>
              ),
            }))}
            placeholder={assignees ? 'Not in this project' : ''}
            clearLabel="Unassigned"
            onSave={value => save('assignee', { assign_to: Number(value) }, { assign_to: Number(value) })}
          />
        </PropertyRow>
        <PropertyRow label="Agent">
          {isV4(task) ? (
            <Fixed>
              <span
                className="text-muted-foreground"
                title="Agent activity for v4 tasks arrives with the Agent Board link to v4."
              >
                Not on v4 tasks yet
              </span>
            </Fixed>
          ) : (
            <AgentField taskId={id} taskUniqId={task.uniq_id} source={source} />
          )}
        </PropertyRow>
        <PropertyRow label="Type">
          <InlineSelectField
            ariaLabel="Type"
            value={idOrNull(task.type_id)}
            options={typeOptions(types ?? [])}
            placeholder={<TaskTypeBadge shortName={task.type_short_name} />}
            onSave={value => {
              const type_id = Number(value);
              const type_short_name = types?.find(type => type.id === type_id)?.short_name ?? task.type_short_name ?? null;
              return save('type', { type_id }, { type_id, type_short_name });
            }}
          />
        </PropertyRow>
        <PropertyRow label="Sprint">
          <InlineSelectField
            ariaLabel="Sprint"
            value={idOrNull(task.milestone_id)}
            options={(sprints ?? []).filter(one => !one.completed_date).map(one => ({ value: String(one.id), label: one.title }))}
            placeholder={sprint?.title ?? ''}
            clearLabel="Backlog"
            onSave={value => {
              const milestone_id = value === null ? null : Number(value);
              return save('sprint', { milestone_id }, { milestone_id });
            }}
          />
        </PropertyRow>
        <PropertyRow label="Due date">
          <InlineDateField
            ariaLabel="Due date"
            value={task.due_date}
            onSave={date => save('due-date', { due_date: date ?? '' }, { due_date: date })}
          />
        </PropertyRow>
        <PropertyRow label="Estimate">
          <InlineTextField
            ariaLabel="Estimate (HH:MM)"
            placeholder="HH:MM"
            value={formatDuration(task.estimated_hours)}
            validate={checkDuration}
            inputClassName="max-w-24 tabular-nums"
            onSave={text => save('estimate', { estimated_hours: text.trim() }, { estimated_hours: parseDuration(text) })}
          />
        </PropertyRow>
        <PropertyRow label="Story points">
          <InlineTextField
            ariaLabel="Story points"
            placeholder="0"
            value={textOf(task.story_point)}
            validate={checkStoryPoints}
            inputClassName="max-w-24 tabular-nums"
            onSave={text => save('story-point', { story_point: Number(text) }, { story_point: Number(text) })}
          />
        </PropertyRow>
        <PropertyRow label="Labels">
          <Fixed>
            {task.labels.length === 0 ? (
              <span className="text-muted-foreground">None</span>
            ) : (
              <span className="flex flex-wrap gap-1">
                {task.labels.map(label => (
                  <Badge key={label.id}>{label.name}</Badge>
                ))}
              </span>
            )}
          </Fixed>
        </PropertyRow>
        <PropertyRow label="Created">
          <Fixed>{formatShortDate(task.dt_created)}</Fixed>
        </PropertyRow>
        <PropertyRow label="Updated">
          <Fixed>{formatShortDate(task.last_updated_at)}</Fixed>
        </PropertyRow>
      </dl>
    </div>
  );
}
