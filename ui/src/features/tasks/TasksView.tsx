/*
 * Puts the tasks view together: it takes the project and the user's choices, loads the matching
 * tasks, and hands them to the toolbar, the bar for ticked tasks, the dialog for a new task and
 * one of the two tables. A choice made in the toolbar changes the query of useBacklog, whose data
 * then flows through the groups and the selection to the table. Until the answer to a new grouping
 * arrives, the data on screen still belongs to the old one, so the code keeps groupedBy apart from
 * groupBy. One ref to the scrolling list is shared by the parts that need its position.
 */
import { useCallback, useMemo, useRef, useState } from 'react';
import { ListTodo, SearchX } from 'lucide-react';
import { sourceOf } from '../../api/source.js';
import { markOpenEditor } from '../../api/user-busy.js';
import { EmptyState } from '../../kit/empty-state.js';
import { OpenEditors } from '../../kit/open-editors.js';
import { RowsPlaceholder } from '../../kit/placeholders.js';
import { ViewState } from '../../kit/view-state.js';
import { View } from '../../kit/view.js';
import { useProject } from '../../stores/use-project.js';
import { useWorkbench } from '../../stores/workbench.js';
import { BACKLOG_PAGE_SIZE, SHEET_PAGE_SIZE, knownFilters } from './backlog-query.js';
import { BulkActionBar } from './BulkActionBar.js';
import { holdRows } from './hold-rows.js';
import { NewTaskDialog, useFormOfProject } from './NewTaskDialog.js';
import { TaskSpreadsheet } from './sheet/TaskSpreadsheet.js';
import { taskGroups } from './task-groups.js';
import { TaskListView } from './TaskListView.js';
import { TaskToolbar } from './TaskToolbar.js';
import { useBacklog } from './use-backlog.js';
import { useBacklogChoices } from './use-backlog-choices.js';
import { useTableLayout } from './use-table-layout.js';
import { useTaskSelection } from './use-task-selection.js';

/** The tasks of the current project, as a list or as a spreadsheet. */
export function TasksView() {
  // True as soon as a project is selected, even if useProject has not delivered it yet. In
  // between, the view is drawn but the button for a new task is disabled.
  const hasProject = useWorkbench(state => state.project !== null);
  // A project error is shown before one of the backlog, and its retry is used, since the backlog
  // needs the project's id.
  const { project, error: projectError, retry } = useProject();
  const source = sourceOf(project);
  const [choices, choose] = useBacklogChoices();
  const { view, filters, groupBy, hideClosed } = choices;
  // Switching the view also changes the query: the spreadsheet asks for pages of 100 tasks, the
  // list for 20.
  const pageSize = view === 'spreadsheet' ? SHEET_PAGE_SIZE : BACKLOG_PAGE_SIZE;
  const backlog = useBacklog({ projectId: project?.id ?? null, source, groupBy, hideClosed, filters, pageSize });
  const { data, groupedBy, loadingMore, loadMore, reload } = backlog;
  const layout = useTableLayout();
  useFormOfProject(project);
  // Kept here and not in the dialog, whose key contains the source and the project id, so that
  // another project gets a fresh dialog.
  const [creating, setCreating] = useState(false);
  // Stable, so that the memoized toolbar is not drawn again for it.
  const newTask = useCallback(() => setCreating(true), []);
  const list = useRef<HTMLDivElement>(null);
  // A ref callback whose returned function React calls on unmount, which disconnects the observer.
  // It must be stable: with a new function on each render, React would stop and restart holdRows,
  // which would measure its starting height anew each time.
  const hold = useCallback((above: HTMLDivElement) => holdRows(above, list), []);

  // Each answer has its own filter options: a person may have left the project, or a status may have been deleted.
  const offered = data?.filterOptions;
  const [filteredBy, setFilteredBy] = useState(offered);
  // Compares by identity, so each new answer is checked once. With statuses 3 and 9 chosen and
  // only 3 offered, 9 is dropped. Search, quick filter and priority are not touched. While there
  // is no data, nothing is dropped. Updating filteredBy first is what ends the repeated render.
  if (offered && filteredBy !== offered) {
    setFilteredBy(offered);
    choose({ filters: knownFilters(offered, filters) });
  }

  // Grouped by groupedBy, the grouping that the data was loaded with, and not by the one just
  // chosen.
  const groups = useMemo(() => (data ? taskGroups(groupedBy, data) : []), [data, groupedBy]);
  const tasks = useMemo(() => groups.flatMap(group => group.tasks), [groups]);
  // While the list is being grouped in another way, the groups in sight are not the ones that will come.
  const isComing = backlog.loading && groupedBy === groupBy;
  // Null stands for groups that are still on their way. If the user switches from 'none' to
  // another grouping, the old groups are passed on while the new ones load.
  const selection = useTaskSelection(project, isComing ? null : groups, backlog.awaitNewest);
  const { selected, actions } = selection;
  // Follows the order of the list, not of ticking. A selected id that is not among the loaded
  // tasks is left out, so bulk actions don't get it.
  const chosen = tasks.filter(task => selected.has(task.id));
  const { types = [], members = [], statuses = [], sprints = [] } = data ?? {};
  // The props that both tables take; what only one of them needs is added where it is drawn.
  const table = { groups, source, types, members, statuses, loadingMore, loadMore, ...layout };

  // Has to stay below the hooks, which React needs to run in the same order on every render, with
  // or without a project.
  if (!hasProject) return <EmptyState icon={<ListTodo />} title="Select a project to see its tasks." className="h-full" />;
  return (
    <View>
      <div ref={hold} className="flex-none">
        <TaskToolbar
          choices={choices}
          onChoose={choose}
          filterOptions={offered}
          taskCount={data && !backlog.loading ? data.grandTotal : null}
          onNewTask={project ? newTask : undefined}
        />
      </div>
      {view === 'list' && chosen.length > 0 && (
        <BulkActionBar
          source={source}
          tasks={chosen}
          statuses={statuses}
          members={members}
          sprints={sprints}
          actions={actions}
          onChanged={reload}
          list={list}
        />
      )}
      {project && (
        <NewTaskDialog
          key={`${source} ${project.id}`}
          open={creating}
          onOpenChange={setCreating}
          project={project}
          lists={data}
          onCreated={reload}
          onOpenTask={actions.onOpen}
        />
      )}
      <ViewState
        value={data}
        error={projectError ?? backlog.error}
        reload={projectError ? retry : reload}
        placeholder={<RowsPlaceholder rows={6} />}
        empty={tasks.length === 0 && <EmptyState icon={<SearchX />} title="No tasks match the current filters." />}
      >
        {view === 'list' ? (
          <TaskListView {...table} {...selection} tasks={tasks} viewport={list} />
        ) : (
          <OpenEditors value={markOpenEditor}>
            <TaskSpreadsheet
              {...table}
              sprints={sprints}
              grouped={groupedBy !== 'none'}
              onPatched={backlog.editTask}
              onOpenTask={actions.onPreview}
            />
          </OpenEditors>
        )}
      </ViewState>
    </View>
  );
}
