/*
 * Draws one lane of the board, with the user's own workspaces above the team's sessions. The lane
 * is a drop target under its own id, which WorkspaceLanes receives when a card is released. To
 * show a long lane quickly, it draws a first part at once and the rest in a deferred render.
 */
import { useDeferredValue } from 'react';
import { useDroppable } from '@dnd-kit/core';
import { CircleCheck, CircleDashed, CircleDot, Eye } from 'lucide-react';
import { Lane } from '../../../kit/lane.js';
import type { TeamSession } from './team-sessions.js';
import { TeamSessionCard } from './TeamSessionCard.js';
import { WORKSPACE_LANE_LABELS, type WorkspaceLane as LaneId } from './workspace-board.js';
import { WorkspaceCard, type WorkspaceCardProps } from './WorkspaceCard.js';

/** More than fit on a screen. These are drawn at once, and the rest of a long lane later, without blocking the page. */
const FIRST_CARDS = 10;

const marks = {
  todo: <CircleDashed className="text-muted-foreground" />,
  in_progress: <CircleDot className="text-info" />,
  in_review: <Eye className="text-ok" />,
  done: <CircleCheck className="text-muted-foreground" />,
};

interface WorkspaceLaneProps {
  lane: LaneId;
  cards: readonly WorkspaceCardProps[];
  team: readonly TeamSession[];
}

export function WorkspaceLane({ lane, cards, team }: WorkspaceLaneProps) {
  const { setNodeRef, isOver } = useDroppable({ id: lane });
  const count = cards.length + team.length;
  // The deferred count starts at 0. A lane of 40 cards thus draws 10 at first and then allows 50,
  // which covers all of them. Up to 10 cards added later appear at once.
  const drawn = useDeferredValue(count, 0) + FIRST_CARDS;
  const all = [
    ...cards.map(card => <WorkspaceCard key={card.workspace.key} {...card} />),
    ...team.map(session => <TeamSessionCard key={session.uuid} session={session} />),
  ];
  // The count is that of the whole lane, even while only a part is drawn. Cards outside the view
  // are skipped by the browser, with 120px as their height until they have been laid out once.
  return (
    <Lane
      ref={setNodeRef}
      title={WORKSPACE_LANE_LABELS[lane]}
      mark={marks[lane]}
      count={count}
      over={isOver}
      empty={count === 0 && 'Empty'}
      className="[&_article]:[contain-intrinsic-size:auto_120px] [&_article]:[content-visibility:auto]"
    >
      {all.slice(0, drawn)}
    </Lane>
  );
}
