import { AlignLeft } from 'lucide-react';
import { sourceOf } from '../../api/source.js';
import type { TaskStatus } from '../../api/tasks.js';
import { SectionCard } from '../../kit/section-card.js';
import { AiThread } from '../../shared/AiThread.js';
import { useWorkbench } from '../../stores/workbench.js';
import { TaskDefectsSection } from './sections/TaskDefectsSection.js';
import { TaskGitSection } from './sections/TaskGitSection.js';
import { TaskWikiSection } from './sections/TaskWikiSection.js';
import { TaskChecklist } from './TaskChecklist.js';
import { TaskDescription } from './TaskDescription.js';
import { TaskProperties } from './TaskProperties.js';
import { TaskSubtasks } from './TaskSubtasks.js';
import type { PatchTask, TaskRecord } from './task-record.js';

interface Props {
  task: TaskRecord;
  statuses: readonly TaskStatus[];
  onTaskPatched: PatchTask;
}

export function TaskOverview({ task, statuses, onTaskPatched }: Props) {
  const { id, checklist } = task;
  const source = sourceOf(task);
  return (
    // In a narrow pane the details come first, for the keyboard too.
    <div className="grid gap-4 [reading-flow:grid-order] @min-[860px]:grid-cols-[minmax(0,1fr)_20rem]">
      <div className="flex min-w-0 flex-col gap-4">
        <SectionCard title="Description" icon={<AlignLeft />}>
          <div className="max-w-[76ch]">
            <TaskDescription task={task} onTaskPatched={onTaskPatched} />
          </div>
        </SectionCard>
        {checklist?.enabled && (
          <TaskChecklist
            taskId={id}
            source={source}
            checklist={checklist}
            onChange={changed => onTaskPatched({ checklist: changed })}
          />
        )}
        <TaskSubtasks
          subtasks={task.subtasks}
          statuses={statuses}
          onOpen={subtask =>
            useWorkbench.getState().openTab({ kind: 'task', title: subtask.title, params: { taskId: subtask.id, source } })
          }
        />
        <TaskGitSection task={task} />
        <TaskDefectsSection task={task} />
        <TaskWikiSection task={task} />
        <AiThread task={task} />
      </div>
      <SectionCard title="Details" className="self-start @max-[860px]:order-first">
        <TaskProperties
          task={task}
          statuses={statuses}
          variant="stack"
          onTaskPatched={onTaskPatched}
          onStatusChanged={(custom_status_id, status_name) => onTaskPatched({ custom_status_id, status_name })}
        />
      </SectionCard>
    </div>
  );
}
