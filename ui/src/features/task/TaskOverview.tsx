import { AlignLeft, ListTree } from 'lucide-react';
import { sourceOf } from '../../api/source.js';
import { notifyTaskUpdated, saveTaskDescription, type TaskStatus } from '../../api/tasks.js';
import { SectionCard } from '../../kit/section-card.js';
import { AiThread } from '../../shared/AiThread.js';
import { RichTextField } from '../../shared/RichTextField.js';
import { StatusBadge } from '../../shared/task-badges.js';
import { useWorkbench } from '../../stores/workbench.js';
import { TaskDefectsSection } from './sections/TaskDefectsSection.js';
import { TaskGitSection } from './sections/TaskGitSection.js';
import { TaskWikiSection } from './sections/TaskWikiSection.js';
import { TaskChecklist } from './TaskChecklist.js';
import { TaskProperties } from './TaskProperties.js';
import type { PatchTask, TaskRecord } from './task-record.js';

interface Props {
  task: TaskRecord;
  statuses: readonly TaskStatus[];
  onTaskPatched: PatchTask;
}

const Subtasks = ({ task, statuses }: Omit<Props, 'onTaskPatched'>) => (
  <SectionCard title="Subtasks" icon={<ListTree />} count={task.subtasks.length}>
    <ul className="-mx-1">
      {task.subtasks.map(({ id, case_no, title, status_name }) => (
        <li key={id}>
          <button
            type="button"
            onClick={() =>
              useWorkbench.getState().openTab({ kind: 'task', title, params: { taskId: id, source: sourceOf(task) } })
            }
            className="flex h-8 w-full items-center gap-2 rounded-md px-1 text-left hover:bg-hover"
          >
            <span className="font-mono text-sm text-muted-foreground">#{case_no || id}</span>
            <span className="min-w-0 flex-1 truncate">{title}</span>
            {status_name && <StatusBadge name={status_name} color={statuses.find(({ name }) => name === status_name)?.color} />}
          </button>
        </li>
      ))}
    </ul>
  </SectionCard>
);

export function TaskOverview({ task, statuses, onTaskPatched }: Props) {
  const { id, message, checklist } = task;
  const source = sourceOf(task);
  const saveDescription = async (html: string) => {
    await saveTaskDescription(id, html, source);
    onTaskPatched({ message: html });
    notifyTaskUpdated(id, source);
  };
  return (
    // In a narrow pane the details come first, for the keyboard too.
    <div className="grid gap-4 [reading-flow:grid-order] @min-[860px]:grid-cols-[minmax(0,1fr)_20rem]">
      <div className="flex min-w-0 flex-col gap-4">
        <SectionCard title="Description" icon={<AlignLeft />}>
          <div className="max-w-[76ch]">
            <RichTextField html={message} onSave={saveDescription} />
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
        {task.subtasks.length > 0 && <Subtasks task={task} statuses={statuses} />}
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
