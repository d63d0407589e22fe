// The header of both tables of tasks: a click sorts, a drag moves the column.
import type { ReactNode } from 'react';
import { DndContext, PointerSensor, pointerWithin, useSensor, useSensors, type DragEndEvent } from '@dnd-kit/core';
import { restrictToHorizontalAxis } from '@dnd-kit/modifiers';
import { SortableContext, arrayMove, horizontalListSortingStrategy, useSortable } from '@dnd-kit/sortable';
import { cx } from '../../kit/cx.js';
import { HeaderCell as PlainHeaderCell } from '../../kit/table.js';

export interface HeaderCell {
  id: string;
  content: ReactNode;
  /** In pixels; the cell without one takes the rest. */
  width?: number | undefined;
  /** Whether the column can be dragged, and others dropped on it. */
  sortable: boolean;
  onClick?: (() => void) | undefined;
  sort?: 'ascending' | 'descending' | undefined;
  className?: string | undefined;
}

/** Below that many pixels a press is a click. */
const DRAG_DISTANCE = 6;

function DraggableHeaderCell({ id, content, width, sortable, onClick, sort, className }: HeaderCell) {
  const { setNodeRef, listeners, transform, transition, isDragging } = useSortable({ id, disabled: !sortable });
  return (
    <PlainHeaderCell
      ref={setNodeRef}
      {...listeners}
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
  /** A last cell, which cannot be moved. */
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
  return (
    <DndContext
      sensors={sensors}
      collisionDetection={pointerWithin} // let go elsewhere, the column stays where it was
      modifiers={[restrictToHorizontalAxis]}
      accessibility={{ container: document.body }}
      onDragEnd={drop}
    >
      <SortableContext items={ids} strategy={horizontalListSortingStrategy}>
        <tr>
          {cells.map(cell => (
            <DraggableHeaderCell key={cell.id} {...cell} />
          ))}
          {trailing}
        </tr>
      </SortableContext>
    </DndContext>
  );
}
