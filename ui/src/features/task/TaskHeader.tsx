import { Bot, ExternalLink } from 'lucide-react';
import { isV4 } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { Badge } from '../../kit/badge.js';
import { Button } from '../../kit/button.js';
import { ViewHeader } from '../../kit/view.js';
import { openTaskPage } from '../../shared/tabs/open-server-page.js';
import { usePeopleAtWork } from '../agent-work/index.js';
import { StartAgent } from './StartAgent.js';

/** Beside the button that would start one more. */
function AtWork({ taskUniqId }: { taskUniqId: string }) {
  const names = usePeopleAtWork(taskUniqId);
  if (!names) return null;
  return (
    <Badge
      tone="info"
      icon={<Bot />}
      title={`Agents at work on this task: ${names}`}
      className="max-w-52! @max-[640px]:max-w-28!"
    >
      <span className="@max-[640px]:hidden">At work: </span>
      <bdi>{names}</bdi>
    </Badge>
  );
}

export function TaskHeader({ task }: { task: TaskDetail | undefined }) {
  if (!task) return <ViewHeader title="Task" />;
  return (
    <ViewHeader
      title={<span className="select-text">#{task.case_no}</span>}
      actions={
        <>
          <Button kind="quiet" folds icon={<ExternalLink />} onClick={() => void openTaskPage(task)}>
            {isV4(task) ? 'Open in browser' : 'Open in browser tab'}
          </Button>
          <AtWork taskUniqId={task.uniq_id} />
          <StartAgent task={task} />
        </>
      }
    >
      <p dir="auto" className="w-0 grow-[99] truncate text-left text-muted-foreground @max-[320px]:hidden">
        {task.project.name}
      </p>
    </ViewHeader>
  );
}
