import { useMemo, useState } from 'react';
import { createPortal } from 'react-dom';
import { DndContext, DragOverlay, type DragEndEvent, type DragStartEvent } from '@dnd-kit/core';
import { SquareKanban } from 'lucide-react';
import { isV4 } from '../../api/source.js';
import { Button } from '../../kit/button.js';
import { EmptyState } from '../../kit/empty-state.js';
import { InlineError } from '../../kit/inline-error.js';
import { ScrollArea } from '../../kit/scroll-area.js';
import { Skeleton } from '../../kit/skeleton.js';
import { useSettled } from '../../shared/search/use-settled.js';
import { useProject } from '../../stores/use-project.js';
import { useWorkbench } from '../../stores/workbench.js';
import { DraggedCard, type CardProps } from './BoardCard.js';
import { BoardColumn } from './BoardColumn.js';
import { BoardToolbar } from './BoardToolbar.js';
import { ALL, columnsOf, knownIn, openSprints, pointsOf, pointsText, type BoardFilters } from './board-page.js';
import { useBoardAgentSessions } from './card-agents.js';
import { movingTexts, underCard, useCardSensors } from './card-moving.js';
import { useBoard } from './use-board.js';

const BOARD_SEARCH_DELAY_MS = 300;

const NO_FILTERS: BoardFilters = { sprint: ALL, search: '', assignee: ALL, hideClosed: false };

const cardOf = ({ active }: DragStartEvent | DragEndEvent) => (active.data.current as { card: CardProps }).card;

const BoardSkeleton = () => (
  <div aria-busy className="flex min-h-0 flex-1 gap-2 overflow-hidden p-2">
    {[0, 1, 2, 3].map(column => (
      <div key={column} className="flex min-w-[232px] flex-1 flex-col gap-2 rounded-lg bg-well p-2">
        <Skeleton className="mb-1 h-5 w-1/2" />
        {[0, 1, 2].map(card => (
          <Skeleton key={card} className="h-24 rounded-lg" />
        ))}
      </div>
    ))}
  </div>
);

/** The tasks of the current project, with a column for each status. */
export function BoardView() {
  const current = useWorkbench(state => state.project);
  const { project, error: projectError, retry } = useProject();
  const [filters, setFilters] = useState(NO_FILTERS);
  const search = useSettled(filters.search.trim(), BOARD_SEARCH_DELAY_MS);
  const { page, error, loading, reload, loadMore, loadingGroup, move } = useBoard(project, { ...filters, search });
  const agents = useBoardAgentSessions(project && current && !isV4(current) ? current.uniqId : null);
  const [dragged, setDragged] = useState<CardProps | null>(null);
  const sensors = useCardSensors();
  const members = useMemo(() => new Map(page?.members.map(member => [member.user_id, member])), [page?.members]);
  const columns = useMemo(() => (page ? columnsOf(page, filters.assignee) : []), [page, filters.assignee]);

  const [filteredIn, setFilteredIn] = useState(project);
  if (project && page && filteredIn !== project) {
    setFilteredIn(project);
    setFilters(knownIn(page, filters));
  }

  if (!current || projectError)
    return (
      <EmptyState
        icon={<SquareKanban />}
        title={projectError ? `Could not load project: ${projectError}` : 'Select a project to see its board.'}
        action={projectError && <Button onClick={retry}>Retry</Button>}
        className="h-full"
      />
    );

  const drop = (event: DragEndEvent) => {
    setDragged(null);
    const status = page?.statuses.find(({ id }) => id === event.over?.id);
    if (status) void move(cardOf(event).task, status);
  };
  const tasks = columns.flatMap(column => column.tasks);
  const totals = `${tasks.length} ${tasks.length === 1 ? 'task' : 'tasks'} · ${pointsText(pointsOf(tasks))}`;
  return (
    <div className="flex h-full flex-col">
      <BoardToolbar
        filters={filters}
        onChange={change => setFilters(now => ({ ...now, ...change }))}
        sprints={page ? openSprints(page) : []}
        assignees={page?.filterOptions.assignee ?? []}
        totals={page ? totals : ''}
      />
      {error && <InlineError message={error} onRetry={reload} retrying={loading} className="m-2 mb-0" />}
      {!page && !error && <BoardSkeleton />}
      {page?.statuses.length === 0 && (
        <EmptyState icon={<SquareKanban />} title="No statuses configured for this project." className="flex-1" />
      )}
      {page && page.statuses.length > 0 && (
        <DndContext
          sensors={sensors}
          collisionDetection={underCard}
          accessibility={movingTexts(page.statuses)}
          onDragStart={event => setDragged(cardOf(event))}
          onDragEnd={drop}
          onDragCancel={() => setDragged(null)}
        >
          <ScrollArea className="flex-1" viewportClassName="[&>div]:flex! [&>div]:h-full [&>div]:gap-2 [&>div]:p-2">
            {columns.map(column => (
              <BoardColumn
                key={column.status.id}
                column={column}
                members={members}
                agents={agents}
                loadingGroup={loadingGroup}
                onLoadMore={() => void loadMore(column.group)}
              />
            ))}
          </ScrollArea>
          {/* Out of the tab, which is a place of its own for what follows the pointer. */}
          {createPortal(<DragOverlay dropAnimation={null}>{dragged && <DraggedCard {...dragged} />}</DragOverlay>, document.body)}
        </DndContext>
      )}
    </div>
  );
}
