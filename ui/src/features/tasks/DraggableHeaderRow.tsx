// The header of both task tables. A click sorts; a drag, or Shift with an arrow key, moves the column.
import type { KeyboardEvent, ReactNode } from 'react';
import { DndContext, PointerSensor, pointerWithin, useSensor, useSensors, type DragEndEvent } from '@dnd-kit/core';
import { restrictToHorizontalAxis } from '@dnd-kit/modifiers';
import { SortableContext, arrayMove, horizontalListSortingStrategy, useSortable } from '@dnd-kit/sortable';
import { announce } from '../../kit/announcer.js';
import { cx } from '../../kit/cx.js';
import { HeaderCell as PlainHeaderCell } from '../../kit/table.js';

export interface HeaderCell {
  id: string;
  content: ReactNode;
  /** In pixels. The cell without a width takes the rest. */
  width?: number | undefined;
  /** Whether the column can be moved. */
  sortable: boolean;
  onClick?: (() => void) | undefined;
  sort?: 'ascending' | 'descending' | undefined;
  className?: string | undefined;
}

/** If the pointer moves less than this many pixels, the press is a click. */
const DRAG_DISTANCE = 6;

interface DraggableHeaderCellProps extends HeaderCell {
  onKeyDown: (event: KeyboardEvent, id: string) => void;
}

function DraggableHeaderCell(props: DraggableHeaderCellProps) {
  const { id, content, width, sortable, onClick, sort, className, onKeyDown } = props;
  const { setNodeRef, listeners, transform, transition, isDragging } = useSortable({ id, disabled: !sortable });
  return (
    <PlainHeaderCell
      ref={setNodeRef}
      {...listeners}
      onKeyDown={event => onKeyDown(event, id)}
      movable={sortable}
      sort={sort}
      {...(onClick && { onSort: onClick })}
      className={cx(sortable && 'cursor-grab [&>*]:cursor-[inherit]', isDragging && 'relative z-10 bg-muted', className)}
      style={{ width, transform: transform ? `translateX(${transform.x}px)` : undefined, transition }}
    >
      {content}
    </PlainHeaderCell>
  );
}

export interface DraggableHeaderRowProps {
  cells: readonly HeaderCell[];
  /** The last cell, which cannot be moved. */
  trailing?: ReactNode;
  onReorder: (ids: string[]) => void;
}

/** A row for the head of a table. */
export function DraggableHeaderRow({ cells, trailing, onReorder }: DraggableHeaderRowProps) {
  const sensors = useSensors(useSensor(PointerSensor, { activationConstraint: { distance: DRAG_DISTANCE } }));
  const ids = cells.map(cell => cell.id);
  const drop = ({ active, over }: DragEndEvent) => {
    if (!over || over.id === active.id) return;
    onReorder(arrayMove(ids, ids.indexOf(String(active.id)), ids.indexOf(String(over.id))));
  };
  function move(event: KeyboardEvent, id: string): void {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    const to = cells[ids.indexOf(id) + (step ?? 0)];
    if (!step || !event.shiftKey || !to?.sortable) return;
    event.preventDefault();
    onReorder(arrayMove(ids, ids.indexOf(id), ids.indexOf(to.id)));
    announce(`Column ${ids.indexOf(to.id) + 1} of ${ids.length}`);
  }
  return (
    <DndContext
      sensors={sensors}
      collisionDetection={pointerWithin} // if the column is dropped elsewhere, it does not move
      modifiers={[restrictToHorizontalAxis]}
      accessibility={{ container: document.body }}
      onDragEnd={drop}
    >
      <SortableContext items={ids} strategy={horizontalListSortingStrategy}>
        <tr>
          {cells.map(cell => (
            <DraggableHeaderCell key={cell.id} {...cell} onKeyDown={move} />
          ))}
          {trailing}
        </tr>
      </SortableContext>
    </DndContext>
  );
}
