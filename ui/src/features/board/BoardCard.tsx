import { memo, type Ref } from 'react';
import { useDraggable } from '@dnd-kit/core';
import type { BacklogTask, Member } from '../../api/backlog.js';
import { currentSource } from '../../api/source.js';
import { cx } from '../../kit/cx.js';
import { MemberAvatar, memberName } from '../../shared/tasks/MemberAvatar.js';
import { formatDueDate, isPast } from '../../shared/format/dates.js';
import { tickOf } from '../../shared/agents/session-ticks.js';
import { PriorityBadge, StoryPointsBadge, TaskTypeBadge } from '../../shared/tasks/task-badges.js';
import { useWorkbench } from '../../stores/workbench.js';
import type { CardAgentSession } from './card-agents.js';
import { TaskAgentsChip } from './TaskAgentsChip.js';

export interface CardProps {
  task: BacklogTask;
  member: Member | undefined;
  sessions: readonly CardAgentSession[] | undefined;
}

const look = (sessions: CardProps['sessions'], more: string) =>
  cx(
    'relative flex flex-none flex-col gap-1.5 rounded-lg border bg-raised p-2.5 transition-colors select-none',
    sessions?.some(({ status }) => tickOf(status) === 'asks') ? 'border-warning' : 'hover:border-faint',
    more,
  );

interface FaceProps extends CardProps {
  /** Of the button that opens the card. */
  buttonRef?: Ref<HTMLButtonElement>;
  describedBy?: string;
}

const Face = memo(({ task, member, sessions, buttonRef, describedBy }: FaceProps) => {
  const { id, case_no, title, type_short_name, priority, due_date, story_point } = task;
  function open(): void {
    const { setResumeTarget, setQuickTask } = useWorkbench.getState();
    setResumeTarget(null); // it would keep the details pane; its session runs on
    setQuickTask(id, currentSource());
  }
  return (
    <>
      <div className="flex min-w-0 items-center gap-2">
        <span className="font-mono text-sm text-muted-foreground">#{case_no}</span>
        <TaskTypeBadge shortName={type_short_name} />
      </div>
      <h3 className="line-clamp-2 font-medium">
        {/* As large as the card, so that a click anywhere on it counts. */}
        <button
          type="button"
          onClick={open}
          ref={buttonRef}
          aria-describedby={describedBy}
          className="inline text-left outline-none after:absolute after:inset-0 after:rounded-lg focus-visible:after:outline-2 focus-visible:after:-outline-offset-1 focus-visible:after:outline-ring"
        >
          {title}
        </button>
      </h3>
      {sessions && <TaskAgentsChip task={task} sessions={sessions} />}
      <div className="flex min-w-0 items-center gap-1.5">
        <PriorityBadge priority={priority} />
        {story_point ? <StoryPointsBadge points={story_point} shortName={type_short_name} /> : null}
        {due_date && (
          <span className={cx('truncate text-sm', isPast(due_date) ? 'text-destructive' : 'text-muted-foreground')}>
            {formatDueDate(due_date)}
          </span>
        )}
        {member && <MemberAvatar member={member} title={memberName(member)} className="relative z-10 ml-auto" />}
      </div>
    </>
  );
});

/** All cards hear of a drag: that is why what is in them is drawn apart. */
export const BoardCard = memo((props: CardProps) => {
  const { setNodeRef, setActivatorNodeRef, listeners, attributes, isDragging } = useDraggable({
    id: props.task.id,
    data: { card: props },
  });
  return (
    <article ref={setNodeRef} {...listeners} className={look(props.sessions, isDragging ? 'opacity-30' : '')}>
      <Face {...props} buttonRef={setActivatorNodeRef} describedBy={attributes['aria-describedby']} />
    </article>
  );
});

/** What follows the pointer. */
export const DraggedCard = (props: CardProps) => (
  <article className={look(props.sessions, 'cursor-grabbing bg-raised/60! shadow-float backdrop-blur-sm')}>
    <Face {...props} />
  </article>
);
