// The tasks of a project to read, to open and to tick: all groups under one header.
import { useLayoutEffect, useMemo, useState, type KeyboardEvent, type RefObject } from 'react';
import { useVirtualizer } from '@tanstack/react-virtual';
import type { BacklogPage, BacklogTask } from '../../api/backlog.js';
import type { Source } from '../../api/source.js';
import { Checkbox } from '../../kit/checkbox.js';
import { cx } from '../../kit/cx.js';
import { ScrollArea } from '../../kit/scroll-area.js';
import { Table } from '../../kit/table.js';
import { useTaskAgents, useTaskQaAgents } from '../../shared/agents/task-agents.js';
import { useNow } from '../../shared/format/use-now.js';
import { applyVisibleOrder, mergeColumnOrder } from './column-prefs.js';
import { ColumnsMenu } from './ColumnsMenu.js';
import { DraggableHeaderRow, type HeaderCell } from './DraggableHeaderRow.js';
import {
  LIST_COLUMN_OPTIONS,
  SELECT_COLUMN,
  TITLE_MIN_WIDTH,
  buildListColumns,
  fitColumns,
  widthOf,
  type ListColumn,
} from './list-columns.js';
import { ariaSort, nextSort, sortedBy } from './sort.js';
import { ColumnWidths, ROW_HEIGHT, TaskGroupTable, taskRowId } from './TaskGroupTable.js';
import type { TaskGroup } from './task-groups.js';
import type { TableLayout } from './use-table-layout.js';
import type { TaskSelection } from './use-task-selection.js';

const HEADER_HEIGHT = 28;
/** Extra rows above and below the viewport, so that scrolling shows no gap. */
const SPARE_ROWS = 12;
/** Room at the sides that the columns leave free. */
const SIDE_ROOM = 26;

/** In a pane narrower than this, in pixels, an assignee is shown by the avatar alone. */
const NAMES_NEED = 670;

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
  useLayoutEffect(() => {
    const measure = () => setWidth(Math.floor(element.current!.clientWidth));
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [element]);
  return width;
}

const isOpen = (group: TaskGroup, collapsed: ReadonlySet<string>) => !collapsed.has(group.key);

export function TaskListView(props: TaskListViewProps) {
  const { source, members, types, statuses, tasks, selected, collapsed, actions, activeTaskId, previewedTaskId } = props;
  const { loadingMore, loadMore, columnChoice, sort, onSort, onToggleGroup, viewport } = props;
  const { prefs, setOrder, toggleColumn } = columnChoice;

  const ids = useMemo(() => tasks.map(task => task.id), [tasks]);
  const agents = useTaskAgents(ids, source);
  const qaAgents = useTaskQaAgents(ids, source);
  const now = useNow(60_000);
  const width = useWidth(viewport);
  const narrow = width > 0 && width < NAMES_NEED;
  const columns = useMemo(() => {
    const all = buildListColumns({
      members: new Map(members.map(member => [member.user_id, member])),
      types: new Map(types.map(type => [type.id, type])),
      statusColors: new Map(statuses.map(({ name, color }) => [name, color])),
      agents,
      qaAgents,
      now,
      narrow,
    });
    const order = mergeColumnOrder(
      all.map(column => column.id),
      prefs.order,
    );
    return order.map(id => all.find(column => column.id === id)!);
  }, [members, types, statuses, agents, qaAgents, now, narrow, prefs.order]);
  const fit = fitColumns(columns, prefs.hidden, width - SIDE_ROOM);
  // While the pane is being resized, the rows are drawn anew only when a column comes or goes.
  const shownIds = fit.visible.map(column => column.id).join();
  // oxlint-disable-next-line react/exhaustive-deps
  const visible = useMemo(() => fit.visible, [columns, shownIds]);

  const [sorted] = sort;
  const sortValue = visible.find(column => column.id === sorted?.id)?.sortValue;
  const desc = sorted?.desc ?? false;
  const groups = useMemo(
    () => (sortValue ? props.groups.map(group => ({ ...group, tasks: sortedBy(group.tasks, sortValue, desc) })) : props.groups),
    [props.groups, sortValue, desc],
  );

  // One line for each heading, each task of an open group and each Load more, all of one height.
  let lines = 0;
  const places = groups.map(group => {
    const first = lines + 1;
    lines = first + (isOpen(group, collapsed) ? group.tasks.length + Number(group.hasMore) : 0);
    return { group, first };
  });
  const rows = useVirtualizer({
    count: lines,
    getScrollElement: () => viewport.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: SPARE_ROWS,
    scrollMargin: HEADER_HEIGHT,
    scrollPaddingStart: HEADER_HEIGHT + ROW_HEIGHT, // the header and the group's heading stay in sight
  });
  const drawn = rows.getVirtualItems();
  const [start, end] = [drawn[0]?.index ?? 0, (drawn.at(-1)?.index ?? -1) + 1];

  function press(event: KeyboardEvent<HTMLElement>) {
    if (event.defaultPrevented) return; // the columns menu has used the key
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // Enter on a button or a checkbox inside the list belongs to that control.
    if (!step && (event.key !== 'Enter' || event.target !== event.currentTarget)) return;
    const shown = places.flatMap(({ group, first }) =>
      isOpen(group, collapsed) ? group.tasks.map((task, position) => ({ task, line: first + position })) : [],
    );
    const at = shown.findIndex(({ task }) => task.id === activeTaskId);
    if (!step) {
      if (shown[at]) actions.onOpen(shown[at].task);
      return;
    }
    event.preventDefault();
    const next = at < 0 ? shown[0] : shown[at + step];
    if (!next) return;
    // A focused checkbox can be scrolled out and unmounted, and the list would then get no more keys.
    event.currentTarget.focus({ preventScroll: true });
    actions.onActive(next.task.id);
    rows.scrollToIndex(next.line);
  }

  const chosen = tasks.filter(task => selected.has(task.id)).length;
  const headerOf = ({ id, header, width, sortValue }: ListColumn): HeaderCell =>
    id === SELECT_COLUMN
      ? {
          id,
          width,
          sortable: false,
          content: (
            <Checkbox
              aria-label="Select all tasks"
              checked={chosen > 0 && (chosen === tasks.length || 'indeterminate')}
              onCheckedChange={on => actions.onSelectOnly(on === true ? ids : [])}
            />
          ),
          className: '[&>span]:pl-3',
        }
      : {
          id,
          width,
          sortable: true,
          content: header,
          sort: ariaSort(sort, id),
          onClick: sortValue && (() => onSort(nextSort(sort, id))),
        };

  return (
    <ScrollArea
      className="flex-1"
      viewportRef={viewport}
      viewportClassName="[container-type:size]"
      viewportProps={{
        role: 'group',
        'aria-label': 'Task list',
        'aria-activedescendant': activeTaskId !== null && ids.includes(activeTaskId) ? taskRowId(activeTaskId) : undefined,
        tabIndex: 0,
        onKeyDown: press,
        onClickCapture: actions.onClick,
        onMouseDown: event => event.detail > 1 && event.preventDefault(), // a double click opens, and marks no word
      }}
    >
      <div
        style={{ minWidth: widthOf(visible, TITLE_MIN_WIDTH) }}
        // holdRows scrolls by the height of the bulk bar, so even a short list needs that much room.
        className={cx(chosen > 0 && 'min-h-[calc(100cqh+80px)]')}
      >
        <Table className="sticky top-0 z-20 bg-background">
          <ColumnWidths columns={visible} />
          <thead>
            <DraggableHeaderRow
              cells={visible.map(headerOf)}
              onReorder={order =>
                setOrder(
                  applyVisibleOrder(
                    columns.map(column => column.id),
                    order,
                  ),
                )
              }
              trailing={
                <th className="border-b p-0 text-left leading-none">
                  <ColumnsMenu
                    options={LIST_COLUMN_OPTIONS}
                    hidden={prefs.hidden}
                    autoHidden={fit.autoHidden}
                    onToggle={toggleColumn}
                  />
                </th>
              }
            />
          </thead>
        </Table>
        {places.map(({ group, first }) => {
          const within = (line: number) => Math.min(Math.max(line - first, 0), group.tasks.length);
          const [from, to] = [within(start), within(end)];
          return (
            <TaskGroupTable
              key={group.key}
              group={group}
              columns={visible}
              collapsed={collapsed.has(group.key)}
              onToggle={onToggleGroup}
              from={from}
              to={to}
              selected={selected}
              activeTaskId={from < to ? activeTaskId : null}
              previewedTaskId={previewedTaskId}
              actions={actions}
              loadingMore={loadingMore[group.key] ?? false}
              loadMore={loadMore}
            />
          );
        })}
      </div>
    </ScrollArea>
  );
}
