/*
 * Shows the user's open tasks from all projects as grouped tables, with a search field, a choice
 * of grouping and a refresh button. The latest result of useMyTasks goes through useSteady, and
 * the list, the count and the load report read that steadied value, while the busy state and the
 * progress numbers come straight from the latest one. The typed text filters the items before they
 * are grouped, so a group without a match disappears. ViewState then decides between placeholder,
 * error, empty state and list.
 */
import { useMemo, useState } from 'react';
import { CircleCheck, RefreshCw, Search } from 'lucide-react';
import { counted } from '#contract/counted.js';
import { searchFor } from '#contract/text.js';
import type { MyTaskItem } from '../../api/my-tasks.js';
import { EmptyState } from '../../kit/empty-state.js';
import { IconButton } from '../../kit/icon-button.js';
import { RowsPlaceholder } from '../../kit/placeholders.js';
import { ScrollArea } from '../../kit/scroll-area.js';
import { SearchField, searchInRow } from '../../kit/search-field.js';
import { Select } from '../../kit/select.js';
import { useSteady } from '../../kit/use-steady.js';
import { ViewState } from '../../kit/view-state.js';
import { StatusLine, View, ViewHeader } from '../../kit/view.js';
import { refreshMyTasks } from '../../stores/my-tasks.js';
import { useStoredChoice } from '../../stores/use-stored-choice.js';
import { MY_WORK_GROUP_BY_OPTIONS, groupMyTasks, type MyWorkGroupBy } from './groups.js';
import { LoadReport, loadProblem } from './LoadReport.js';
import { MyWorkColumns, MyWorkGroupTable, onListClickCapture } from './MyWorkGroupTable.js';
import { useMyTasks } from './my-tasks.js';
import { useToday } from '../../shared/format/use-today.js';

/**
 * The text a search looks through. A task "Fix login" with case number 12 in project Alpha can be
 * found by its title, by "Alpha" or by "#12"; a sprint adds its title.
 */
const wordsOf = ({ task, projectName, sprint }: MyTaskItem) =>
  `${task.title} ${projectName} ${sprint?.title ?? ''} #${task.case_no}`;

/** The user's open tasks in all projects on both servers. */
export function MyWorkView() {
  // An empty list counts as an answer only after every server has been read and no project has
  // failed. Otherwise the view must not claim that nothing is assigned to the user.
  const latest = useMyTasks();
  const { loading, answered, total } = latest;
  const nothingLoaded = latest.items.length === 0 && (!latest.isRead || latest.failed.length > 0);
  // Each project that answers would move other tasks under the next click.
  const steady = useSteady(nothingLoaded ? undefined : latest);
  // Without a steadied value the latest one is used, so that errors and progress are available
  // before the first tasks arrive.
  const tasks = steady.value ?? latest;
  const { items } = tasks;
  const [groupBy, setGroupBy] = useStoredChoice('qv.mywork.groupBy', MY_WORK_GROUP_BY_OPTIONS, 'due');
  const [typed, setTyped] = useState('');
  const today = useToday();
  // The day is a dependency because the due groups change with it: a task under "Today" belongs
  // under "Overdue" on the next day, even if no item has changed.
  const groups = useMemo(() => {
    const isFound = searchFor(typed);
    return groupMyTasks(
      items.filter(item => isFound(wordsOf(item))),
      groupBy,
      today,
    );
  }, [items, typed, groupBy, today]);
  // Two empty states exist: one for a user without tasks, and one inside the list for a search
  // without matches, which keeps the list's frame. The key of each table contains the grouping, so
  // a change of grouping mounts new tables instead of reusing one whose group key happens to be
  // equal.
  return (
    <View>
      <ViewHeader
        title="My Work"
        count={
          !nothingLoaded && <span className="@max-[640px]:sr-only">{counted(items.length, 'open task')} assigned to you</span>
        }
        actions={<IconButton label="Refresh" icon={<RefreshCw />} busy={loading} onClick={refreshMyTasks} />}
      >
        <Select
          aria-label="Group by"
          prefix="Group by"
          className="w-40"
          value={groupBy}
          onChange={value => setGroupBy(value as MyWorkGroupBy)}
          options={MY_WORK_GROUP_BY_OPTIONS}
        />
        <SearchField label="Search my tasks" className={searchInRow} value={typed} onChange={setTyped} />
      </ViewHeader>
      {tasks.loading && total > 0 && (
        <StatusLine role="status" className="flex-none border-b px-3 py-1.5">
          Loading {answered} of {total} projects...
        </StatusLine>
      )}
      <ViewState
        value={nothingLoaded ? null : items}
        error={loadProblem(tasks)}
        loading={loading}
        reload={refreshMyTasks}
        placeholder={<RowsPlaceholder rows={5} />}
        empty={items.length === 0 && <EmptyState icon={<CircleCheck />} title="Nothing assigned to you right now." />}
      >
        <LoadReport {...tasks} />
        <ScrollArea className="flex-1" onClickCapture={onListClickCapture} onPointerMove={steady.onPointerMove}>
          <MyWorkColumns />
          {groups.map(entry => (
            <MyWorkGroupTable
              key={`${groupBy} ${entry.key}`}
              group={entry}
              search={typed.trim()}
              urgent={groupBy === 'due' && entry.key === 'overdue'}
            />
          ))}
          {groups.length === 0 && <EmptyState icon={<Search />} title="No tasks match your search." />}
        </ScrollArea>
      </ViewState>
    </View>
  );
}
