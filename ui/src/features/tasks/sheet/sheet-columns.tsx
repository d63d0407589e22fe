// The columns of the spreadsheet: how each shows a field of a task, and how it saves it.
import type { ReactNode } from 'react';
import type { TaskAgent } from '../../../api/agent-board-records.js';
import type { BacklogPage, BacklogTask } from '../../../api/backlog.js';
import { isV4, type Source } from '../../../api/source.js';
import { taskEdits, type TaskEdit } from '../../../api/task-edits.js';
import { checkDuration, checkStoryPoints, checkTaskTitle, formatDuration } from '../../../api/task-fields.js';
import { currentStatus } from '../../../api/tasks.js';
import { cx } from '../../../kit/cx.js';
import type { Option } from '../../../kit/select.js';
import { InlineSelectField } from '../../../shared/fields/InlineSelectField.js';
import { InlineTextField } from '../../../shared/fields/InlineTextField.js';
import { memberName } from '../../../shared/tasks/MemberAvatar.js';
import { TASK_AGENT_NO_RIGHTS_MESSAGE, assignTaskAgent } from '../../../shared/agents/task-agents.js';
import { StatusBadge } from '../../../shared/tasks/task-badges.js';
import { priorityOptions, statusOptions, typeOptions } from '../../../shared/tasks/task-options.js';
import { saveTaskEdit } from '../../../shared/tasks/save-task-edit.js';
import { AgentCell } from '../AgentCell.js';
import type { SortValue } from '../sort.js';
import { SheetDate } from './SheetDate.js';

/** The lists in which the ids in a task's fields are looked up. */
export type SheetLists = Pick<BacklogPage, 'members' | 'types' | 'statuses' | 'sprints'>;

/** What all rows share. It is memoised, as a new object would render all of them. */
export interface Sheet extends SheetLists {
  /** By column; their values are ids. */
  options: Record<'status' | 'priority' | 'assignee' | 'type' | 'sprint' | 'agent', readonly Option[]>;
  /** The server of these tasks. A cell may still be saving after the user has switched to another project. */
  source: Source;
  onPatched: (taskId: number, fields: Partial<BacklogTask>) => void;
  onOpenTask: (task: BacklogTask) => void;
}

/**
 * Values are strings, made the same way as in idText, so that member 7 and a task's assign_to of 7
 * both become '7' and match. The agents are passed in separately because they don't come with the
 * lists.
 */
export const sheetOptions = ({ members, types, statuses, sprints }: SheetLists, agent: readonly Option[]): Sheet['options'] => ({
  status: statusOptions(statuses),
  priority: priorityOptions,
  assignee: members.map(member => ({ value: String(member.user_id), label: memberName(member) })),
  type: typeOptions(types),
  sprint: sprints.map(({ id, title }) => ({ value: String(id), label: title })),
  agent,
});

export interface SheetCell {
  task: BacklogTask;
  agent: TaskAgent | null;
  qaAgent: TaskAgent | null;
  /**
   * Used by the dev agent cell alone; the other editors don't look at it.
   */
  mayAssign: boolean;
  sheet: Sheet;
}

/**
 * Ties an edit to the row's task and to the source of its sheet. The changed fields go back
 * through onPatched under the same task id, so the loaded row is patched even if the cell is no
 * longer rendered.
 */
const save = ({ task, sheet }: SheetCell, edit: TaskEdit) =>
  saveTaskEdit(task.id, sheet.source, edit, change => sheet.onPatched(task.id, change));

/**
 * 0 counts as no choice, like null and undefined. A task with assign_to 0 thus shows the
 * placeholder instead of looking for a member '0'.
 */
const idText = (id: number | null | undefined) => (id ? String(id) : null);
/** Read-only text gets the padding of the editors, so that both line up. */
const plain = 'block px-[9px]';
const dash = <span className={cx(plain, 'text-muted-foreground')}>-</span>;

interface Column {
  id: string;
  label: string;
  /** Its name in the columns menu; without one it is always shown. */
  option?: string;
  /** In pixels. */
  width: number;
  /**
   * SheetRow calls this as a plain function and does not render it as a component. Hooks must not
   * be used in it, as they would belong to the row and their number would change with the columns
   * in sight.
   */
  cell: (cell: SheetCell) => ReactNode;
  /** A field that is shown by a name is sorted by that name. A column without this cannot be sorted by. */
  sortValue?: (task: BacklogTask, lists: SheetLists) => SortValue;
}

/**
 * The entries of the columns menu follow this order. The ids are also the keys in the column
 * preferences and in the sort, so renaming one detaches it from what refers to it.
 */
export const SHEET_COLUMNS: readonly Column[] = [
  {
    id: 'key',
    label: 'Key',
    width: 72,
    cell: ({ task, sheet }) => (
      <button
        type="button"
        title="Open task"
        onClick={() => sheet.onOpenTask(task)}
        className="relative h-7 w-full rounded-md pr-5 pl-[9px] text-left font-mono text-sm text-muted-foreground mark-panel hover:bg-hover hover:text-foreground hover:mark focus-visible:mark"
      >
        {`#${task.case_no}`}
      </button>
    ),
    sortValue: task => task.case_no,
  },
  {
    id: 'title',
    label: 'Title',
    width: 320,
    // The title, story points and estimate columns use the same checks as the form for a new task,
    // so both accept the same input.
    cell: cell => (
      <InlineTextField
        ariaLabel="Title"
        title={cell.task.title}
        value={cell.task.title}
        validate={checkTaskTitle}
        onSave={text => save(cell, taskEdits.title(text))}
      />
    ),
    sortValue: task => task.title,
  },
  {
    id: 'status',
    label: 'Status',
    option: 'Status',
    width: 150,
    cell(cell) {
      const { task, sheet } = cell;
      // Without a list of statuses there is nothing to choose from, so the name that came with the
      // task is shown as text.
      if (sheet.statuses.length === 0)
        return (
          <span className={plain}>
            <StatusBadge name={task.status_name} />
          </span>
        );
      // If no status in the list fits the task, the value is null and the task's own status name
      // serves as the placeholder, so the user still sees it.
      return (
        <InlineSelectField
          ariaLabel="Status"
          value={idText(currentStatus(task, sheet.statuses)?.id)}
          options={sheet.options.status}
          placeholder={task.status_name || 'Status'}
          onSave={choice => save(cell, taskEdits.status(choice, sheet.statuses))}
        />
      );
    },
    // Taken from the task itself, so sorting works even when the list of statuses is empty.
    sortValue: task => task.status_name,
  },
  {
    id: 'priority',
    label: 'Priority',
    option: 'Priority',
    width: 120,
    cell: cell => (
      <InlineSelectField
        ariaLabel="Priority"
        value={String(cell.task.priority)}
        options={cell.sheet.options.priority}
        onSave={choice => save(cell, taskEdits.priority(choice))}
      />
    ),
    // The stored value is compared, not the label, which would give an alphabetical order.
    sortValue: task => task.priority,
  },
  {
    id: 'assignee',
    label: 'Assignee',
    option: 'Assignee',
    width: 160,
    cell: cell => (
      <InlineSelectField
        ariaLabel="Assignee"
        value={idText(cell.task.assign_to)}
        options={cell.sheet.options.assignee}
        clearLabel="Unassigned"
        placeholder="-"
        onSave={choice => save(cell, taskEdits.assignee(choice))}
      />
    ),
    // If no member has this id, the result is undefined and the task goes last in either
    // direction. For assign_to 0 that is the wanted place of an unassigned task.
    sortValue(task, { members }) {
      const member = members.find(({ user_id }) => user_id === task.assign_to);
      return member && memberName(member);
    },
  },
  {
    id: 'agent',
    label: 'Dev agent',
    option: 'Dev agent',
    width: 150,
    // An agent can be known for a task without being assigned to it; only then is assigned false,
    // and the field shows no choice. Clearing the field must be passed on as null, because
    // Number(null) would be 0. This cell doesn't use save: the agent is not a field of the task
    // row but comes from a map of its own. It has no sortValue, so its header can't be clicked to
    // sort.
    cell: ({ task, agent, mayAssign, sheet }) =>
      !isV4(sheet) ? (
        <InlineSelectField
          ariaLabel="Dev agent"
          value={idText(agent?.assigned === false ? null : agent?.id)}
          options={sheet.options.agent}
          clearLabel="No agent"
          placeholder="-"
          onSave={choice => assignTaskAgent(task, choice === null ? null : Number(choice))}
          disabled={!mayAssign}
          disabledReason={TASK_AGENT_NO_RIGHTS_MESSAGE}
        />
      ) : (
        dash
      ),
  },
  {
    id: 'qa_agent',
    label: 'QA agent',
    option: 'QA agent',
    width: 150,
    cell: ({ qaAgent }) => (
      <span className={plain}>
        <AgentCell agent={qaAgent} hint="ran QA on this task (not assigned)" />
      </span>
    ),
  },
  {
    id: 'type',
    label: 'Type',
    option: 'Type',
    width: 130,
    // There is no clearLabel here, unlike for the assignee and the sprint: a type can be replaced
    // but not removed.
    cell: cell => (
      <InlineSelectField
        ariaLabel="Type"
        value={idText(cell.task.type_id)}
        options={cell.sheet.options.type}
        placeholder="-"
        onSave={choice => save(cell, taskEdits.type(choice, cell.sheet.types))}
      />
    ),
    sortValue: (task, { types }) => types.find(type => type.id === task.type_id)?.name,
  },
  {
    id: 'sprint',
    label: 'Sprint',
    option: 'Sprint',
    width: 160,
    cell: cell => (
      <InlineSelectField
        ariaLabel="Sprint"
        value={idText(cell.task.milestone_id)}
        options={cell.sheet.options.sprint}
        clearLabel="Backlog"
        placeholder="-"
        onSave={choice => save(cell, taskEdits.sprint(choice))}
      />
    ),
    // A sprint that is not in the list gives undefined, so its task is sorted like one without a
    // sprint.
    sortValue: (task, { sprints }) => sprints.find(sprint => sprint.id === task.milestone_id)?.title,
  },
  {
    id: 'due_date',
    label: 'Due date',
    option: 'Due date',
    width: 150,
    cell: cell => (
      <SheetDate ariaLabel="Due date" value={cell.task.due_date} onSave={day => save(cell, taskEdits.dueDate(day))} />
    ),
    // Dates in the form 2026-05-10 are in order of time when compared as text, so they need no
    // parsing.
    sortValue: task => task.due_date,
  },
  {
    id: 'story_point',
    label: 'SP',
    option: 'Story points',
    width: 70,
    cell: cell => (
      <InlineTextField
        ariaLabel="Story points"
        value={idText(cell.task.story_point)}
        validate={checkStoryPoints}
        onSave={text => save(cell, taskEdits.storyPoints(text))}
      />
    ),
    sortValue: task => task.story_point,
  },
  {
    id: 'estimate',
    label: 'Estimate',
    option: 'Estimate',
    width: 100,
    cell: cell => (
      <InlineTextField
        ariaLabel="Estimate (HH:MM)"
        placeholder="HH:MM"
        value={formatDuration(cell.task.estimated_hours)}
        validate={checkDuration}
        onSave={text => save(cell, taskEdits.estimate(text))}
      />
    ),
    // Sorted by the stored value, not by the text that formatDuration makes of it.
    sortValue: task => task.estimated_hours,
  },
  {
    id: 'updated',
    label: 'Updated',
    option: 'Updated',
    width: 120,
    // Keeps the date part: 2026-05-10T08:30:00Z becomes 2026-05-10. The day is the one in the
    // timestamp, not converted to the user's time zone.
    cell: ({ task }) => (
      <span className={cx(plain, 'text-muted-foreground tabular-nums')}>{task.last_updated_at?.slice(0, 10) || '-'}</span>
    ),
    // The whole timestamp is compared, so tasks that show the same day are still ordered by time.
    sortValue: task => task.last_updated_at,
  },
];

/**
 * The last track holds the columns menu in the header. In the rows, the closing gap covers it by
 * spanning one cell more than the columns that are left.
 */
const TRAILING_WIDTH = 36;
const columnOf = new Map(SHEET_COLUMNS.map(column => [column.id, column]));
/**
 * The id must be one of SHEET_COLUMNS. For another one this returns undefined despite its type,
 * and the caller fails when it reads the width.
 */
export const sheetColumn = (id: string): Column => columnOf.get(id)!;

/** How the header and every row are laid out. The title takes the width that is left in a wide pane. */
export function sheetLayout(ids: readonly string[]): { width: number; template: string } {
  // For key, title and status the widths are 72, 320 and 150. With the trailing 36 the table is at
  // least 578px wide, and the template is 72px minmax(320px, 1fr) 150px 36px. In a narrower pane
  // the table scrolls sideways instead of squeezing its columns.
  const widths = ids.map(id => sheetColumn(id).width);
  const tracks = ids.map((id, i) => (id === 'title' ? `minmax(${widths[i]}px, 1fr)` : `${widths[i]}px`));
  return {
    width: widths.reduce((sum, width) => sum + width, TRAILING_WIDTH),
    template: [...tracks, `${TRAILING_WIDTH}px`].join(' '),
  };
}

/** The entries of the columns menu. */
export const SHEET_COLUMN_OPTIONS = SHEET_COLUMNS.flatMap(({ id, option }) => (option ? [{ id, label: option }] : []));
