/*
 * Owns the board's filters and joins the toolbar, the loaded page and the agents' sessions into
 * one view. Filters go to `useBoard`, and the page it returns is turned into columns. The page
 * also acts back on the filters: a choice that it no longer offers is reset while rendering.
 */
import { useMemo, useState } from 'react';
import { SquareKanban } from 'lucide-react';
import { counted } from '#contract/counted.js';
import { isV4 } from '../../api/source.js';
import { EmptyState } from '../../kit/empty-state.js';
import { LanesPlaceholder } from '../../kit/placeholders.js';
import { ViewState } from '../../kit/view-state.js';
import { View } from '../../kit/view.js';
import { useDebounced } from '../../shared/search/use-debounced.js';
import { useProject } from '../../stores/use-project.js';
import { useWorkbench } from '../../stores/workbench.js';
import { BoardLanes } from './BoardLanes.js';
import { BoardToolbar } from './BoardToolbar.js';
import { ALL, columnsOf, knownIn, knownSprint, openSprints, pointsOf, pointsText, type BoardFilters } from './board-page.js';
import { useBoardAgentSessions } from './card-agents.js';
import { useBoard } from './use-board.js';

const BOARD_SEARCH_DELAY_MS = 300;

const NO_FILTERS: BoardFilters = { sprint: ALL, search: '', assignee: ALL, hideClosed: false };

/** The tasks of the current project, with a column for each status. */
export function BoardView() {
  // Tells "none selected" apart from a selected project that has not loaded or has failed, for
  // which `project` alone is not enough.
  const hasProject = useWorkbench(state => state.project !== null);
  const { project, error: projectError, retry } = useProject();
  const [filters, setFilters] = useState(NO_FILTERS);
  // Only the search is delayed; the other filters reach `useBoard` at once. The field keeps the
  // untrimmed text, or a space typed between two words would vanish.
  const search = useDebounced(filters.search.trim(), BOARD_SEARCH_DELAY_MS);
  const { page, error, loading, reload, loadMore, loadingGroup, move } = useBoard(project, { ...filters, search });
  // A v4 project passes null in place of an id.
  const agents = useBoardAgentSessions(project && !isV4(project) ? project.uniqId : null);
  const columns = useMemo(() => (page ? columnsOf(page, filters.assignee) : []), [page, filters.assignee]);

  // The project for which the filters were last checked against a page.
  const [filteredIn, setFilteredIn] = useState(project);
  // The check waits for the page, which holds the valid choices. Setting state during the render
  // makes React start again before it renders the children, so they never get the old filters.
  // Search text and `hideClosed` survive the change of project.
  if (project && page && filteredIn !== project) {
    // Without this the condition would stay true and the render would repeat endlessly.
    setFilteredIn(project);
    setFilters(knownIn(page, filters));
  } else if (page && knownSprint(page, filters.sprint) !== filters.sprint) {
    setFilters({ ...filters, sprint: ALL }); // the sprint has been completed meanwhile
  }

  // Stays below the hooks, which React needs in the same order on each render.
  if (!hasProject) return <EmptyState icon={<SquareKanban />} title="Select a project to see its board." className="h-full" />;
  // The totals count the tasks loaded and shown so far, not all that the server has.
  const tasks = columns.flatMap(column => column.tasks);
  const totals = `${counted(tasks.length, 'task')} · ${pointsText(pointsOf(tasks))}`;
  return (
    <View>
      <BoardToolbar
        filters={filters}
        onChange={change => setFilters(now => ({ ...now, ...change }))}
        sprints={page ? openSprints(page) : []}
        assignees={page?.filterOptions.assignee ?? []}
        totals={page ? totals : ''}
      />
      <ViewState
        value={page}
        error={projectError ? `Could not load project: ${projectError}` : error}
        loading={loading}
        reload={projectError ? retry : reload}
        placeholder={<LanesPlaceholder />}
        empty={columns.length === 0 && <EmptyState icon={<SquareKanban />} title="No statuses configured for this project." />}
      >
        {({ members }) => (
          <BoardLanes
            columns={columns}
            members={members}
            agents={agents}
            loadingGroup={loadingGroup}
            onLoadMore={group => void loadMore(group)}
            onMove={(task, status) => void move(task, status)}
          />
        )}
      </ViewState>
    </View>
  );
}
