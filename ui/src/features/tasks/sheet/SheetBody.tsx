import { useCallback, useState, type FocusEvent, type ReactNode, type RefObject } from 'react';
import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual';
import { cx } from '../../../kit/cx.js';
import type { TaskAgentMap } from '../../../shared/agents/task-agents.js';
import { GroupToggle } from '../GroupToggle.js';
import { LoadMoreButton } from '../LoadMoreButton.js';
import { sheetColumn, type Sheet } from './sheet-columns.js';
import type { SheetLine } from './sheet-lines.js';
import { SheetRow } from './SheetRow.js';

export interface SheetBodyProps {
  viewport: RefObject<HTMLDivElement | null>;
  lines: readonly SheetLine[];
  /** Ids of the columns, in order. */
  shown: readonly string[];
  sheet: Sheet;
  agents: TaskAgentMap;
  qaAgents: TaskAgentMap;
  rights: ReadonlyMap<number, boolean | undefined>;
  collapsed: ReadonlySet<string>;
  onToggleGroup: (key: string) => void;
  /** By group. */
  loadingMore: Readonly<Record<string, boolean>>;
  loadMore: (group: string) => void;
}

const HEADER_HEIGHT = 28;
const LINE_HEIGHT = 32;
/** Screen readers count from 1, and the header is the first. */
const ROWS_ABOVE = 2;
/** Extra rows beyond each edge, so that neither scrolling nor the Tab key runs out of rendered rows. */
const SPARE_LINES = 4;

const Gap = ({ height }: { height: number }) => <tr aria-hidden className="block" style={{ height }} />;

/** Renders the visible lines. It is a component of its own because it renders again on every scroll step. */
export function SheetBody({ viewport, lines, shown, sheet, agents, qaAgents, rights, ...props }: SheetBodyProps) {
  // All cells of a row with the focus, an open editor or a text that is being saved are rendered, however far the table is
  // scrolled. Otherwise typing would stop, Tab would get stuck, and an old text would come back.
  const [edited, setEdited] = useState<readonly number[]>([]);
  const noteFocus = ({ target, currentTarget }: FocusEvent<HTMLElement>) => {
    const row = Number(target.closest<HTMLElement>('[data-task]')?.dataset['task']);
    if (!row) return; // the focus is in a cell's open list, or on a heading
    const isOpen = (id: number) =>
      currentTarget.querySelector(`[data-task="${id}"] :is(input:not([data-date]), [aria-busy])`) !== null;
    if (edited.at(-1) !== row) setEdited([...edited.filter(id => id !== row && isOpen(id)), row]);
  };

  const getScrollElement = () => viewport.current;
  // These two callbacks are stable, or the virtualizer would compute all positions again on every scroll step.
  const getItemKey = useCallback((index: number) => lines[index]!.key, [lines]);
  const getColumnKey = useCallback((index: number) => shown[index]!, [shown]);
  const columns = useVirtualizer({
    horizontal: true,
    count: shown.length,
    getScrollElement,
    getItemKey: getColumnKey,
    estimateSize: index => sheetColumn(shown[index]!).width,
    overscan: 1,
  }).getVirtualItems();
  const inSight = { from: columns[0]?.index ?? 0, to: (columns.at(-1)?.index ?? -1) + 1 };
  const all = { from: 0, to: shown.length };

  const virtualizer = useVirtualizer({
    count: lines.length,
    getScrollElement,
    getItemKey,
    estimateSize: () => LINE_HEIGHT,
    paddingStart: HEADER_HEIGHT,
    overscan: SPARE_LINES,
    rangeExtractor(range) {
      // The heading of the topmost row's group stays in sight above it.
      const heading = lines.findLastIndex((line, index) => line.kind === 'group' && index <= range.startIndex);
      const kept = edited.map(id => lines.findIndex(line => line.kind === 'task' && line.task.id === id));
      const drawn = new Set([heading, ...kept, ...defaultRangeExtractor(range)]);
      return [...drawn].filter(index => index >= 0).sort((a, b) => a - b);
    },
  });

  /** Tab leads from the last cell of a row to the first of the next, and back. A heading between two rows is a stop too. */
  const isNextStop = (line: SheetLine | undefined) => line?.kind !== 'task' || edited.includes(line.task.id);

  const drawLine = (line: SheetLine, index: number) => {
    if (line.kind === 'task') {
      const { id } = line.task;
      const isWhole = [line, lines[index - 1], lines[index + 1]].some(isNextStop);
      return (
        <SheetRow
          key={line.key}
          index={index + ROWS_ABOVE}
          shown={shown}
          {...(isWhole ? all : inSight)}
          sheet={sheet}
          task={line.task}
          agent={agents.get(id) ?? null}
          qaAgent={qaAgents.get(id) ?? null}
          mayAssign={rights.get(id) !== false}
        />
      );
    }
    const { group, key } = line;
    const isHeading = line.kind === 'group';
    return (
      <tr
        key={key}
        aria-rowindex={index + ROWS_ABOVE}
        className={cx('flex h-8 border-b', isHeading && 'sticky top-7 z-10 bg-well')}
      >
        <td colSpan={shown.length + 1} className={cx('sticky left-0 flex items-center', !isHeading && 'px-1')}>
          {isHeading ? (
            <GroupToggle
              group={group}
              collapsed={props.collapsed.has(group.key)}
              onToggle={() => props.onToggleGroup(group.key)}
            />
          ) : (
            <LoadMoreButton loading={props.loadingMore[group.key] ?? false} onClick={() => props.loadMore(group.key)} />
          )}
        </td>
      </tr>
    );
  };

  const rows: ReactNode[] = [];
  let drawnTo = HEADER_HEIGHT;
  for (const { index, start, end } of virtualizer.getVirtualItems()) {
    const line = lines[index]!;
    if (start > drawnTo) rows.push(<Gap key={`above ${line.key}`} height={start - drawnTo} />);
    rows.push(drawLine(line, index));
    drawnTo = end;
  }
  rows.push(<Gap key="rest" height={virtualizer.getTotalSize() - drawnTo} />);
  return (
    <tbody className="block" onFocus={noteFocus}>
      {rows}
    </tbody>
  );
}
