import { ExternalLink } from 'lucide-react';
import { isV4 } from '../../api/source.js';
import { Button } from '../../kit/button.js';
import { openTaskPage } from '../../shared/tabs/open-server-page.js';
import { StartAgent } from './StartAgent.js';
import { TaskTitle } from './TaskTitle.js';
import type { PatchTask, TaskRecord } from '../../api/task-record.js';

export function TaskHeader({ task, onTaskPatched }: { task: TaskRecord; onTaskPatched: PatchTask }) {
  const { case_no, title, project } = task;
  return (
    <header>
      <div className="flex flex-wrap items-center gap-2">
        <p className="flex min-w-0 flex-1 basis-28 items-baseline gap-1.5 text-muted-foreground">
          <span className="truncate">{project.name}</span>/<span className="font-mono text-sm">#{case_no}</span>
        </p>
        <div className="ml-auto flex gap-2">
          <Button kind="quiet" icon={<ExternalLink />} onClick={() => void openTaskPage(task)}>
            {isV4(task) ? 'Open in browser' : 'Open in browser tab'}
          </Button>
          <StartAgent task={task} />
        </div>
      </div>
      <h1 className="sr-only">{title}</h1>
      <div className="mt-1">
        <TaskTitle task={task} onTaskPatched={onTaskPatched} className="text-xl" />
      </div>
    </header>
  );
}
