import { useDroppable } from '@dnd-kit/core';
import type { Member } from '../../api/backlog.js';
import { Button } from '../../kit/button.js';
import { cx } from '../../kit/cx.js';
import { Dot } from '../../kit/badge.js';
import { ScrollArea } from '../../kit/scroll-area.js';
import { Tally } from '../../kit/tick.js';
import { tallyLabel, tickOf } from '../../shared/agents/session-ticks.js';
import { BoardCard } from './BoardCard.js';
import { pointsOf, pointsText, type BoardColumn as Column, type StatusGroup } from './board-page.js';
import type { CardAgents } from './card-agents.js';

export interface BoardColumnProps {
  column: Column;
  members: ReadonlyMap<number, Member>;
  agents: CardAgents;
  loadingGroup: StatusGroup | null;
  onLoadMore: () => void;
}

export function BoardColumn({ column, members, agents, loadingGroup, onLoadMore }: BoardColumnProps) {
  const { status, group, tasks, offersMore } = column;
  const { setNodeRef, isOver } = useDroppable({ id: status.id });
  const ticks = tasks.flatMap(({ id }) => agents.get(id) ?? []).map(session => tickOf(session.status));
  return (
    <section
      ref={setNodeRef}
      aria-label={status.name}
      className={cx(
        'flex min-w-[232px] flex-1 flex-col rounded-lg bg-well',
        isOver && 'outline-2 -outline-offset-2 outline-ring',
      )}
    >
      <header className="flex h-9 flex-none items-center gap-2 px-3">
        <Dot color={`#${status.color}`} />
        <h2 className="truncate font-medium">{status.name}</h2>
        <Tally ticks={ticks} label={tallyLabel(ticks)} />
        <span className="ml-auto flex-none text-sm text-muted-foreground tabular-nums">
          {tasks.length} · {pointsText(pointsOf(tasks))}
        </span>
      </header>
      <ScrollArea className="flex-1" viewportClassName="[&>div]:flex! [&>div]:flex-col [&>div]:gap-2 [&>div]:px-2 [&>div]:pb-2">
        {tasks.map(task => (
          <BoardCard key={task.id} task={task} member={members.get(task.assign_to ?? 0)} sessions={agents.get(task.id)} />
        ))}
        {tasks.length === 0 && <p className="py-6 text-center text-muted-foreground">No tasks</p>}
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
      </ScrollArea>
    </section>
  );
}
