import { useLayoutEffect, useRef, useState } from 'react';
import { DndContext, KeyboardSensor, PointerSensor, useSensor, useSensors, type DragEndEvent } from '@dnd-kit/core';
import { SortableContext, arrayMove, sortableKeyboardCoordinates } from '@dnd-kit/sortable';
import { GRID_COLUMNS, GRID_GAP, GRID_ROW_HEIGHT, type HomeLayout } from './home-layout.js';
import { WidgetCard } from './WidgetCard.js';

const NARROW_GRID_WIDTH = 720;
const DRAG_START_DISTANCE = 6;

interface WidgetGridProps {
  layout: HomeLayout;
  /** Called while a widget is being resized. */
  onChange: (layout: HomeLayout) => void;
  /** Called with a layout that has to be stored. */
  onCommit: (layout: HomeLayout) => void;
}

export function WidgetGrid({ layout, onChange, onCommit }: WidgetGridProps) {
  const grid = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    setWidth(grid.current!.clientWidth);
    const observer = new ResizeObserver(([entry]) => setWidth(entry!.contentRect.width));
    observer.observe(grid.current!);
    return () => observer.disconnect();
  }, []);
  const sensors = useSensors(
    useSensor(PointerSensor, { activationConstraint: { distance: DRAG_START_DISTANCE } }),
    useSensor(KeyboardSensor, { coordinateGetter: sortableKeyboardCoordinates }),
  );
  const columns = width > 0 && width < NARROW_GRID_WIDTH ? 1 : GRID_COLUMNS;
  const kinds = layout.map(({ kind }) => kind);

  function move({ active, over }: DragEndEvent) {
    if (!over || over.id === active.id) return;
    const placeOf = (id: unknown) => kinds.findIndex(kind => kind === id);
    onCommit(arrayMove([...layout], placeOf(active.id), placeOf(over.id)));
  }

  return (
    <DndContext sensors={sensors} onDragEnd={move}>
      <SortableContext items={kinds}>
        <div
          ref={grid}
          className="grid grid-flow-dense"
          style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`, gridAutoRows: GRID_ROW_HEIGHT, gap: GRID_GAP }}
        >
          {layout.map((item, at) => (
            <WidgetCard
              key={item.kind}
              item={item}
              columns={columns}
              columnWidth={(width - (columns - 1) * GRID_GAP) / columns}
              onResize={resized => onChange(layout.with(at, resized))}
              onResizeEnd={resized => onCommit(layout.with(at, resized))}
              onRemove={() => onCommit(layout.toSpliced(at, 1))}
            />
          ))}
        </div>
      </SortableContext>
    </DndContext>
  );
}
