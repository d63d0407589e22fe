/*
 * Shows a task beside the list it was chosen from, with its fields, sections and discussion
 * editable in place. useTask supplies the task together with patch and addComment. The editors
 * hand their changes to patch and new comments go to addComment, so the sections all draw from one
 * copy of the task. Which task is shown is decided by the workbench store: closing sets its quick
 * task to null, and opening a subtask puts that one in its place.
 */
import { CalendarDays, ExternalLink, Paperclip, X } from 'lucide-react';
import { taskKeyOf } from '#contract/task.js';
import { isV4, type Source } from '../../api/source.js';
import { currentStatus, type TaskStatus } from '../../api/tasks.js';
import { TaskChecklist } from '../../features/task/TaskChecklist.js';
import { TaskDescription } from '../../features/task/TaskDescription.js';
import { TaskDiscussionTabs } from '../../features/task/TaskDiscussionTabs.js';
import { TaskFileRow } from '../../features/task/TaskFileRow.js';
import { TaskProperties } from '../../features/task/TaskProperties.js';
import { TaskSubtasks } from '../../features/task/TaskSubtasks.js';
import { TaskTitle } from '../../features/task/TaskTitle.js';
import { TaskDefectsSection } from '../../features/task/sections/TaskDefectsSection.js';
import { TaskGitSection } from '../../features/git/TaskGitSection.js';
import { TaskWikiSection } from '../../features/task/sections/TaskWikiSection.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { useTask } from '../../features/task/use-task.js';
import { Badge } from '../../kit/badge.js';
import { Button } from '../../kit/button.js';
import { formatDate } from '../../kit/dates.js';
import { IconButton } from '../../kit/icon-button.js';
import { InlineError } from '../../kit/inline-error.js';
import { SectionCard } from '../../kit/section-card.js';
import { Skeleton } from '../../kit/skeleton.js';
import { localDay } from '../../shared/format/dates.js';
import { openTaskPage } from '../../shared/tabs/open-server-page.js';
import { openTaskTab } from '../../shared/tabs/open-task.js';
import { PriorityBadge, StatusBadge, StoryPointsBadge, TaskTypeBadge } from '../../shared/tasks/task-badges.js';
import { useWorkbench } from '../../stores/workbench.js';

/**
 * Read once when the module loads, which relies on the store keeping the same action for its
 * lifetime. The components here thus need no subscription to the store to close or switch the
 * view.
 */
const { setQuickTask } = useWorkbench.getState();

/**
 * The last block uses the same anchor name as the footer of the loaded view, so a rename has to
 * cover both. The two are not rendered together, since the skeleton stands in for the whole view.
 */
const QuickViewSkeleton = () => (
  <div role="status" aria-busy aria-label="Loading the task" className="flex min-h-full flex-col gap-3 p-3">
    <Skeleton className="h-4 w-1/3" />
    <Skeleton className="h-5 w-2/3" />
    <Skeleton className="h-24" />
    {[1, 2, 3, 4, 5].map(row => (
      <Skeleton key={row} className="h-6" />
    ))}
    {/* Keeps the place of the buttons. Otherwise a message could move there and take a click on them. */}
    <div className="mt-auto h-8 [anchor-name:--under-toasts]" />
  </div>
);

/**
 * The colour of the status is not taken from the task's own fields alone: currentStatus looks for
 * the matching entry in the project's statuses. Without a match the badge still shows the name,
 * with an undefined colour.
 */
function Badges({ task, statuses }: { task: TaskDetail; statuses: readonly TaskStatus[] }) {
  const { status_name, priority, type_short_name, type_name, story_point, due_date } = task;
  // The due date is turned into a local day first, and the badge is left out if that gives
  // nothing.
  const due = localDay(due_date);
  // React prints a bare 0, so the story points are made a Boolean before the && and a task with 0
  // points gets no badge.
  return (
    <p className="mt-1.5 flex flex-wrap gap-1">
      <StatusBadge name={status_name} color={currentStatus(task, statuses)?.color} />
      <PriorityBadge priority={priority} />
      <TaskTypeBadge shortName={type_short_name} name={type_name} />
      {Boolean(story_point) && <StoryPointsBadge points={story_point} shortName={type_short_name} />}
      {due && <Badge icon={<CalendarDays />}>{formatDate(due)}</Badge>}
    </p>
  );
}

/** The task that was chosen in a list, which can be changed here without leaving the list. */
export function TaskQuickView({ taskId, source }: { taskId: number; source: Source }) {
  const { task, statuses, error, reload, patch, addComment } = useTask(taskId, source);
  // An error replaces the view only while there is no task to show. Once a task is loaded, a
  // failed refresh appears as a line below the top row, and the content stays usable.
  if (!task) return error ? <InlineError message={error} onRetry={reload} className="m-3" /> : <QuickViewSkeleton />;
  // These come after the check above because task can be missing until then. The id used below is
  // that of the loaded task.
  const { id, case_no, project, checklist, files } = task;
  // The column is at least as high as the pane, and the discussion takes the space left over. A
  // short task therefore still has its footer at the bottom edge, while on a long one the footer
  // sticks there during scrolling. A subtask opens with the source of its parent. The checklist
  // passes its whole next state, which goes to patch as the one changed field.
  return (
    <div className="flat-sections flex min-h-full flex-col">
      <header className="px-3 pt-1.5 pb-3">
        <div className="flex h-7 items-center gap-2 text-sm text-muted-foreground">
          <span className="font-mono">#{case_no}</span>
          <span className="min-w-0 flex-1 truncate">{project.name}</span>
          <IconButton label="Close quick view" size="sm" icon={<X />} onClick={() => setQuickTask(null)} className="-mr-1" />
        </div>
        {error && <InlineError message={`Could not refresh this task: ${error}`} onRetry={reload} className="my-1" />}
        <TaskTitle task={task} onTaskPatched={patch} className="text-lg" />
        <Badges task={task} statuses={statuses} />
        <div className="mt-3">
          <TaskDescription task={task} onTaskPatched={patch} />
        </div>
      </header>
      <SectionCard title="Details">
        <TaskProperties task={task} statuses={statuses} variant="stack" onTaskPatched={patch} />
      </SectionCard>
      {checklist.enabled && (
        <TaskChecklist taskId={id} source={source} checklist={checklist} onChange={next => patch({ checklist: next })} />
      )}
      <TaskSubtasks subtasks={task.subtasks} statuses={statuses} onOpen={subtask => setQuickTask({ id: subtask.id, source })} />
      <TaskGitSection task={task} compact />
      <TaskDefectsSection task={task} compact />
      <TaskWikiSection task={task} compact />
      {files.length > 0 && (
        <SectionCard title="Attachments" icon={<Paperclip />} count={files.length}>
          <ul className="-mx-1">
            {files.map(file => (
              <TaskFileRow key={file.id} file={file} source={source} compact taskKey={taskKeyOf(task)} />
            ))}
          </ul>
        </SectionCard>
      )}
      <div className="flex-1 border-t px-3 pt-1 pb-4">
        <TaskDiscussionTabs
          taskId={id}
          source={source}
          comments={task.comments}
          activities={task.activities}
          onCommentPosted={addComment}
        />
      </div>
      <footer className="sticky bottom-0 z-1 flex flex-none flex-wrap justify-end gap-2 border-t bg-background px-3 py-2 [anchor-name:--under-toasts]">
        <Button kind="quiet" icon={<ExternalLink />} onClick={() => void openTaskPage(task)}>
          {isV4(task) ? 'Open in browser' : 'Web view'}
        </Button>
        <Button onClick={() => openTaskTab(task, source)}>Open</Button>
      </footer>
    </div>
  );
}
