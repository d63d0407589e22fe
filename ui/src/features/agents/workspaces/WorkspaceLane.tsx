import { useDeferredValue } from 'react';
import { useDroppable } from '@dnd-kit/core';
import { CircleCheck, CircleDashed, CircleDot, Eye } from 'lucide-react';
import { cx } from '../../../kit/cx.js';
import { Lane } from '../../../kit/lane.js';
import type { TeamSession } from './team-sessions.js';
import { TeamSessionCard } from './TeamSessionCard.js';
import { WORKSPACE_LANE_LABELS, type WorkspaceLane as LaneId } from './workspace-board.js';
import { WorkspaceCard, type WorkspaceCardProps } from './WorkspaceCard.js';

/** More than fit on a screen. They are drawn at once, and the rest of a long lane follows without blocking the page. */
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
  const drawn = useDeferredValue(count, 0) + FIRST_CARDS;
  const all = [
    ...cards.map(card => <WorkspaceCard key={card.workspace.key} {...card} />),
    ...team.map(session => <TeamSessionCard key={session.uuid} session={session} />),
  ];
  return (
    <Lane
      ref={setNodeRef}
      title={WORKSPACE_LANE_LABELS[lane]}
      mark={marks[lane]}
      count={count}
      over={isOver}
      empty={count === 0 && 'Empty'}
      // Two lanes are usually empty. They give way, so that the others stay in sight in a narrow pane.
      className={cx(
        '[&_article]:[contain-intrinsic-size:auto_120px] [&_article]:[content-visibility:auto]',
        count === 0 ? 'min-w-[136px]!' : 'grow-[1.5]',
      )}
    >
      {all.slice(0, drawn)}
    </Lane>
  );
}
