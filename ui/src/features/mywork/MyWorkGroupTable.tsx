/*
 * Draws the task list of My Work as one sticky table of column headings and a separate,
 * collapsible table for each group. The tables share their column widths and hiding rules, which
 * keeps the cells under their headings. A click on a row goes through the shared click handlers,
 * which can show the task in the details pane or open its tab, while Enter on the title opens the
 * tab directly. Which row is selected comes from the workbench store; whether a group is open and
 * how many rows it shows is local to that group.
 */
import { memo, useState, type KeyboardEvent } from 'react';
import { ChevronRight } from 'lucide-react';
import type { MyTaskItem } from '../../api/my-tasks.js';
import { Button } from '../../kit/button.js';
import { cx } from '../../kit/cx.js';
import { Cell, HeaderCell, Row, Table } from '../../kit/table.js';
import { formatDueDate, isPast } from '../../shared/format/dates.js';
import { useToday } from '../../shared/format/use-today.js';
import { openTaskTab } from '../../shared/tabs/open-task.js';
import { rowClicks } from '../../shared/tasks/row-clicks.js';
import { PriorityBars, StatusBadge, TaskTypeIcon } from '../../shared/tasks/task-badges.js';
import { useWorkbench } from '../../stores/workbench.js';
import type { MyWorkGroup } from './groups.js';

/** How many rows of a group are shown at first, and added with each "Load more". */
const MY_WORK_GROUP_ROWS = 25;

/** In a narrow pane, the project is hidden first, then the status, then the due date. */
const hiding = { project: '@max-[620px]:hidden', status: '@max-[520px]:hidden', due: '@max-[340px]:hidden' };

/**
 * The order must match the cells of both the headings and the rows. The title column has no width
 * of its own, so it can take the space that the others leave. A column that can disappear needs
 * the same hiding class here as on its cells.
 */
const widths = (
  <colgroup>
    <col className="w-9" />
    <col className="w-15" />
    <col />
    <col className={cx('w-40 @max-[800px]:w-28', hiding.project)} />
    <col className={cx('w-31 @max-[620px]:w-24', hiding.status)} />
    <col className={cx('w-28 @max-[620px]:w-26', hiding.due)} />
  </colgroup>
);

/**
 * This sticks to the top above the group headers, which stick just below it at top-7 with a lower
 * z-index.
 */
export const MyWorkColumns = () => (
  <Table className="sticky top-0 z-20 bg-background">
    {widths}
    <thead>
      <tr>
        <HeaderCell>
          <span className="sr-only">Priority</span>
        </HeaderCell>
        <HeaderCell>Key</HeaderCell>
        <HeaderCell>Title</HeaderCell>
        <HeaderCell className={hiding.project}>Project</HeaderCell>
        <HeaderCell className={hiding.status}>Status</HeaderCell>
        <HeaderCell className={hiding.due}>Due</HeaderCell>
      </tr>
    </thead>
  </Table>
);

const open = ({ task, source }: MyTaskItem) => openTaskTab(task, source);

/**
 * Created once for the module, so all rows and groups share the same pair of handlers. The first
 * callback shows a task in the details pane, the second opens its tab.
 */
const { onRowClick, onListClickCapture } = rowClicks<MyTaskItem>(({ task }) => useWorkbench.getState().setQuickTask(task), open);
export { onListClickCapture };

/**
 * Thanks to memo, loading more rows doesn't render the existing ones again as long as their item
 * objects stay the same.
 */
const TaskRow = memo(({ item }: { item: MyTaskItem }) => {
  const { task, projectName, source, statusColor } = item;
  const { id, case_no, title, type_short_name, type_name, status_name, priority, due_date } = task;
  const today = useToday();
  // The id alone is not enough, since tasks from two servers can share one; the row keys join both
  // for the same reason. The selector returns a boolean, so a new selection only renders the rows
  // whose answer changes.
  const shown = useWorkbench(({ quickTask }) => quickTask?.id === id && quickTask.source === source);
  /** Enter opens a task, as in the other lists. Space shows it in the details pane, like a click. */
  const press = (event: KeyboardEvent) => {
    // Other keys keep their default, so Space makes the button click, and that click bubbles up to
    // the row.
    if (event.key !== 'Enter') return;
    // Without this, Enter would also click the button, and the row would handle that click on top
    // of opening the tab.
    event.preventDefault();
    open(item);
  };
  return (
    <Row aria-selected={shown} onClick={() => onRowClick(item)} className="[&>td]:border-b!">
      <Cell className="pr-0 pl-3.5 leading-none">
        <PriorityBars priority={priority} />
      </Cell>
      <Cell className="font-mono text-sm text-muted-foreground">#{case_no}</Cell>
      <Cell title={title}>
        <span className="flex items-center gap-2">
          <TaskTypeIcon shortName={type_short_name} name={type_name} />
          {/* This button is for the keyboard. Clicks are handled by the row. */}
          <button type="button" dir="auto" onKeyDown={press} className="min-w-0 truncate rounded-sm text-left">
            {title}
          </button>
        </span>
      </Cell>
      <Cell title={projectName} className={cx('text-muted-foreground', hiding.project)}>
        {projectName}
      </Cell>
      <Cell className={hiding.status}>
        <StatusBadge name={status_name} color={statusColor} />
      </Cell>
      <Cell className={cx('tabular-nums', hiding.due, isPast(due_date, today) && 'text-destructive')}>
        {formatDueDate(due_date) || <span className="text-muted-foreground">-</span>}
      </Cell>
    </Row>
  );
});

export interface MyWorkGroupTableProps {
  group: MyWorkGroup;
  /** After another search, the group starts with its first rows again. */
  search: string;
  /**
   * Colours only the group's label; overdue dates are marked per row.
   */
  urgent: boolean;
}

export function MyWorkGroupTable({ group: { label, hint, items }, search, urgent }: MyWorkGroupTableProps) {
  const [open, setOpen] = useState(true);
  // The row count is stored with the search it was asked for. Once the search differs, the count
  // no longer applies, and no effect is needed to reset it.
  const [asked, setAsked] = useState({ search, rows: MY_WORK_GROUP_ROWS });
  const rows = asked.search === search ? asked.rows : MY_WORK_GROUP_ROWS;
  // With 60 items, 25 rows leave 35. After one "Load more" 50 rows leave 10, and after another 75
  // rows leave -15, so the button goes away; slice simply stops at the last item.
  const rest = items.length - rows;
  return (
    <section aria-label={label}>
      <header className="sticky top-7 z-10 h-8 border-b bg-well">
        <button
          type="button"
          aria-expanded={open}
          onClick={() => setOpen(!open)}
          className="flex size-full min-w-0 items-center gap-2 px-3 focus-inset select-none"
        >
          <ChevronRight className={cx('text-muted-foreground transition-transform', open && 'rotate-90')} />
          <span className={cx('truncate font-medium', urgent && 'text-destructive')}>{label}</span>
          {hint && <span className="truncate text-muted-foreground">{hint}</span>}
          <span className="flex-none text-muted-foreground tabular-nums">{items.length}</span>
        </button>
      </header>
      {open && (
        <Table>
          {widths}
          <tbody>
            {items.slice(0, rows).map(item => (
              <TaskRow key={`${item.source} ${item.task.id}`} item={item} />
            ))}
          </tbody>
        </Table>
      )}
      {open && rest > 0 && (
        <div className="flex h-8 items-center justify-center border-b">
          <Button kind="quiet" size="sm" onClick={() => setAsked({ search, rows: rows + MY_WORK_GROUP_ROWS })}>
            Load more ({rest} more)
          </Button>
        </div>
      )}
    </section>
  );
}
