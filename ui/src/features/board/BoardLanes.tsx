import { useMemo, useState } from 'react';
import { createPortal } from 'react-dom';
import { DndContext, DragOverlay, type Active, type DragEndEvent, type Over } from '@dnd-kit/core';
import type { BacklogTask, Member } from '../../api/backlog.js';
import type { TaskStatus } from '../../api/tasks.js';
import { movingTexts, underCard, useCardSensors } from '../../kit/card-moving.js';
import { Lanes } from '../../kit/lane.js';
import { DraggedCard, type CardProps } from './BoardCard.js';
import { BoardColumn } from './BoardColumn.js';
import type { BoardColumn as Column, StatusGroup } from './board-page.js';
import type { CardAgents } from './card-agents.js';

export interface BoardLanesProps {
  columns: readonly Column[];
  members: readonly Member[];
  agents: CardAgents;
  loadingGroup: StatusGroup | null;
  onLoadMore: (group: StatusGroup) => void;
  onMove: (task: BacklogTask, status: TaskStatus) => void;
}

/** Null if a reload has removed the card from the board. */
const cardOf = (active: Active) => (active.data.current as { card?: CardProps } | undefined)?.card ?? null;

/** The columns, and the moving of cards between them. */
export function BoardLanes({ columns, members, agents, loadingGroup, onLoadMore, onMove }: BoardLanesProps) {
  const sensors = useCardSensors(4);
  const membersById = useMemo(() => new Map(members.map(member => [member.user_id, member])), [members]);
  const columnUnder = (over: Over | null) => columns.find(({ status }) => status.id === over?.id);
  // The card is stored at the start of a drag, since a reload may remove it from the board before the drop.
  const [dragged, setDragged] = useState<CardProps | null>(null);

  function drop({ over }: DragEndEvent) {
    const column = columnUnder(over);
    if (!column || !dragged) return;
    // An agent may have moved or changed the task during the drag.
    const isDragged = ({ id }: BacklogTask) => id === dragged.task.id;
    if (column.tasks.some(isDragged)) return;
    const task = columns.flatMap(({ tasks }) => tasks).find(isDragged) ?? dragged.task;
    onMove(task, column.status);
  }
  return (
    <DndContext
      sensors={sensors}
      collisionDetection={underCard}
      accessibility={movingTexts(
        active => `#${(cardOf(active) ?? dragged)?.task.case_no}`,
        over => columnUnder(over)?.status.name,
      )}
      onDragStart={({ active }) => setDragged(cardOf(active))}
      onDragEnd={drop}
    >
      <Lanes>
        {columns.map(column => (
          <BoardColumn
            key={column.status.id}
            column={column}
            members={membersById}
            agents={agents}
            loadingGroup={loadingGroup}
            onLoadMore={() => onLoadMore(column.group)}
          />
        ))}
      </Lanes>
      {/* A tab is a containing block, which would offset and clip the dragged card. */}
      {createPortal(<DragOverlay dropAnimation={null}>{dragged && <DraggedCard {...dragged} />}</DragOverlay>, document.body)}
    </DndContext>
  );
}
