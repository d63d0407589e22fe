/*
 * Draws a task as a card in two forms with the same content: one that can be picked up, and a copy
 * shown while it is held. The draggable form attaches its own props to the drag, and BoardLanes
 * reads them back when the drag starts in order to render the copy. A click hands the task to the
 * workbench store.
 */
import { memo, type Ref } from 'react';
import { useDraggable } from '@dnd-kit/core';
import type { BacklogTask, Member } from '../../api/backlog.js';
import { CLOSED_LEGEND } from '../../api/tasks.js';
import { cx } from '../../kit/cx.js';
import { Card } from '../../kit/lane.js';
import { MemberAvatar, memberName } from '../../shared/tasks/MemberAvatar.js';
import { formatDueDate, localDay } from '../../shared/format/dates.js';
import { useToday } from '../../shared/format/use-today.js';
import { PriorityBadge, StoryPointsBadge, TaskTypeBadge } from '../../shared/tasks/task-badges.js';
import { useWorkbench } from '../../stores/workbench.js';
import type { CardAgentSession } from './card-agents.js';
import { TaskAgentsChip } from './TaskAgentsChip.js';

/**
 * These props are also the data of a drag, so a field added here reaches the held copy as well.
 */
export interface CardProps {
  task: BacklogTask;
  /**
   * Undefined if nobody is assigned or the assignee is not among the members; the card then has no
   * avatar.
   */
  member: Member | undefined;
  sessions: readonly CardAgentSession[] | undefined;
}

interface FaceProps extends CardProps {
  /** The button that opens the card. */
  buttonRef?: Ref<HTMLButtonElement>;
  /**
   * The id of dnd-kit's instructions for screen readers. The held copy has none.
   */
  describedBy?: string;
}

const Face = memo(({ task, member, sessions, buttonRef, describedBy }: FaceProps) => {
  const { case_no, title, type_short_name, type_name, priority, due_date, story_point, legend } = task;
  const today = useToday();
  const dueDay = localDay(due_date);
  // A task due today is urgent too, since the comparison includes equality. A closed task never
  // is, however late it was.
  const urgent = legend !== CLOSED_LEGEND && dueDay !== null && dueDay.getTime() <= today;
  function open(): void {
    // `getState` reads the setters without a subscription, so a change in the store does not
    // render the cards again.
    const { setResumeTarget, setQuickTask } = useWorkbench.getState();
    setResumeTarget(null); // otherwise the details pane would still show it; the session keeps running
    setQuickTask(task);
  }
  return (
    <>
      <div className="flex min-w-0 items-center gap-2">
        <span className="font-mono text-sm text-muted-foreground">#{case_no}</span>
        <TaskTypeBadge shortName={type_short_name} name={type_name} />
      </div>
      <h3 dir="auto" className="font-medium">
        {/* The button covers the card, so that a click anywhere on it counts. */}
        <button
          type="button"
          onClick={open}
          ref={buttonRef}
          aria-describedby={describedBy}
          className="w-full text-start outline-none after:absolute after:inset-0 after:rounded-lg focus-visible:after:outline-2 focus-visible:after:-outline-offset-1 focus-visible:after:outline-ring"
        >
          <span className="line-clamp-2">{title}</span>
        </button>
      </h3>
      {sessions && <TaskAgentsChip sessions={sessions} />}
      <div className="flex min-w-0 items-center gap-1.5">
        <PriorityBadge priority={priority} />
        {due_date && (
          <span className={cx('truncate text-sm', urgent ? 'text-destructive' : 'text-muted-foreground')}>
            {formatDueDate(due_date)}
          </span>
        )}
        {story_point ? <StoryPointsBadge points={story_point} shortName={type_short_name} /> : null}
        {member && (
          <MemberAvatar member={member} source={task.source} title={memberName(member)} className="relative z-10 ml-auto" />
        )}
      </div>
    </>
  );
});

/** Every card renders at each step of a drag, so its content is a separate memoised component. */
export const BoardCard = memo((props: CardProps) => {
  // The whole card is the node that dnd-kit measures, but the button is the activator, to which
  // focus returns after a keyboard drag.
  const { setNodeRef, setActivatorNodeRef, listeners, attributes, isDragging } = useDraggable({
    id: props.task.id,
    data: { card: props },
  });
  // Only `aria-describedby` is taken from `attributes`. The others include a button role and a tab
  // index, which would make the card a second tab stop around the real button.
  return (
    <Card ref={setNodeRef} {...listeners} drag={isDragging ? 'left' : undefined}>
      <Face {...props} buttonRef={setActivatorNodeRef} describedBy={attributes['aria-describedby']} />
    </Card>
  );
});

/** The copy of a card that follows the pointer during a drag. */
export const DraggedCard = (props: CardProps) => (
  <Card drag="held">
    <Face {...props} />
  </Card>
);
