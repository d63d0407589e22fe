/*
 * Lays out the body of a task: its description, its properties, and below the description the
 * checklist, subtasks and other linked sections. It keeps no state of its own. The description,
 * the properties and the checklist report changes through onTaskPatched, and the parent passes the
 * changed task back in.
 */
import { AlignLeft } from 'lucide-react';
import type { TaskStatus } from '../../api/tasks.js';
import { SectionCard } from '../../kit/section-card.js';
import { AiThread } from '../agent-work/index.js';
import { openTaskTab } from '../../shared/tabs/open-task.js';
import { TaskDefectsSection } from './sections/TaskDefectsSection.js';
import { TaskGitSection } from '../git/index.js';
import { TaskWikiSection } from './sections/TaskWikiSection.js';
import { TaskChecklist } from './TaskChecklist.js';
import { TaskDescription } from './TaskDescription.js';
import { TaskProperties } from './TaskProperties.js';
import { TaskSubtasks } from './TaskSubtasks.js';
import type { PatchTask, TaskDetail } from '../../api/task-detail.js';

interface Props {
  task: TaskDetail;
  statuses: readonly TaskStatus[];
  /**
   * Takes only the changed part of the task; the checklist, for example, sends an object with
   * nothing but its checklist.
   */
  onTaskPatched: PatchTask;
}

export function TaskOverview({ task, statuses, onTaskPatched }: Props) {
  const { id, checklist, source } = task;
  // Below a container width of 860px everything is in one column. Above it, the details take a
  // second column of 20rem and span both rows, so that their height does not push the sections
  // away from the description.
  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-4 *:min-w-0 @min-[860px]:grid-cols-[minmax(0,1fr)_20rem] @min-[860px]:grid-rows-[auto_1fr]">
      <SectionCard title="Description" icon={<AlignLeft />}>
        <TaskDescription task={task} onTaskPatched={onTaskPatched} />
      </SectionCard>
      <SectionCard title="Details" className="self-start @min-[860px]:row-span-2">
        <TaskProperties task={task} statuses={statuses} variant="stack" onTaskPatched={onTaskPatched} />
      </SectionCard>
      <div className="flex flex-col gap-4">
        {checklist.enabled && (
          <TaskChecklist
            taskId={id}
            source={source}
            checklist={checklist}
            onChange={changed => onTaskPatched({ checklist: changed })}
          />
        )}
        <TaskSubtasks subtasks={task.subtasks} statuses={statuses} onOpen={subtask => openTaskTab(subtask, source)} />
        <TaskGitSection task={task} />
        <TaskDefectsSection task={task} />
        <TaskWikiSection task={task} />
        <AiThread task={task} />
      </div>
    </div>
  );
}
