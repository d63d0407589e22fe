// The tasks of the current project, as a list or as a spreadsheet.
import { useCallback, useMemo, useRef, useState } from 'react';
import { CircleAlert, ListTodo, SearchX } from 'lucide-react';
import type { BacklogPage, BacklogTask, FilterOption } from '../../api/backlog.js';
import { currentSource } from '../../api/source.js';
import { Button } from '../../kit/button.js';
import { EmptyState } from '../../kit/empty-state.js';
import { Skeleton } from '../../kit/skeleton.js';
import { rowClicks } from '../../shared/tasks/row-clicks.js';
import { useProject } from '../../stores/use-project.js';
import { useWorkbench } from '../../stores/workbench.js';
import { BACKLOG_PAGE_SIZE, DEFAULT_FILTERS, SHEET_PAGE_SIZE, type BacklogFilters } from './backlog-query.js';
import { BulkActionBar } from './BulkActionBar.js';
import { useColumnPrefs } from './column-prefs.js';
import { holdRows } from './hold-rows.js';
import { NewTaskDialog } from './NewTaskDialog.js';
import { TaskSpreadsheet } from './sheet/TaskSpreadsheet.js';
import type { TableSort } from './sort.js';
import { taskGroups, type GroupBy } from './task-groups.js';
import type { TaskActions } from './TaskGroupTable.js';
import { readTaskListView, writeTaskListView, type TaskListMode } from './task-list-mode.js';
import { TaskListView } from './TaskListView.js';
import { TaskToolbar } from './TaskToolbar.js';
import { useBacklog } from './use-backlog.js';

const { openTab, setQuickTask } = useWorkbench.getState();

/** A change of many tasks may take longer than the user stays; ids of one project mean others in the next. */
const isStillIn = (project: string | undefined) => useWorkbench.getState().project?.uniqId === project;

const idsOf = (tasks: readonly BacklogTask[]) => tasks.map(task => task.id);

const toggled = <T,>(set: ReadonlySet<T>, values: readonly T[], on: boolean): ReadonlySet<T> =>
  on ? new Set([...set, ...values]) : new Set([...set].filter(value => !values.includes(value)));

/** Ids of one project mean nothing in the next, and could not be taken off in menus that do not list them. */
function knownIn({ status, assignee, task_type }: BacklogPage['filterOptions'], filters: BacklogFilters): BacklogFilters {
  const known = (ids: readonly number[], options: readonly FilterOption[]) =>
    ids.filter(id => options.some(option => Number(option.value) === id));
  return {
    ...filters,
    status: known(filters.status, status),
    assignee: known(filters.assignee, assignee),
    task_type: known(filters.task_type, task_type),
  };
}

const Trouble = ({ text, onRetry }: { text: string; onRetry: () => void }) => (
  <EmptyState
    role="alert"
    icon={<CircleAlert className="text-destructive" />}
    title={<span className="text-destructive">{text}</span>}
    action={<Button onClick={onRetry}>Retry</Button>}
    className="h-full min-h-0 flex-1"
  />
);

export function TasksView() {
  const current = useWorkbench(state => state.project?.uniqId);
  const previewedTaskId = useWorkbench(({ quickTaskId, quickTaskSource }) =>
    quickTaskSource === currentSource() ? quickTaskId : null,
  );
  const { project, error: projectError, retry } = useProject();

  const [filters, setFilters] = useState(DEFAULT_FILTERS);
  const [groupBy, setGroupBy] = useState<GroupBy>('sprint');
  const [hideClosed, setHideClosed] = useState(false);
  const [view, setView] = useState(readTaskListView);
  const [sort, setSort] = useState<TableSort>([]);
  const [selected, setSelected] = useState<ReadonlySet<number>>(new Set());
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set());
  const [activeTaskId, setActiveTaskId] = useState<number | null>(null);
  const [creating, setCreating] = useState(false);
  const columnChoice = useColumnPrefs();
  const list = useRef<HTMLDivElement>(null);

  const { data, groupedBy, loading, error, loadingMore, loadMore, reload, patchTask } = useBacklog({
    projectId: project?.id ?? null,
    groupBy,
    hideClosed,
    filters,
    pageSize: view === 'spreadsheet' ? SHEET_PAGE_SIZE : BACKLOG_PAGE_SIZE,
  });

  const [selectedIn, setSelectedIn] = useState(current);
  if (selectedIn !== current) {
    setSelectedIn(current);
    setSelected(new Set());
  }
  const [filteredIn, setFilteredIn] = useState(current);
  if (data && filteredIn !== current) {
    setFilteredIn(current);
    setFilters(knownIn(data.filterOptions, filters));
  }

  const groups = useMemo(() => (data ? taskGroups(groupedBy, data) : []), [data, groupedBy]);
  const tasks = useMemo(() => groups.flatMap(group => group.tasks), [groups]);
  const members = useMemo(() => new Map(data?.members.map(member => [member.user_id, member])), [data?.members]);
  const types = useMemo(() => new Map(data?.types.map(type => [type.id, type])), [data?.types]);
  const statusColors = useMemo(() => new Map(data?.statuses.map(({ name, color }) => [name, color])), [data?.statuses]);

  const [actions] = useState<TaskActions>(() => {
    const onOpen: TaskActions['onOpen'] = ({ id, title }, source = currentSource()) => {
      setActiveTaskId(id);
      openTab({ kind: 'task', title, params: { taskId: id, source } });
    };
    const clicks = rowClicks<BacklogTask>(task => {
      setActiveTaskId(task.id);
      setQuickTask(task.id, currentSource());
    }, onOpen);
    return {
      onOpen,
      onPreview: clicks.onRowClick,
      onClick: clicks.onListClickCapture,
      onActive: setActiveTaskId,
      onSelect: (tasks, on) => setSelected(now => toggled(now, idsOf(tasks), on)),
      onSelectOnly: tasks => setSelected(new Set(idsOf(tasks))),
    };
  });
  const toggleGroup = useCallback((key: string) => setCollapsed(now => toggled(now, [key], !now.has(key))), []);
  const newTask = useCallback(() => setCreating(true), []);
  const changeView = useCallback((next: TaskListMode) => {
    setView(next);
    writeTaskListView(next);
  }, []);

  const hold = useCallback((above: HTMLDivElement) => holdRows(above, list), []);
  /** The keyboard goes on in the list when the bar goes. */
  const leaveBar = useCallback(
    (bar: HTMLDivElement) => () => {
      const focused = document.activeElement;
      if (focused === document.body || bar.contains(focused)) list.current?.focus({ preventScroll: true });
    },
    [],
  );

  if (!project)
    return projectError ? (
      <Trouble text={projectError} onRetry={retry} />
    ) : (
      <EmptyState
        icon={<ListTodo />}
        title="Select a project to see its tasks."
        className="h-full [animation:appear_120ms_300ms_backwards]" // most often the project is only being looked up
      />
    );

  const chosen = tasks.filter(task => selected.has(task.id));
  const { types: typeList = [], members: memberList = [], statuses = [], sprints = [] } = data ?? {};

  const body = () => {
    if (error) return <Trouble text={error} onRetry={reload} />;
    if (!data)
      return (
        <div aria-busy className="flex flex-col gap-2 p-3">
          {Array.from({ length: 6 }, (_, bar) => (
            <Skeleton key={bar} className="h-8" />
          ))}
        </div>
      );
    if (tasks.length === 0)
      return <EmptyState icon={<SearchX />} title="No tasks match the current filters." className="flex-1" />;
    if (view === 'spreadsheet')
      return (
        <TaskSpreadsheet
          groups={groups}
          grouped={groupedBy !== 'none'}
          collapsed={collapsed}
          onToggleGroup={toggleGroup}
          members={memberList}
          types={typeList}
          statuses={statuses}
          sprints={sprints}
          loadingMore={loadingMore}
          loadMore={loadMore}
          onPatched={patchTask}
          onOpenTask={actions.onPreview}
          columns={columnChoice}
          sort={sort}
          onSort={setSort}
        />
      );
    return (
      <TaskListView
        groups={groups}
        tasks={tasks}
        members={members}
        types={types}
        statusColors={statusColors}
        selected={selected}
        collapsed={collapsed}
        onToggleGroup={toggleGroup}
        actions={actions}
        activeTaskId={activeTaskId}
        previewedTaskId={previewedTaskId}
        loadingMore={loadingMore}
        loadMore={loadMore}
        columnChoice={columnChoice}
        sort={sort}
        onSort={setSort}
        viewport={list}
      />
    );
  };

  return (
    <div className="flex h-full flex-col">
      <div ref={hold} className="@container flex-none">
        <TaskToolbar
          view={view}
          onView={changeView}
          filters={filters}
          onFilters={setFilters}
          groupBy={groupBy}
          onGroupBy={setGroupBy}
          hideClosed={hideClosed}
          onHideClosed={setHideClosed}
          filterOptions={data?.filterOptions}
          taskCount={data?.grandTotal ?? 0}
          loading={loading}
          onNewTask={newTask}
        />
        {view === 'list' && chosen.length > 0 && (
          <div ref={leaveBar}>
            <BulkActionBar
              source={currentSource()}
              tasks={chosen}
              statuses={statuses}
              members={memberList}
              sprints={sprints}
              onSettled={failed => isStillIn(current) && setSelected(new Set(failed))}
              onClear={() => actions.onSelectOnly([])}
            />
          </div>
        )}
      </div>
      <NewTaskDialog
        key={current}
        open={creating}
        onOpenChange={setCreating}
        projectId={project.id}
        hasDefaultType={Boolean(project.task_type)}
        types={typeList}
        members={memberList}
        sprints={sprints}
        onCreated={reload}
        onOpenTask={actions.onOpen}
      />
      {body()}
    </div>
  );
}
