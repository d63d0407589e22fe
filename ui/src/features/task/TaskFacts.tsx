// The most important facts about a task, as tiles.
import { CalendarDays, Clock, ListChecks, MonitorPlay, Target } from 'lucide-react';
import { taskKeyOf } from '#contract/task.js';
import { formatDuration } from '../../api/task-fields.js';
import { currentStatus, type TaskStatus } from '../../api/tasks.js';
import { cx } from '../../kit/cx.js';
import { Button } from '../../kit/button.js';
import { Progress } from '../../kit/progress.js';
import { StatTile, StatTiles } from '../../kit/stats.js';
import { Tooltip } from '../../kit/tooltip.js';
import { openWebPreview } from '../../shared/tabs/open-preview.js';
import { PriorityBadge, StatusBadge, TaskTypeBadge, taskTypeStyle } from '../../shared/tasks/task-badges.js';
import { checklistProgress } from './TaskChecklist.js';
import { dueSummary, formatShortDate } from './task-dates.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { useToday } from '../../shared/format/use-today.js';

/**
 * The preview needs the id and the key of both the task and its project, along with the source the
 * task came from.
 */
const openPreview = (task: TaskDetail) =>
  openWebPreview({
    taskId: task.id,
    taskKey: taskKeyOf(task),
    projectId: task.project.id,
    projectKey: task.project.uniq_id,
    taskSource: task.source,
  });

/**
 * The statuses serve only to find the colour of the badge. If the task's status is not among them,
 * the badge still has its name from the task, but no colour.
 */
export function TaskMeta({ task, statuses }: { task: TaskDetail; statuses: readonly TaskStatus[] }) {
  // With a due date the line shows the hint followed by the label in brackets; without one it
  // shows the label alone. The day comes from a hook, so the summary is worked out against the
  // same notion of today as in the tiles below.
  const { label, hint, late } = dueSummary(task, useToday());
  return (
    <div className="mt-2 flex items-start gap-3 text-sm text-muted-foreground">
      <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-3 gap-y-0.5">
        <span className="flex min-h-6 min-w-0 flex-wrap items-center gap-1">
          <StatusBadge name={task.status_name} color={currentStatus(task, statuses)?.color} />
          <PriorityBadge priority={task.priority} />
          <TaskTypeBadge shortName={task.type_short_name} name={task.type_name} />
        </span>
        <span className={cx('flex items-center gap-1.5', late && 'text-destructive')}>
          <CalendarDays /> {task.due_date ? `${hint} (${label})` : label}
        </span>
        {task.dt_created && <span>Created {formatShortDate(task.dt_created)}</span>}
      </div>
      <Tooltip label="Preview the dev server for this task">
        <Button kind="quiet" size="sm" folds icon={<MonitorPlay />} onClick={() => openPreview(task)} className="-mr-2">
          Preview app
        </Button>
      </Tooltip>
    </div>
  );
}

/**
 * Each tile has something to show when its value is missing, so the set of tiles stays the same
 * for every task.
 */
export function TaskStats({ task }: { task: TaskDetail }) {
  // Zero points count as not estimated: 0 gives '-', the hint 'Not estimated' and no colour. With
  // 3 points the tile shows '3', the name of the task type as its hint and the colour of that
  // type.
  const { checklist, story_point: points } = task;
  // An empty checklist is treated as none, so the tile shows '-' and not '0/0', and
  // checklistProgress is not called with a total of zero. With 2 of 5 items done the value is
  // '2/5'.
  const items = checklist.total ? checklist : undefined;
  const due = dueSummary(task, useToday());
  // Supplies the colour for the story points, and a label for the hint when the task has no type
  // name of its own.
  const type = taskTypeStyle(task.type_short_name);
  return (
    <StatTiles>
      <StatTile
        icon={<ListChecks />}
        label="Checklist"
        value={items ? `${items.done}/${items.total}` : '-'}
        hint={items ? <Progress label="Checklist" value={checklistProgress(items)} /> : 'No checklist items'}
      />
      <StatTile
        icon={<CalendarDays />}
        label="Due date"
        value={due.label}
        hint={due.hint}
        tone={due.late ? 'danger' : undefined}
      />
      <StatTile icon={<Clock />} label="Estimate" value={formatDuration(task.estimated_hours) || '-'} hint="Hours and minutes" />
      <StatTile
        icon={<Target />}
        label="Story points"
        value={points ? String(points) : '-'}
        hint={points ? task.type_name || type.label : 'Not estimated'}
        color={points ? type.color : undefined}
      />
    </StatTiles>
  );
}
