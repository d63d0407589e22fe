/*
 * Draws the header of a task's view: the project and task number, a button for the task's page and
 * one to start an agent. Without a task it is a plain title with no actions, as both need one. The
 * source changes only the button's label; the click calls openTaskPage either way.
 */
import { ExternalLink } from 'lucide-react';
import { isV4 } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { Button } from '../../kit/button.js';
import { ViewHeader } from '../../kit/view.js';
import { openTaskPage } from '../../shared/tabs/open-server-page.js';
import { StartAgent } from './StartAgent.js';

export function TaskHeader({ task }: { task: TaskDetail | undefined }) {
  if (!task) return <ViewHeader title="Task" />;
  return (
    <ViewHeader
      title={
        <span className="flex select-text">
          <bdi className="truncate">{task.project.name}</bdi>&nbsp;/ #{task.case_no}
        </span>
      }
      actions={
        <>
          <Button kind="quiet" folds icon={<ExternalLink />} onClick={() => void openTaskPage(task)}>
            {isV4(task) ? 'Open in browser' : 'Open in browser tab'}
          </Button>
          <StartAgent task={task} />
        </>
      }
    />
  );
}
