/*
 * Shows one task: header, title, facts, and tabs for overview, comments and files. The task comes
 * from useTask, and its patch function is handed down, so that a change made in one part appears
 * in the others, such as a new file in the count on its tab. The view itself keeps only which tab
 * is shown and which have been opened.
 */
import { useState, type ReactNode } from 'react';
import { MessageSquare, Paperclip } from 'lucide-react';
import { taskKeyOf } from '#contract/task.js';
import { type Source } from '../../api/source.js';
import type { PatchTask, TaskDetail } from '../../api/task-detail.js';
import { BlocksPlaceholder } from '../../kit/placeholders.js';
import { SectionCard } from '../../kit/section-card.js';
import { Tab, TabList, TabPanel, Tabs } from '../../kit/tabs.js';
import { ViewState } from '../../kit/view-state.js';
import { View, ViewBody } from '../../kit/view.js';
import { AttachFileButton } from './AttachFileButton.js';
import { TaskDiscussionTabs } from './TaskDiscussionTabs.js';
import { TaskMeta, TaskStats } from './TaskFacts.js';
import { TaskFileRow } from './TaskFileRow.js';
import { TaskHeader } from './TaskHeader.js';
import { TaskOverview } from './TaskOverview.js';
import { TaskTitle } from './TaskTitle.js';
import { useTask } from './use-task.js';

/**
 * The files tab. An upload returns the task's file list, which replaces the old one through
 * onTaskPatched, so nothing has to be loaded again.
 */
function Files({ task, onTaskPatched }: { task: TaskDetail; onTaskPatched: PatchTask }) {
  const { id, files, source } = task;
  // The larger of the list's length and the reported total. With 20 files listed and a total of
  // 35, the count is 35 and a note says that these are the newest 20; with 3 listed and a total of
  // 0, it is 3 and there is no note. The function is a const declared further down, which works
  // because it is called only on rendering.
  const total = fileCount(task);
  return (
    <SectionCard title="Files" icon={<Paperclip />} count={total}>
      <div className="mb-2">
        <AttachFileButton taskId={id} source={source} onUploaded={files => onTaskPatched({ files })} />
      </div>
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

/** The server sends only the files that fit on its page, and their total number. */
const fileCount = ({ files, filesTotal }: TaskDetail) => Math.max(files.length, filesTotal);

/**
 * A tab label with its number in brackets. Zero shows no number.
 */
const Counted = ({ count, children }: { count: number; children: ReactNode }) => (
  <span className="truncate">
    {children}
    {count > 0 && <span className="font-normal text-muted-foreground"> ({count})</span>}
  </span>
);

export interface TaskDetailViewProps {
  taskId: number;
  source: Source;
}

/** One task with everything that belongs to it. */
export function TaskDetailView({ taskId, source }: TaskDetailViewProps) {
  // A task and an error can be present together, when a refresh failed after an earlier success.
  // The message then says that only the refresh failed.
  const { task: loaded, statuses, error, loading, reload, patch, addComment } = useTask(taskId, source);
  // The start value must be the value of one of the tabs below. It also seeds the list of opened
  // panels.
  const [tab, setTab] = useState('overview');
  /** A panel stays mounted after it was opened, so that an unfinished comment is kept. */
  const [opened, setOpened] = useState([tab]);
  const show = (next: string) => {
    setTab(next);
    // The list only grows, and the Set keeps out duplicates: overview, then comments, then
    // overview again leaves the two names.
    setOpened([...new Set([...opened, next])]);
  };
  // The props shared by the three panels. An opened panel is forced to stay mounted, which also
  // keeps it in the layout when inactive, so the class has to hide it by its data-state. A panel
  // that was not opened yet gets no forceMount, so its content is not mounted before the first
  // visit.
  const panel = (value: string) => ({
    value,
    className: 'pt-4 data-[state=inactive]:hidden',
    ...(opened.includes(value) && { forceMount: true as const }),
  });

  return (
    <View>
      <TaskHeader task={loaded} />
      <ViewState
        value={loaded}
        error={error && (loaded ? `Could not refresh this task: ${error}` : error)}
        loading={loading}
        reload={reload}
        placeholder={<BlocksPlaceholder heights={[60, 84, 320]} />}
      >
        {task => (
          <ViewBody>
            <div>
              <TaskTitle task={task} onTaskPatched={patch} className="text-xl" />
              <TaskMeta task={task} statuses={statuses} />
            </div>
            <TaskStats task={task} />
            <Tabs value={tab} onValueChange={show}>
              <TabList>
                <Tab value="overview" className="flex-none">
                  Overview
                </Tab>
                <Tab value="comments">
                  <Counted count={task.comments.length}>Comments & activity</Counted>
                </Tab>
                <Tab value="files" className="flex-none">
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
                    source={task.source}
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
          </ViewBody>
        )}
      </ViewState>
    </View>
  );
}
