/*
 * Sums up a task in a side pane: how far it is, which agent sessions it has, and its git, defect
 * and wiki sections. TaskSummary loads the task and derives the progress with taskProgress. Agents
 * then makes a second request, for the board of the task's project, and picks out this task's
 * card. The two requests fail separately, so the summary remains when the board is unavailable.
 */
import { Bot } from 'lucide-react';
import { fetchBoard } from '../../api/agent-board.js';
import { useAnswerInSight } from '../../api/answer.js';
import { isOfTask } from '../../api/known-changes.js';
import { isV4, type Source } from '../../api/source.js';
import { CLOSED_LEGEND } from '../../api/tasks.js';
import { TaskDefectsSection } from '../../features/task/sections/TaskDefectsSection.js';
import { TaskGitSection } from '../../features/git/TaskGitSection.js';
import { TaskWikiSection } from '../../features/task/sections/TaskWikiSection.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { useTask } from '../../features/task/use-task.js';
import { InlineError } from '../../kit/inline-error.js';
import { Progress } from '../../kit/progress.js';
import { SectionCard } from '../../kit/section-card.js';
import { Skeleton } from '../../kit/skeleton.js';
import { AgentActions } from './AgentActions.js';
import { AgentSessionList } from './AgentSessionList.js';

/** The progress of the checklist or, without one, of the subtasks. */
export function taskProgress({ checklist, subtasks }: Pick<TaskDetail, 'checklist' | 'subtasks'>) {
  // An enabled checklist with 1 of 4 items done gives 1/4, whatever the subtasks say. With a total
  // of 0 it falls through to the subtasks, as a disabled one does.
  if (checklist.enabled && checklist.total > 0) return { label: 'Checklist', done: checklist.done, total: checklist.total };
  // Subtasks count as done by their legend, not by the name of their status. Without subtasks the
  // total is 0, which callers must check before dividing.
  return { label: 'Subtasks', done: subtasks.filter(({ legend }) => legend === CLOSED_LEGEND).length, total: subtasks.length };
}

/** The task's sessions on the Agent Board. After a failed request, the last ones stay. */
function Agents({ task, source }: { task: TaskDetail; source: Source }) {
  // isV4 reads the source from an object, so the bare value is wrapped in one.
  const v4 = isV4({ source });
  const { id, project } = task;
  // The board is requested for the whole project and not for the task, which is why the dependency
  // is the project's id. For v4, false takes the place of the request, and the hook still runs
  // before the early return.
  const { value, error, reload } = useAnswerInSight(!v4 && (() => fetchBoard(project.uniq_id)), [project.uniq_id], {
    // The board covers many tasks, so this tells the hook which changes concern the one shown.
    isAbout: change => isOfTask(change, task),
    keptAs: 'agents at work',
  });
  if (v4) return <p className="text-muted-foreground">Agent activity for v4 tasks arrives with the Agent Board link to v4.</p>;
  // A task without a card on the board gets an empty list, not an error. After a failure with an
  // earlier value, the message and the old sessions appear together.
  return (
    <>
      {error && <InlineError message={`Agent activity unavailable: ${error}`} onRetry={reload} className="mb-1" />}
      {!value && !error && <Skeleton className="h-10" />}
      {value && <AgentSessionList sessions={value.cards.find(card => card.task.id === id)?.sessions ?? []} />}
    </>
  );
}

/** The progress of the active tab's task, and who is working on it. */
export function TaskSummary({ taskId, source }: { taskId: number; source: Source }) {
  const { task, error, reload } = useTask(taskId, source);
  // The error is checked together with the missing task, so a task that is already loaded stays on
  // screen when a later request fails.
  if (!task && error) return <InlineError message={error} onRetry={reload} className="m-3" />;
  if (!task)
    return (
      <div role="status" aria-busy aria-label="Loading the task" className="flex flex-col gap-4 p-3">
        <Skeleton className="h-5 w-2/3" />
        <Skeleton className="h-16" />
        <Skeleton className="h-24" />
      </div>
    );
  const { label, done, total } = taskProgress(task);
  const heading = `#${task.case_no} ${task.title}`;
  // The progress is left out at a total of 0, where the division would give NaN. Otherwise 2 of 3
  // gives a bar at about 66.7.
  return (
    <div className="flat-sections">
      <header className="p-3">
        <h2 title={heading} className="truncate font-medium">
          {heading}
        </h2>
        {total > 0 && (
          <>
            <p className="mt-2 flex text-sm text-muted-foreground">
              <span className="flex-1">{label}</span>
              <span className="tabular-nums">
                {done}/{total}
              </span>
            </p>
            <Progress label={label} value={(done / total) * 100} className="mt-1" />
          </>
        )}
      </header>
      <SectionCard title="Agents" icon={<Bot />}>
        <Agents task={task} source={source} />
      </SectionCard>
      <AgentActions taskId={taskId} source={source} />
      <TaskGitSection task={task} compact />
      <TaskDefectsSection task={task} compact />
      <TaskWikiSection task={task} compact />
    </div>
  );
}
