// The tasks of a project to read, to open and to tick: all groups under one header.
import { useEffect, useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent, type RefObject } from 'react';
import type { BacklogPage, BacklogTask } from '../../api/backlog.js';
import type { Source } from '../../api/source.js';
import { Checkbox } from '../../kit/checkbox.js';
import { ScrollArea } from '../../kit/scroll-area.js';
import { Table } from '../../kit/table.js';
import { applyVisibleOrder } from './column-prefs.js';
import { ColumnsMenu } from './ColumnsMenu.js';
import { DraggableHeaderRow, type HeaderCell } from './DraggableHeaderRow.js';
import { SELECT_COLUMN, widthOf, type ListColumn } from './list-columns.js';
import { ariaSort, nextSort, sortedBy, type TableSort } from './sort.js';
import { ColumnWidths, TaskGroupTable, taskRowId } from './TaskGroupTable.js';
import type { TaskGroup } from './task-groups.js';
import { useGroupRows } from './use-group-rows.js';
import { useListColumns } from './use-list-columns.js';
import type { TableLayout } from './use-table-layout.js';
import type { TaskSelection } from './use-task-selection.js';

/**
 * The layout and the selection come from the parent; this view adds only what depends on its width
 * and scroll position.
 */
export interface TaskListViewProps extends Pick<BacklogPage, 'members' | 'types' | 'statuses'>, TableLayout, TaskSelection {
  source: Source;
  groups: readonly TaskGroup[];
  /** The loaded tasks of all groups. */
  tasks: readonly BacklogTask[];
  /** By group. */
  loadingMore: Readonly<Record<string, boolean>>;
  loadMore: (group: string) => void;
  /** The element that scrolls. */
  viewport: RefObject<HTMLDivElement | null>;
}

/** Whole pixels; 0 until it is known. */
function useWidth(element: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0);
  // A layout effect measures before the browser paints, so the columns are not first seen laid out
  // for a width of 0.
  useLayoutEffect(() => {
    const measure = () => setWidth(Math.floor(element.current!.clientWidth));
    measure();
    // Later changes of the size, for example when a panel beside the list opens, arrive through
    // the observer.
    const observer = new ResizeObserver(measure);
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [element]);
  return width;
}

/** Sorted by the chosen column while it is shown, else as the server sends them. */
function useSorted(groups: readonly TaskGroup[], columns: readonly ListColumn[], [sort]: TableSort): readonly TaskGroup[] {
  // Looked up among the visible columns only, so hiding the sorted column brings the server's
  // order back. A column that cannot be sorted has no `sortValue` and ends the same way.
  const sortValue = columns.find(column => column.id === sort?.id)?.sortValue;
  const desc = sort?.desc ?? false;
  // The groups are copied, as the originals belong to the parent. The memo keeps the copies the
  // same between renders; new ones each time would make every memoised group table render again.
  return useMemo(
    () => (sortValue ? groups.map(group => ({ ...group, tasks: sortedBy(group.tasks, sortValue, desc) })) : groups),
    [groups, sortValue, desc],
  );
}

/** When the marked row disappears while the list has the focus, the next row is marked. */
function useLastingMark(
  rows: readonly BacklogTask[],
  { activeTaskId, actions, viewport }: Pick<TaskListViewProps, 'activeTaskId' | 'actions' | 'viewport'>,
): void {
  // The rows of the previous render, needed because the place of a vanished row can no longer be
  // found in the new ones.
  const before = useRef(rows);
  // Has no dependency list on purpose: it runs after each render, so that `before` is never older
  // than one render.
  useEffect(() => {
    const at = before.current.findIndex(({ id }) => id === activeTaskId);
    const isGone = at >= 0 && !rows.some(({ id }) => id === activeTaskId);
    // With the focus elsewhere, the mark is not moved.
    if (isGone && document.activeElement === viewport.current) {
      const left = new Set(rows.map(({ id }) => id));
      // Searches downwards from the old place: if row 2 of [1, 2, 3, 4] is marked and [1, 4]
      // remain, 4 is marked. If nothing below remains, the last row is taken, and an empty list
      // gets no mark.
      const next = before.current.slice(at).find(({ id }) => left.has(id)) ?? rows.at(-1);
      if (next) actions.onActive(next.id);
    }
    // Must come last, as the comparison above needs the old rows.
    before.current = rows;
  });
}

interface ListHeaderProps extends Pick<TaskListViewProps, 'columnChoice' | 'sort' | 'onSort' | 'tasks' | 'selected' | 'actions'> {
  layout: ReturnType<typeof useListColumns>;
}

function ListHeader({ layout, columnChoice, sort, onSort, tasks, selected, actions }: ListHeaderProps) {
  const { columns, visible, autoHidden, options } = layout;
  // Counts only ticked tasks that are in `tasks`, so the size of `selected` would not do: it may
  // include tasks hidden by a filter.
  const chosen = tasks.filter(task => selected.has(task.id)).length;
  // With 5 tasks, none ticked shows an empty box, 2 a partial one and 5 a full one. The test for
  // more than 0 keeps the box empty when there are no tasks, where 0 of 0 would look complete. A
  // change replaces the whole selection, so unticking also drops hidden tasks.
  const selectAll: HeaderCell = {
    id: SELECT_COLUMN,
    width: visible.find(column => column.id === SELECT_COLUMN)?.width,
    sortable: false,
    content: (
      <Checkbox
        aria-label="Select all tasks"
        checked={chosen > 0 && (chosen === tasks.length || 'indeterminate')}
        onCheckedChange={on => actions.onSelectOnly(on === true ? tasks.map(task => task.id) : [])}
      />
    ),
    className: '[&>span]:pl-3',
  };
  // A column without `sortValue` gets no click handler, but it can still be dragged.
  const cellOf = ({ id, header, width, sortValue }: ListColumn): HeaderCell => ({
    id,
    width,
    sortable: true,
    content: header,
    sort: ariaSort(sort, id),
    onClick: sortValue && (() => onSort(nextSort(sort, id))),
  });
  // The header row reports only the visible ids, so they are combined with the ids of all columns
  // before the order is stored.
  const reorder = (shown: readonly string[]) => {
    const all = columns.map(column => column.id);
    columnChoice.setOrder(applyVisibleOrder(all, shown));
  };
  // The header and each group are separate tables. They line up because each takes its widths from
  // the same visible columns.
  return (
    <Table className="sticky top-0 z-20 bg-background">
      <ColumnWidths columns={visible} />
      <thead>
        <DraggableHeaderRow
          cells={visible.map(column => (column.id === SELECT_COLUMN ? selectAll : cellOf(column)))}
          onReorder={reorder}
          trailing={
            <th className="border-b p-0 text-left leading-none">
              <ColumnsMenu
                options={options}
                hidden={columnChoice.prefs.hidden}
                autoHidden={autoHidden}
                onToggle={columnChoice.toggleColumn}
              />
            </th>
          }
        />
      </thead>
    </Table>
  );
}

/**
 * The order of the hooks follows the data: the width decides which columns are visible, these
 * decide whether the sort applies, and the sorted groups decide which rows are drawn. The keys and
 * the mark then follow the sorted order that the user sees.
 */
export function TaskListView(props: TaskListViewProps) {
  const { tasks, selected, collapsed, actions, activeTaskId, previewedTaskId, viewport } = props;
  const layout = useListColumns(props, props.columnChoice.prefs, useWidth(viewport));
  const { visible } = layout;
  const groups = useSorted(props.groups, visible, props.sort);
  // `rows` is one list across the groups, while `ranges` says which slice of each group to draw.
  const { tasks: rows, ranges, taskFrom, scrollTo } = useGroupRows(groups, collapsed, viewport);
  useLastingMark(rows, props);
  const isActive = ({ id }: BacklogTask) => id === activeTaskId;

  /** Undefined while the active row is scrolled out of sight, as it is not rendered then. */
  function activeRowId(): string | undefined {
    if (activeTaskId === null || !tasks.some(isActive)) return undefined;
    // The end of a range is exclusive, as in `slice`, so these are exactly the rows that the group
    // tables draw.
    const isDrawn = ranges.some(({ group, from, to }) => group.tasks.slice(from, to).some(isActive));
    return isDrawn ? taskRowId(activeTaskId) : '';
  }

  function press(event: KeyboardEvent<HTMLElement>) {
    if (event.defaultPrevented) return; // the columns menu has used the key
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      // Stops the browser from scrolling by itself, even at the end of the list; `scrollTo` below
      // brings the row into view.
      event.preventDefault();
      const next = taskFrom(activeTaskId, step);
      if (!next) return;
      // A focused checkbox can be scrolled out and unmounted, and the list would then get no more keys.
      event.currentTarget.focus({ preventScroll: true });
      actions.onActive(next.id);
      scrollTo(next);
    }
    // Enter on a button or a checkbox inside the list belongs to that control.
    if (event.key === 'Enter' && !event.repeat && event.target === event.currentTarget) {
      // A step of 0 asks for the marked task itself. The comparison makes sure that no other task
      // is opened, and nothing happens when no row is marked.
      const active = taskFrom(activeTaskId, 0);
      if (active?.id === activeTaskId) actions.onOpen(active);
    }
  }

  // The viewport keeps the focus while `aria-activedescendant` names the marked row, so a row can
  // be unmounted without losing the keyboard. A group with no rows to draw gets null as its active
  // task, so its memoised table does not render again each time the mark moves. The minimum width
  // makes a narrow viewport scroll sideways instead of squeezing the columns.
  return (
    <ScrollArea
      className="flex-1"
      viewportRef={viewport}
      viewportProps={{
        role: 'group',
        'aria-label': 'Task list',
        'aria-activedescendant': activeRowId(),
        tabIndex: 0,
        onKeyDown: press,
        onClickCapture: actions.onClick,
        onMouseDown: event => event.detail > 1 && event.preventDefault(), // a double click opens the task and must not select a word
      }}
    >
      <div style={{ minWidth: widthOf(visible) }}>
        <ListHeader {...props} layout={layout} />
        {ranges.map(({ group, from, to }) => (
          <TaskGroupTable
            key={group.key}
            group={group}
            columns={visible}
            collapsed={collapsed.has(group.key)}
            onToggle={props.onToggleGroup}
            from={from}
            to={to}
            selected={selected}
            activeTaskId={from < to ? activeTaskId : null}
            previewedTaskId={previewedTaskId}
            actions={actions}
            loadingMore={props.loadingMore[group.key] ?? false}
            loadMore={props.loadMore}
          />
        ))}
      </div>
    </ScrollArea>
  );
}
