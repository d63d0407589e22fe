/*
 * Renders the heading as a single button that holds no state of its own: the parent passes
 * `collapsed`, a click merely calls `onToggle`, and the chevron turns down while the group is
 * open.
 */
import { ChevronRight } from 'lucide-react';
import { counted } from '#contract/counted.js';
import { cx } from '../../kit/cx.js';
import type { TaskGroup } from './task-groups.js';

export interface GroupToggleProps {
  /**
   * Nothing else of the group is read, so a heading can be drawn without its tasks.
   */
  group: Pick<TaskGroup, 'label' | 'count'>;
  collapsed: boolean;
  onToggle: () => void;
  className?: string;
}

/** The heading of a group of tasks. A click folds the group. */
export const GroupToggle = ({ group: { label, count }, collapsed, onToggle, className }: GroupToggleProps) => (
  <button
    type="button"
    aria-expanded={!collapsed}
    onClick={onToggle}
    className={cx('flex h-full min-w-0 items-center gap-2 px-2.5 focus-inset select-none', className)}
  >
    <ChevronRight className={cx('text-muted-foreground transition-transform', !collapsed && 'rotate-90')} />
    <span dir="auto" className="truncate font-medium">
      {label}
    </span>
    <span className="flex-none text-muted-foreground tabular-nums">{counted(count, 'task')}</span>
  </button>
);
