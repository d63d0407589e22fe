import type { ReactNode } from 'react';
import type { TaskAgent } from '../../api/agent-board-records.js';
import type { BacklogTask, Member } from '../../api/backlog.js';
import type { Source } from '../../api/source.js';
import { CLOSED_LEGEND, type TaskType } from '../../api/tasks.js';
import { cx } from '../../kit/cx.js';
import { formatDueDate, isPast, parseServerTime } from '../../shared/format/dates.js';
import { formatUpdatedAgo } from '../../shared/format/format-time.js';
import { MemberAvatar, memberName } from '../../shared/tasks/MemberAvatar.js';
import { PriorityBadge, StatusBadge, StoryPointsBadge, TaskTypeBadge, TaskTypeIcon } from '../../shared/tasks/task-badges.js';
import { AgentCell } from './AgentCell.js';
import type { SortValue } from './sort.js';

export interface ListColumn {
  id: string;
  header: ReactNode;
  /** Its name in the columns menu; without one it is always shown. */
  option?: string;
  /** When the pane is too narrow, the column with the lowest number is hidden first. A column without a number is never hidden. */
  givesWay?: number;
  /** In pixels; the title takes the rest. */
  width?: number;
  cell?: (task: BacklogTask) => ReactNode;
  tooltip?: (task: BacklogTask) => string | undefined;
  /** The cell has no padding at its right edge. */
  tight?: boolean;
  /** A column without it cannot be sorted by. */
  sortValue?: (task: BacklogTask) => SortValue;
}

export interface ListLookups {
  members: ReadonlyMap<number, Member>;
  types: ReadonlyMap<number, TaskType>;
  /** By the name of the status. */
  statusColors: ReadonlyMap<string, string>;
  agents: ReadonlyMap<number, TaskAgent | null>;
  qaAgents: ReadonlyMap<number, TaskAgent | null>;
  /** In milliseconds. */
  now: number;
}

export const SELECT_COLUMN = 'select';
/** Other columns are hidden until the title has this many pixels. When no more can be hidden, the list scrolls sideways. */
const TITLE_WIDTH = 240;
/** Holds the columns menu in the header, and nothing in the rows. */
export const TRAILING_WIDTH = 32;

const dash = <span className="text-muted-foreground">-</span>;

const Assignee = ({ member, source }: { member: Member | undefined; source: Source }) =>
  member ? (
    <span className="flex min-w-0 items-center gap-1.5">
      <MemberAvatar member={member} source={source} />
      <span className="truncate">{memberName(member)}</span>
    </span>
  ) : (
    <span className="text-muted-foreground">Unassigned</span>
  );

function DueDate({ due_date, legend, now }: BacklogTask & { now: number }) {
  if (!due_date) return dash;
  const overdue = legend !== CLOSED_LEGEND && isPast(due_date, now);
  return (
    <span className={cx('text-sm tracking-tight tabular-nums', overdue && 'text-destructive')}>{formatDueDate(due_date)}</span>
  );
}

function Updated({ last_updated_at, now }: BacklogTask & { now: number }) {
  const time = parseServerTime(last_updated_at);
  return <span className="text-muted-foreground tabular-nums">{time === null ? '-' : formatUpdatedAgo(time, now)}</span>;
}

/** In their default order. */
export const buildListColumns = ({ members, types, statusColors, agents, qaAgents, now }: ListLookups): ListColumn[] => [
  { id: SELECT_COLUMN, header: '', width: 32 },
  {
    id: 'key',
    header: 'Key',
    width: 56,
    cell: task => <span className="font-mono text-sm text-muted-foreground">#{task.case_no}</span>,
    sortValue: task => task.case_no,
  },
  {
    id: 'title',
    header: 'Title',
    cell: task => (
      <span className="flex items-center gap-2">
        <TaskTypeIcon shortName={task.type_short_name} name={types.get(task.type_id)?.name} />
        <span dir="auto" className="truncate">
          {task.title}
        </span>
      </span>
    ),
    tooltip: task => task.title,
    sortValue: task => task.title,
  },
  {
    id: 'status',
    header: 'Status',
    width: 124,
    cell: task => <StatusBadge name={task.status_name} color={statusColors.get(task.status_name)} />,
    tooltip: task => task.status_name,
    sortValue: task => task.status_name,
  },
  {
    id: 'priority',
    header: 'Priority',
    option: 'Priority',
    givesWay: 7,
    width: 108,
    cell: task => <PriorityBadge priority={task.priority} />,
    sortValue: task => task.priority,
  },
  {
    id: 'assignee',
    header: 'Assignee',
    option: 'Assignee',
    width: 136,
    cell: task => <Assignee member={members.get(task.assign_to ?? 0)} source={task.source} />,
    tooltip(task) {
      const member = members.get(task.assign_to ?? 0);
      return member && memberName(member);
    },
    sortValue: task => task.assign_to || null,
  },
  {
    id: 'agent',
    header: 'Dev agent',
    option: 'Dev agent',
    givesWay: 6,
    width: 128,
    cell: task => <AgentCell agent={agents.get(task.id)} hint="worked on this task (not assigned)" />,
  },
  {
    id: 'qa_agent',
    header: 'QA agent',
    option: 'QA agent',
    givesWay: 5,
    width: 128,
    cell: task => <AgentCell agent={qaAgents.get(task.id)} hint="ran QA on this task (not assigned)" />,
  },
  {
    id: 'type',
    header: 'Type',
    option: 'Type',
    givesWay: 2,
    width: 104,
    cell: ({ type_id, type_short_name }) => {
      const type = types.get(type_id);
      return <TaskTypeBadge shortName={type?.short_name ?? type_short_name} name={type?.name} />;
    },
    tooltip: task => types.get(task.type_id)?.name,
    sortValue: task => task.type_id,
  },
  {
    id: 'due_date',
    header: 'Due',
    option: 'Due date',
    givesWay: 4,
    width: 84,
    tight: true,
    cell: task => <DueDate {...task} now={now} />,
    tooltip: task => formatDueDate(task.due_date),
    sortValue: task => task.due_date,
  },
  {
    id: 'story_point',
    header: 'SP',
    option: 'Story points',
    givesWay: 3,
    width: 44,
    tight: true,
    cell: task => <StoryPointsBadge points={task.story_point} shortName={task.type_short_name} />,
    sortValue: task => task.story_point,
  },
  {
    id: 'updated',
    header: 'Updated',
    option: 'Updated',
    givesWay: 1,
    width: 84,
    cell: task => <Updated {...task} now={now} />,
    tooltip: task => {
      const time = parseServerTime(task.last_updated_at);
      return time === null ? undefined : new Date(time).toLocaleString();
    },
    sortValue: task => task.last_updated_at,
  },
];

type Sized = Pick<ListColumn, 'id' | 'option' | 'width' | 'givesWay'>;

export const widthOf = (columns: readonly Sized[]): number =>
  columns.reduce((sum, { width = TITLE_WIDTH }) => sum + width, TRAILING_WIDTH);

/** Leaves out the columns that the user has hidden, and then those that do not fit. While the width is unknown, all fit. */
export function fitColumns<Column extends Sized>(columns: readonly Column[], hidden: readonly string[], available: number) {
  // The user may have hidden others in the spreadsheet.
  let visible = columns.filter(({ id, option }) => !option || !hidden.includes(id));
  const autoHidden: string[] = [];
  const yielding = visible.filter(column => column.givesWay).sort((a, b) => a.givesWay! - b.givesWay!);
  for (const next of available > 0 ? yielding : []) {
    if (widthOf(visible) <= available) break;
    visible = visible.filter(column => column !== next);
    autoHidden.push(next.id);
  }
  return { visible, autoHidden };
}
