import { useEffect, useMemo, useRef, useState, type FocusEvent, type ReactNode } from 'react';
import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual';
import { SOURCE_V4 } from '../../../../../src/contract/data.js';
import type { BacklogPage, BacklogTask } from '../../../api/backlog.js';
import { currentSource } from '../../../api/source.js';
import { cx } from '../../../kit/cx.js';
import { ScrollArea } from '../../../kit/scroll-area.js';
import { agentOption, useAgentProfiles } from '../../../shared/agent-profiles.js';
import { useTaskAgentRights, useTaskAgents, useTaskQaAgents } from '../../../shared/task-agents.js';
import { ColumnsMenu } from '../ColumnsMenu.js';
import { DraggableHeaderRow } from '../DraggableHeaderRow.js';
import { GroupToggle } from '../GroupToggle.js';
import { LoadMoreButton } from '../LoadMoreButton.js';
import { applyVisibleOrder, mergeColumnOrder, type ColumnChoice } from '../column-prefs.js';
import { ariaSort, nextSort, type TableSort } from '../sort.js';
import type { TaskGroup } from '../task-groups.js';
import { SheetRow } from './SheetRow.js';
import { SHEET_COLUMNS, SHEET_COLUMN_OPTIONS, sheetOptions, stretchOf, type Sheet } from './sheet-columns.js';
import { sheetLines, type SheetLine } from './sheet-lines.js';
import { SHEET_SORTABLE_COLUMNS } from './sheet-sort.js';

export interface TaskSpreadsheetProps extends Pick<BacklogPage, 'members' | 'types' | 'statuses' | 'sprints'> {
  groups: readonly TaskGroup[];
  /** Otherwise there is one group, without a heading. */
  grouped: boolean;
  collapsed: ReadonlySet<string>;
  onToggleGroup: (key: string) => void;
  /** By group. */
  loadingMore: Readonly<Record<string, boolean>>;
  loadMore: (group: string) => void;
  /** A field was saved: the loaded row takes it over. */
  onPatched: (taskId: number, fields: Partial<BacklogTask>) => void;
  onOpenTask: (task: BacklogTask) => void;
  columns: ColumnChoice;
  sort: TableSort;
  onSort: (sort: TableSort) => void;
}

const HEADER_HEIGHT = 28;
const LINE_HEIGHT = 32;
const TRAILING_WIDTH = 36;
/** Drawn beyond each edge, so that neither the wheel nor the Tab key meets the end. */
const SPARE_LINES = 8;
const COLUMN_IDS = SHEET_COLUMNS.map(column => column.id);

const Gap = ({ height }: { height: number }) => <tr aria-hidden className="block" style={{ height }} />;

/** The tasks as one wide table in which every field can be edited in place. */
export function TaskSpreadsheet(props: TaskSpreadsheetProps) {
  const { groups, grouped, collapsed, members, types, statuses, sprints, columns, sort } = props;
  const viewport = useRef<HTMLDivElement>(null);

  const order = mergeColumnOrder(COLUMN_IDS, columns.prefs.order);
  const { hidden } = columns.prefs;
  const isShown = (id: string) => !hidden.includes(id) || !SHEET_COLUMN_OPTIONS.some(option => option.id === id);
  const shownKey = order.filter(isShown).join(' ');
  const shown = useMemo(() => shownKey.split(' '), [shownKey]);
  const widthOf = (id: string) => SHEET_COLUMNS.find(column => column.id === id)!.width;
  const width = shown.reduce((sum, id) => sum + widthOf(id), TRAILING_WIDTH);

  const lines = useMemo(
    () => sheetLines(groups, { grouped, collapsed, sort, lists: { members, types, sprints } }),
    [groups, grouped, collapsed, sort, members, types, sprints],
  );
  const taskIds = useMemo(() => groups.flatMap(group => group.tasks.map(task => task.id)), [groups]);
  const agents = useTaskAgents(taskIds);
  const qaAgents = useTaskQaAgents(taskIds);
  const rights = useTaskAgentRights(taskIds);
  const profiles = useAgentProfiles();

  const latest = useRef(props);
  useEffect(() => {
    latest.current = props;
  });
  const hasAgents = currentSource() !== SOURCE_V4;
  const sheet = useMemo((): Sheet => {
    const lists = { members, types, statuses, sprints };
    return {
      ...lists,
      options: sheetOptions(lists, profiles.map(agentOption)),
      hasAgents,
      onPatched: (taskId, fields) => latest.current.onPatched(taskId, fields),
      onOpenTask: task => latest.current.onOpenTask(task),
    };
  }, [members, types, statuses, sprints, profiles, hasAgents]);

  // Rows in which something is typed stay, however far the table is scrolled.
  const [edited, setEdited] = useState<readonly number[]>([]);
  const noteFocus = ({ target, currentTarget }: FocusEvent<HTMLElement>) => {
    const row = Number(target.closest<HTMLElement>('[data-task]')?.dataset['task']);
    const isOpen = (id: number) => currentTarget.querySelector(`[data-task="${id}"] input:not([type="date"])`) !== null;
    if (edited.at(-1) !== row) setEdited([...edited.filter(id => id !== row && isOpen(id)), row]);
  };

  const virtualizer = useVirtualizer({
    count: lines.length,
    getScrollElement: () => viewport.current,
    getItemKey: index => lines[index]!.key,
    estimateSize: () => LINE_HEIGHT,
    paddingStart: HEADER_HEIGHT,
    overscan: SPARE_LINES,
    rangeExtractor(range) {
      // The heading of the topmost row stays in sight above it.
      const heading = lines.findLastIndex((line, index) => line.kind === 'group' && index <= range.startIndex);
      const kept = edited.map(id => lines.findIndex(line => line.kind === 'task' && line.task.id === id));
      const drawn = new Set([heading, ...kept, ...defaultRangeExtractor(range)]);
      return [...drawn].filter(index => index >= 0).sort((a, b) => a - b);
    },
  });

  const wide = { colSpan: shown.length + 1 };
  const drawLine = (line: SheetLine, key: string, index: number) => {
    if (line.kind === 'task') {
      const { id } = line.task;
      return (
        <SheetRow
          key={key}
          index={index}
          shown={shown}
          sheet={sheet}
          task={line.task}
          agent={agents.get(id) ?? null}
          qaAgent={qaAgents.get(id) ?? null}
          mayAssign={rights.get(id) !== false}
        />
      );
    }
    const { group } = line;
    if (line.kind === 'group')
      return (
        <tr key={key} aria-rowindex={index} className="sticky top-7 z-10 flex h-8 border-b bg-well">
          <td {...wide} className="p-0">
            <GroupToggle
              group={group}
              collapsed={collapsed.has(group.key)}
              onToggle={() => props.onToggleGroup(group.key)}
              className="sticky left-0"
            />
          </td>
        </tr>
      );
    return (
      <tr key={key} aria-rowindex={index} className="flex h-8 items-center border-b">
        <td {...wide} className="sticky left-0 px-1">
          <LoadMoreButton loading={props.loadingMore[group.key] ?? false} onClick={() => props.loadMore(group.key)} />
        </td>
      </tr>
    );
  };

  const rows: ReactNode[] = [];
  let drawnTo = HEADER_HEIGHT;
  for (const { index, start, end } of virtualizer.getVirtualItems()) {
    const line = lines[index]!;
    if (start > drawnTo) rows.push(<Gap key={`above ${line.key}`} height={start - drawnTo} />);
    rows.push(drawLine(line, line.key, index + 2)); // the header is the first
    drawnTo = end;
  }
  rows.push(<Gap key="rest" height={virtualizer.getTotalSize() - drawnTo} />);

  return (
    <ScrollArea viewportRef={viewport} className="flex-1" viewportClassName="scroll-pt-15">
      {/* Laid out row by row: as a table, the browser would measure and paint all of it again for each row that comes. */}
      <table aria-rowcount={lines.length + 1} className="block" style={{ minWidth: width }}>
        <thead className="sticky top-0 z-20 block bg-background [&>tr]:flex">
          <DraggableHeaderRow
            cells={shown.map(id => ({
              id,
              content: SHEET_COLUMNS.find(column => column.id === id)!.label,
              width: widthOf(id),
              sortable: true,
              sort: ariaSort(sort, id),
              onClick: SHEET_SORTABLE_COLUMNS.includes(id) ? () => props.onSort(nextSort(sort, id)) : undefined,
              className: cx('border-r pl-[3px]', stretchOf(id)), // in line with the text of the editors
            }))}
            trailing={
              <th className="border-b p-0 text-left leading-none" style={{ width: TRAILING_WIDTH }}>
                <ColumnsMenu options={SHEET_COLUMN_OPTIONS} hidden={hidden} onToggle={columns.toggleColumn} />
              </th>
            }
            onReorder={ids => columns.setOrder(applyVisibleOrder(order, ids))}
          />
        </thead>
        <tbody className="block" onFocus={noteFocus}>
          {rows}
        </tbody>
      </table>
    </ScrollArea>
  );
}
