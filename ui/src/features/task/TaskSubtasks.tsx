/*
 * Lists the subtasks of a task as a card of buttons, each with its number, title and status. A
 * click hands the whole subtask to onOpen, and the parent decides how to open it.
 */
import { ListTree } from 'lucide-react';
import type { TaskStatus } from '../../api/tasks.js';
import { SectionCard } from '../../kit/section-card.js';
import { StatusBadge } from '../../shared/tasks/task-badges.js';
import type { TaskDetail } from '../../api/task-detail.js';

/**
 * Taken from the type of the task's own list, so the two cannot drift apart.
 */
type Subtask = TaskDetail['subtasks'][number];

interface Props {
  subtasks: readonly Subtask[];
  statuses: readonly TaskStatus[];
  onOpen: (subtask: Subtask) => void;
}

/** Renders nothing for a task without subtasks. */
export const TaskSubtasks = ({ subtasks, statuses, onOpen }: Props) =>
  subtasks.length > 0 && (
    <SectionCard title="Subtasks" icon={<ListTree />} count={subtasks.length}>
      <ul className="-mx-1">
        {subtasks.map(subtask => {
          // The number falls back to the id when case_no is missing or zero, so an id of 12 shows
          // as '#12'. The colour is looked up by the name of the status, which must match exactly;
          // a status not in the list keeps its badge without a colour, and an empty name gives no
          // badge.
          const { id, case_no, title, status_name } = subtask;
          return (
            <li key={id}>
              <button
                type="button"
                onClick={() => onOpen(subtask)}
                className="flex h-8 w-full items-center gap-2 rounded-md px-1 text-left hover:bg-hover"
              >
                <span className="font-mono text-sm text-muted-foreground">#{case_no || id}</span>
                <span dir="auto" className="min-w-0 flex-1 truncate text-left">
                  {title}
                </span>
                {status_name && (
                  <StatusBadge name={status_name} color={statuses.find(({ name }) => name === status_name)?.color} />
                )}
              </button>
            </li>
          );
        })}
      </ul>
    </SectionCard>
  );
