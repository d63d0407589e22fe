import { useRef, type PointerEvent } from 'react';
import { useSortable } from '@dnd-kit/sortable';
import { GripVertical, X } from 'lucide-react';
import { cx } from '../../../kit/cx.js';
import { IconButton } from '../../../kit/icon-button.js';
import { GRID_GAP, GRID_ROW_HEIGHT, WIDGETS, newWidget, type HomeWidget } from './home-layout.js';
import { AgentActivityWidget, DueTasksWidget, QuickLaunchWidget } from './widget-contents.js';

const CONTENTS = {
  overdue: <DueTasksWidget kind="overdue" />,
  upcoming: <DueTasksWidget kind="upcoming" />,
  launch: <QuickLaunchWidget />,
  agents: <AgentActivityWidget />,
};

interface ResizeProps {
  item: HomeWidget;
  columnWidth: number;
  onResize: (resized: HomeWidget) => void;
  onResizeEnd: (resized: HomeWidget) => void;
}

function ResizeHandle({ item, columnWidth, onResize, onResizeEnd }: ResizeProps) {
  const drag = useRef<{ x: number; y: number; from: HomeWidget; to: HomeWidget }>(null);

  function begin(event: PointerEvent) {
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { x: event.clientX, y: event.clientY, from: item, to: item };
  }

  function follow({ clientX, clientY }: PointerEvent) {
    if (!drag.current) return;
    const { x, y, from } = drag.current;
    const [columns, rows] = [(clientX - x) / (columnWidth + GRID_GAP), (clientY - y) / (GRID_ROW_HEIGHT + GRID_GAP)];
    drag.current.to = newWidget(from.kind, from.w + columns, from.h + rows);
    onResize(drag.current.to);
  }

  function end() {
    if (drag.current) onResizeEnd(drag.current.to);
    drag.current = null;
  }

  return (
    <div
      role="separator"
      aria-label={`Resize ${WIDGETS[item.kind].title}`}
      onPointerDown={begin}
      onPointerMove={follow}
      onPointerUp={end}
      onPointerCancel={end}
      className="absolute right-0 bottom-0 size-4 cursor-nwse-resize touch-none text-faint"
    >
      <svg viewBox="0 0 16 16" stroke="currentColor" strokeLinecap="round">
        <path d="M12 5l-7 7M12 9l-3 3" />
      </svg>
    </div>
  );
}

export function WidgetCard({ columns, onRemove, ...resize }: ResizeProps & { columns: number; onRemove: () => void }) {
  const { kind, w, h } = resize.item;
  const { title, Icon } = WIDGETS[kind];
  const { setNodeRef, setActivatorNodeRef, attributes, listeners, transform, transition, isDragging } = useSortable({ id: kind });
  return (
    <section
      ref={setNodeRef}
      aria-label={title}
      className={cx(
        'relative flex min-w-0 flex-col overflow-hidden rounded-lg border bg-card',
        isDragging && 'z-20 opacity-80 shadow-float',
      )}
      style={{
        gridColumn: `span ${Math.min(w, columns)}`,
        gridRow: `span ${h}`,
        transform: transform ? `translate(${transform.x}px, ${transform.y}px)` : undefined,
        transition,
      }}
    >
      <header className="flex h-9 flex-none items-center gap-1.5 border-b pr-1.5 text-muted-foreground">
        <button
          ref={setActivatorNodeRef}
          type="button"
          {...attributes}
          {...listeners}
          aria-label={`Move ${title}`}
          className="-mr-1.5 flex h-full w-4 flex-none cursor-grab touch-none items-center justify-center focus-inset"
        >
          <GripVertical className="size-3" />
        </button>
        <Icon />
        <h3 className="flex-1 truncate font-medium text-foreground">{title}</h3>
        <IconButton size="sm" label={`Remove ${title}`} icon={<X />} onClick={onRemove} />
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto">{CONTENTS[kind]}</div>
      {columns > 1 && <ResizeHandle {...resize} />}
    </section>
  );
}
