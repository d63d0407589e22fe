import { useEffect, useState, type ReactNode } from 'react';
import { MessageSquare, Paperclip } from 'lucide-react';
import type { Source } from '../../api/source.js';
import { sourceOf } from '../../api/source.js';
import { taskKeyOf } from '../../api/tasks.js';
import { InlineError } from '../../kit/inline-error.js';
import { ScrollArea } from '../../kit/scroll-area.js';
import { SectionCard } from '../../kit/section-card.js';
import { Skeleton } from '../../kit/skeleton.js';
import { Tab, TabList, TabPanel, Tabs } from '../../kit/tabs.js';
import { AttachFileButton } from './AttachFileButton.js';
import { TaskDiscussionTabs } from './TaskDiscussionTabs.js';
import { TaskMeta, TaskStats } from './TaskFacts.js';
import { TaskFileRow } from './TaskFileRow.js';
import { TaskHeader } from './TaskHeader.js';
import { TaskLoadError } from './TaskLoadError.js';
import { TaskOverview } from './TaskOverview.js';
import type { PatchTask, TaskRecord } from '../../api/task-record.js';
import { useTask } from './use-task.js';

const page = 'mx-auto flex max-w-[1180px] flex-col px-6 pt-4 pb-8';

const TaskDetailSkeleton = () => (
  <div aria-busy aria-label="Loading the task" className={page}>
    <Skeleton className="my-1.5 h-4 w-48" />
    <Skeleton className="mt-2 h-6 w-2/3" />
    <div className="mt-12 grid grid-cols-2 gap-3 @min-[760px]:grid-cols-4">
      {[1, 2, 3, 4].map(card => (
        <Skeleton key={card} className="h-20" />
      ))}
    </div>
    <Skeleton className="mt-16 h-80" />
  </div>
);

function Files({ task, onTaskPatched }: { task: TaskRecord; onTaskPatched: PatchTask }) {
  const { id, files } = task;
  const source = sourceOf(task);
  const total = fileCount(task);
  return (
    <SectionCard
      title="Files"
      icon={<Paperclip />}
      count={total}
      actions={<AttachFileButton taskId={id} source={source} onUploaded={files => onTaskPatched({ files })} />}
    >
      {files.length === 0 && <p className="text-muted-foreground">No files attached.</p>}
      <ul className="-mx-1">
        {files.map(file => (
          <TaskFileRow key={file.id} file={file} source={source} taskKey={taskKeyOf(task)} />
        ))}
      </ul>
      {total > files.length && (
        <p className="mt-1 text-sm text-muted-foreground">These are the newest {files.length}. The others are in the browser.</p>
      )}
    </SectionCard>
  );
}

/** The server sends no more files than fit on its page, and says how many there are. */
const fileCount = ({ files, filesTotal = 0 }: TaskRecord) => Math.max(files.length, filesTotal);

const Counted = ({ count, children }: { count: number; children: ReactNode }) => (
  <span>
    {children}
    {count > 0 && <span className="font-normal text-muted-foreground"> ({count})</span>}
  </span>
);

export interface TaskDetailViewProps {
  taskId: number;
  source: Source | undefined;
  /** Told the task's name when it is known, and again when it has changed. */
  onTitle: (title: string) => void;
}

/** One task with everything that belongs to it. */
export function TaskDetailView({ taskId, source, onTitle }: TaskDetailViewProps) {
  const { task, statuses, error, reload, patch, addComment } = useTask(taskId, sourceOf({ source }));
  const title = task?.title;
  useEffect(() => {
    if (title) onTitle(title);
  }, [title, onTitle]);
  const [tab, setTab] = useState('overview');
  /** A part that was opened stays, out of sight, with what somebody is writing in it. */
  const [opened, setOpened] = useState([tab]);
  const show = (next: string) => {
    setTab(next);
    setOpened([...new Set([...opened, next])]);
  };
  const panel = (value: string) => ({
    value,
    className: 'pt-4 data-[state=inactive]:hidden',
    ...(opened.includes(value) && { forceMount: true as const }),
  });

  if (!task && error) return <TaskLoadError message={error} onRetry={reload} />;
  return (
    <ScrollArea className="@container h-full">
      {task ? (
        <div className={page}>
          <TaskHeader task={task} onTaskPatched={patch} />
          {error && <InlineError message={`Could not refresh this task: ${error}`} onRetry={reload} className="mt-2" />}
          <TaskMeta task={task} statuses={statuses} />
          <TaskStats task={task} />
          <Tabs value={tab} onValueChange={show} className="mt-4">
            <TabList>
              <Tab value="overview">Overview</Tab>
              <Tab value="comments">
                <Counted count={task.comments.length}>Comments & activity</Counted>
              </Tab>
              <Tab value="files">
                <Counted count={fileCount(task)}>Files</Counted>
              </Tab>
            </TabList>
            <TabPanel {...panel('overview')}>
              <TaskOverview task={task} statuses={statuses} onTaskPatched={patch} />
            </TabPanel>
            <TabPanel {...panel('comments')}>
              <SectionCard title="Comments & activity" icon={<MessageSquare />}>
                <TaskDiscussionTabs
                  taskId={task.id}
                  source={sourceOf(task)}
                  comments={task.comments}
                  activities={task.activities}
                  onCommentPosted={addComment}
                />
              </SectionCard>
            </TabPanel>
            <TabPanel {...panel('files')}>
              <Files task={task} onTaskPatched={patch} />
            </TabPanel>
          </Tabs>
        </div>
      ) : (
        <TaskDetailSkeleton />
      )}
    </ScrollArea>
  );
}
