import { memo, type MouseEvent } from 'react';
import type { BacklogTask } from '../../api/backlog.js';
import { markUserBusy } from '../../api/user-busy.js';
import { Checkbox } from '../../kit/checkbox.js';
import { cx } from '../../kit/cx.js';
import { Cell, Row, Table } from '../../kit/table.js';
import { GroupToggle } from './GroupToggle.js';
import { SELECT_COLUMN, TRAILING_WIDTH, type ListColumn } from './list-columns.js';
import { LoadMoreButton } from './LoadMoreButton.js';
import type { TaskGroup } from './task-groups.js';

/** The height of every row and heading, in pixels. It is fixed, as rows out of sight are only counted, not drawn. */
export const ROW_HEIGHT = 32;

export const taskRowId = (taskId: number) => `task-row-${taskId}`;

export const ColumnWidths = ({ columns }: { columns: readonly ListColumn[] }) => (
  <colgroup>
    {columns.map(({ id, width }) => (
      <col key={id} style={{ width }} />
    ))}
    <col style={{ width: TRAILING_WIDTH }} />
  </colgroup>
);

/** The actions for the tasks in a list. These functions never change, so that a memoised row renders only when its task changes. */
export interface TaskActions {
  onOpen: (task: Pick<BacklogTask, 'id' | 'title'>) => void;
  onPreview: (task: BacklogTask) => void;
  /** Has to be used as a capture handler, so that it gets every click before the rows do. */
  onClick: (event: MouseEvent) => void;
  onActive: (taskId: number) => void;
  onSelect: (tasks: readonly BacklogTask[], on: boolean) => void;
  onSelectGroup: (group: TaskGroup, on: boolean) => void;
  /** Replaces the whole selection, including tasks that are hidden by a filter. */
  onSelectOnly: (ids: readonly number[]) => void;
}

interface TaskRowProps {
  task: BacklogTask;
  columns: readonly ListColumn[];
  selected: boolean;
  active: boolean;
  previewed: boolean;
  actions: TaskActions;
}

const TaskRow = memo(({ task, columns, selected, active, previewed, actions }: TaskRowProps) => (
  <Row
    id={taskRowId(task.id)}
    aria-label={task.title} // the name of the marked row for screen readers
    aria-selected={selected}
    aria-current={previewed || undefined}
    data-active={active || undefined}
    onClick={() => actions.onPreview(task)}
    onPointerMove={() => active || actions.onActive(task.id)} // rows that scroll past a resting pointer stay as they are
    className={cx(
      'scroll-mt-15 -outline-offset-1 outline-ring in-focus-visible:data-active:outline-1 [&>td]:border-b!',
      previewed && '[&>td:first-child]:shadow-[inset_2px_0_0_var(--color-primary)]',
    )}
  >
    {columns.map(({ id, cell, tooltip, tight }) =>
      id === SELECT_COLUMN ? (
        <Cell key={id} onClick={event => event.stopPropagation()} className="overflow-visible pr-0 pl-3 leading-none">
          <Checkbox
            aria-label={`Select ${task.title}`}
            checked={selected}
            onCheckedChange={on => {
              markUserBusy();
              actions.onSelect([task], on === true);
            }}
          />
        </Cell>
      ) : (
        <Cell key={id} title={tooltip?.(task)} className={cx(tight && 'pr-0')}>
          {cell?.(task)}
        </Cell>
      ),
    )}
    <Cell />
  </Row>
));

export interface TaskGroupTableProps {
  group: TaskGroup;
  columns: readonly ListColumn[];
  collapsed: boolean;
  onToggle: (key: string) => void;
  /** The range of rows to render; the end is exclusive. */
  from: number;
  to: number;
  selected: ReadonlySet<number>;
  activeTaskId: number | null;
  previewedTaskId: number | null;
  actions: TaskActions;
  loadingMore: boolean;
  loadMore: (group: string) => void;
}

export const TaskGroupTable = memo(({ group, columns, collapsed, from, to, selected, ...props }: TaskGroupTableProps) => {
  const { onToggle, activeTaskId, previewedTaskId, actions, loadingMore, loadMore } = props;
  const { key, label, tasks, hasMore } = group;
  return (
    <section aria-label={label}>
      <header className="sticky top-7 z-10 flex h-8 items-center border-b bg-well pl-3">
        <Checkbox
          aria-label={`Select all in ${label}`}
          checked={tasks.length > 0 && tasks.every(task => selected.has(task.id))}
          onCheckedChange={on => actions.onSelectGroup(group, on === true)}
        />
        <GroupToggle group={group} collapsed={collapsed} onToggle={() => onToggle(key)} className="flex-1" />
      </header>
      {!collapsed && (
        <div style={{ paddingTop: from * ROW_HEIGHT, paddingBottom: (tasks.length - to) * ROW_HEIGHT }}>
          <Table>
            <ColumnWidths columns={columns} />
            <tbody>
              {tasks.slice(from, to).map(task => (
                <TaskRow
                  key={task.id}
                  task={task}
                  columns={columns}
                  selected={selected.has(task.id)}
                  active={task.id === activeTaskId}
                  previewed={task.id === previewedTaskId}
                  actions={actions}
                />
              ))}
            </tbody>
          </Table>
        </div>
      )}
      {!collapsed && hasMore && (
        <div className="flex h-8 items-center justify-center border-b">
          <LoadMoreButton loading={loadingMore} onClick={() => loadMore(key)} />
        </div>
      )}
    </section>
  );
});
