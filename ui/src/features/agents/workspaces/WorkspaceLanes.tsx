/*
 * Places the cards in the pinned strip and the lanes, and changes the arrangement when one is
 * dropped. The place of a card is not kept in the card: it is worked out at each render from the
 * useArrangement store. A drop or an unpin writes a new arrangement there, which renders the board
 * again. Between the incoming cards and the screen are two layers that hold them still: a steadied
 * value, and a snapshot for the length of a drag.
 */
import { useState, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { DndContext, DragOverlay, type Active, type DragEndEvent } from '@dnd-kit/core';
import { grouped } from '#contract/grouped.js';
import { movingTexts, underCard, useCardSensors } from '../../../kit/card-moving.js';
import { Lanes } from '../../../kit/lane.js';
import { useSteady } from '../../../kit/use-steady.js';
import { AgeClock } from './Age.js';
import { workspaceTitle } from './group-workspaces.js';
import { PinnedStrip } from './PinnedStrip.js';
import { teamSessionLane, type TeamSession } from './team-sessions.js';
import { useArrangement } from './use-arrangement.js';
import { useCardFocus } from './use-card-focus.js';
import {
  WORKSPACE_LANES,
  WORKSPACE_LANE_LABELS,
  afterDrop,
  unpinned,
  workspaceLane,
  type DropTarget,
} from './workspace-board.js';
import { DraggedCard, type WorkspaceCardProps } from './WorkspaceCard.js';
import { WorkspaceLane } from './WorkspaceLane.js';

const DRAG_DISTANCE_PX = 6;
/**
 * The strip is a drop target beside the lanes, so it needs a name in the texts that are announced
 * during a drag.
 */
const TARGET_LABELS: Record<DropTarget, string> = { ...WORKSPACE_LANE_LABELS, pinned: 'Pinned' };

interface WorkspaceLanesProps {
  cards: readonly WorkspaceCardProps[];
  team: readonly TeamSession[];
  /** Stands between the pinned workspaces and the lanes. */
  note: ReactNode;
}

/** The pinned strip, the lanes, and the moving of cards between them. */
export function WorkspaceLanes({ cards: latestCards, team: latestTeam, note }: WorkspaceLanesProps) {
  const board = useArrangement();
  const sensors = useCardSensors(DRAG_DISTANCE_PX);
  const keepFocus = useCardFocus();
  // The cards do not change during a drag, so that a poll cannot move the dragged one.
  const [drag, setDrag] = useState<{ id: Active['id']; cards: typeof latestCards } | null>(null);
  const steady = useSteady(latestCards);
  // The snapshot wins until the drag ends or is cancelled. After that the steadied cards show
  // again.
  const cards = drag?.cards ?? steady.value;
  // An empty team list is passed as undefined, and wherever no steadied value comes back, the
  // latest list is used.
  const steadyTeam = useSteady(latestTeam.length > 0 ? latestTeam : undefined);
  const team = steadyTeam.value ?? latestTeam;
  // Searches the cards on screen, including the snapshot during a drag. The ids match because each
  // card registers its workspace key.
  const cardOf = ({ id }: Pick<Active, 'id'>) => cards.find(({ workspace }) => workspace.key === id);
  // Without a drag or a matching card there is nothing in hand, and the overlay stays empty.
  const inHand = drag && cardOf(drag);

  function drop({ active, over }: DragEndEvent): void {
    setDrag(null);
    // Outside all targets, over is null and the arrangement stays as it was. The id is made a
    // string because dnd-kit also allows numbers.
    if (over) useArrangement.setState(afterDrop(board, String(active.id), over.id as DropTarget));
  }
  // Runs at pointer moves anywhere over the strip or the lanes, and tells both steadied lists of
  // them.
  function keepPlaces(): void {
    steady.onPointerMove();
    steadyTeam.onPointerMove();
  }
  function nameOf(active: Active): string {
    const card = cardOf(active);
    return card ? workspaceTitle(card.workspace) : 'The card';
  }
  // Pinning is tested first, so a pinned workspace is in the strip only and not also in its lane.
  const placed = grouped(cards, ({ workspace }): DropTarget =>
    board.pinned.includes(workspace.key) ? 'pinned' : workspaceLane(workspace, board),
  );
  // The snapshot at the start of a drag is taken from the cards on screen, not from the latest
  // ones, so picking up a card does not itself move the others.
  return (
    <AgeClock>
      <DndContext
        sensors={sensors}
        collisionDetection={underCard}
        accessibility={movingTexts(nameOf, over => TARGET_LABELS[over.id as DropTarget])}
        onDragStart={({ active }) => setDrag({ id: active.id, cards })}
        onDragCancel={() => setDrag(null)}
        onDragEnd={drop}
      >
        <div {...keepFocus} onPointerMove={keepPlaces} className="flex min-h-0 flex-1 flex-col">
          <PinnedStrip
            pinned={placed.get('pinned')?.map(({ workspace }) => workspace) ?? []}
            onUnpin={key => useArrangement.setState(unpinned(board, key))}
          />
          {note}
          <Lanes>
            {WORKSPACE_LANES.map(lane => (
              <WorkspaceLane
                key={lane}
                lane={lane}
                cards={placed.get(lane) ?? []}
                team={team.filter(session => teamSessionLane(session) === lane)}
              />
            ))}
          </Lanes>
        </div>
        {/* A tab is a containing block, which would offset and clip the dragged card. */}
        {createPortal(<DragOverlay dropAnimation={null}>{inHand && <DraggedCard {...inHand} />}</DragOverlay>, document.body)}
      </DndContext>
    </AgeClock>
  );
}
