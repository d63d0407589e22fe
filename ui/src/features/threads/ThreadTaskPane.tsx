/*
 * Loads one task of the desktop source by its id and shows its key and title, a button that opens
 * it in a tab, and its AI thread. ViewState gets the whole answer and calls its child function
 * with the loaded task, so the header and the thread can rely on having one.
 */
import { SOURCE_DESKTOP } from '#contract/data.js';
import { taskKeyOf } from '#contract/task.js';
import { useAnswerInSight } from '../../api/answer.js';
import { Button } from '../../kit/button.js';
import { BlocksPlaceholder } from '../../kit/placeholders.js';
import { ViewState } from '../../kit/view-state.js';
import { ViewBody } from '../../kit/view.js';
import { loadTask, openTaskTab } from '../../shared/tabs/open-task.js';
import { AiThread } from '../agent-work/index.js';

interface ThreadTaskPaneProps {
  taskId: number;
  /** The thread is loaded again when this changes, since the linked session may belong to it. */
  linksMade: number;
}

export function ThreadTaskPane({ taskId, linksMade }: ThreadTaskPaneProps) {
  // Only another task id asks again. A new link is not listed here, because it changes the `key`
  // of AiThread: the thread is mounted afresh while the header stays as it is.
  const answer = useAnswerInSight(() => loadTask(taskId, SOURCE_DESKTOP), [taskId]);
  return (
    <ViewState
      {...answer}
      error={answer.error && `Could not load the task: ${answer.error}`}
      placeholder={<BlocksPlaceholder heights={[42, 120, 120]} />}
    >
      {task => (
        <ViewBody>
          <header className="flex items-start gap-3">
            <div className="min-w-0 flex-1">
              <p className="font-mono text-sm text-muted-foreground">{taskKeyOf(task)}</p>
              <h2 dir="auto" className="text-xl font-semibold break-words select-text">
                {task.title}
              </h2>
            </div>
            <Button onClick={() => openTaskTab(task, SOURCE_DESKTOP)}>Open task</Button>
          </header>
          <AiThread key={linksMade} task={task} />
        </ViewBody>
      )}
    </ViewState>
  );
}
