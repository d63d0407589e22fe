/*
 * Renders a status as a lane that accepts cards, with its tasks and, where offered, a button for
 * more. The column arrives already filtered; drops and loading are left to the parent.
 */
import { useDroppable } from '@dnd-kit/core';
import type { Member } from '../../api/backlog.js';
import { Button } from '../../kit/button.js';
import { Dot } from '../../kit/badge.js';
import { Lane } from '../../kit/lane.js';
import { BoardCard } from './BoardCard.js';
import { pointsOf, pointsText, type BoardColumn as Column, type StatusGroup } from './board-page.js';
import type { CardAgents } from './card-agents.js';

export interface BoardColumnProps {
  column: Column;
  /**
   * By user id. A task without an assignee is looked up as 0.
   */
  members: ReadonlyMap<number, Member>;
  agents: CardAgents;
  /**
   * Columns of this group show a busy button; those of other groups are disabled until it is null
   * again.
   */
  loadingGroup: StatusGroup | null;
  onLoadMore: () => void;
}

export function BoardColumn({ column, members, agents, loadingGroup, onLoadMore }: BoardColumnProps) {
  const { status, group, tasks, offersMore } = column;
  // BoardLanes finds the target of a drop by comparing this id with those of the statuses.
  const { setNodeRef, isOver } = useDroppable({ id: status.id });
  return (
    <Lane
      ref={setNodeRef}
      title={status.name}
      mark={<Dot color={`#${status.color}`} />}
      count={`${tasks.length} · ${pointsText(pointsOf(tasks))}`}
      over={isOver}
      empty={tasks.length === 0 && 'No tasks'}
    >
      {tasks.map(task => (
        <BoardCard key={task.id} task={task} member={members.get(task.assign_to ?? 0)} sessions={agents.get(task.id)} />
      ))}
      {offersMore && (
        <Button
          kind="quiet"
          busy={loadingGroup === group}
          disabled={loadingGroup !== null && loadingGroup !== group}
          onClick={onLoadMore}
          className="self-center"
        >
          Load more
        </Button>
      )}
    </Lane>
  );
}
