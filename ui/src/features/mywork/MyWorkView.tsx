import { useMemo, useState } from 'react';
import { CircleCheck, RefreshCw, Search } from 'lucide-react';
import type { MyTaskItem } from '../../api/my-tasks.js';
import { EmptyState } from '../../kit/empty-state.js';
import { IconButton } from '../../kit/icon-button.js';
import { ScrollArea } from '../../kit/scroll-area.js';
import { Select } from '../../kit/select.js';
import { Skeleton } from '../../kit/skeleton.js';
import { TextField } from '../../kit/text-field.js';
import { useStoredChoice } from '../../stores/use-stored-choice.js';
import { MY_WORK_GROUP_BY_OPTIONS, groupMyTasks, type MyWorkGroupBy } from './groups.js';
import { LoadReport } from './LoadReport.js';
import { MyWorkColumns, MyWorkGroupTable, onListClickCapture } from './MyWorkGroupTable.js';
import { useMyTasks } from './my-tasks.js';

const fits = ({ task, projectName, sprint }: MyTaskItem, search: string) =>
  `${task.title} ${projectName} ${sprint?.title ?? ''} #${task.case_no}`.toLowerCase().includes(search);

const ListSkeleton = () => (
  <div aria-busy className="flex flex-col gap-2 p-3">
    {[0, 1, 2, 3, 4].map(row => (
      <Skeleton key={row} className="h-6" />
    ))}
  </div>
);

/** The user's open tasks, whatever the project and the server. */
export function MyWorkView() {
  const { state, refresh, loadMore } = useMyTasks();
  const { items, loading, loadedProjects, totalProjects, failedProjects, complete } = state;
  const nothingLoaded = items.length === 0 && (!complete || failedProjects.length > 0);
  const [groupBy, setGroupBy] = useStoredChoice('qv.mywork.groupBy', MY_WORK_GROUP_BY_OPTIONS, 'due');
  const [typed, setTyped] = useState('');
  const search = typed.trim().toLowerCase();
  const groups = useMemo(
    () =>
      groupMyTasks(
        items.filter(item => fits(item, search)),
        groupBy,
      ),
    [items, search, groupBy],
  );
  return (
    <div className="@container flex h-full flex-col">
      <header className="flex flex-none flex-wrap items-center gap-x-2 gap-y-1.5 border-b px-3 py-2">
        <h1 className="font-semibold">My Work</h1>
        {!nothingLoaded && (
          <p className="min-w-0 truncate text-muted-foreground tabular-nums">
            {items.length} open {items.length === 1 ? 'task' : 'tasks'} assigned to you
          </p>
        )}
        {/* Up here, where it moves no row: any change of a task reads the projects again. */}
        {loading && totalProjects > 0 && (
          <p role="status" className="truncate text-sm text-muted-foreground tabular-nums">
            Loading {loadedProjects} of {totalProjects} projects...
          </p>
        )}
        <div className="ml-auto flex min-w-0 items-center gap-2">
          <Select
            aria-label="Group by"
            prefix="Group by"
            className="w-40"
            value={groupBy}
            onChange={value => setGroupBy(value as MyWorkGroupBy)}
            options={MY_WORK_GROUP_BY_OPTIONS}
          />
          <TextField
            icon={<Search />}
            aria-label="Search my tasks"
            placeholder="Search my tasks"
            className="w-44"
            value={typed}
            onChange={event => setTyped(event.target.value)}
          />
          <IconButton label="Refresh" icon={<RefreshCw />} busy={loading} aria-disabled={loading} onClick={refresh} />
        </div>
      </header>
      <LoadReport state={state} onRetry={refresh} onLoadMore={loadMore} />
      {nothingLoaded && loading && <ListSkeleton />}
      {items.length === 0 && !nothingLoaded && (
        <EmptyState icon={<CircleCheck />} title="Nothing assigned to you right now." className="flex-1" />
      )}
      {items.length > 0 && (
        <ScrollArea className="flex-1" onClickCapture={onListClickCapture}>
          <MyWorkColumns />
          {groups.map(entry => (
            <MyWorkGroupTable
              key={`${groupBy} ${entry.key}`}
              group={entry}
              search={search}
              urgent={groupBy === 'due' && entry.key === 'overdue'}
            />
          ))}
          {groups.length === 0 && <EmptyState icon={<Search />} title="No tasks match your search." />}
        </ScrollArea>
      )}
    </div>
  );
}
