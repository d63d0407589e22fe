/*
 * Shows the agent sessions of one project, with controls for whose sessions, which period, epic or
 * story, and grouping. `TaskAgentBoard` settles the project and keeps the filters; `ProjectBoard`
 * loads the board and turns it into items; `BoardBody` lays out the summary, the handoffs and the
 * list. Project, days and scope are part of the load, while epic and story only narrow what has
 * arrived. The time of the last update drives the clock and the lookups below it. A click in the
 * summary travels to the list as a `Jump`.
 */
import { useMemo, useState, type ReactNode } from 'react';
import type { WorkspaceSession } from '#contract/agents.js';
import type { AgentBoardSnapshot, BoardScope, ItemRef } from '../../../api/agent-board-records.js';
import type { ProjectSummary } from '../../../api/projects.js';
import { isV4 } from '../../../api/source.js';
import { EmptyState } from '../../../kit/empty-state.js';
import { BlocksPlaceholder } from '../../../kit/placeholders.js';
import { RefreshButton } from '../../../kit/refresh-button.js';
import { Segmented } from '../../../kit/segmented.js';
import { Select } from '../../../kit/select.js';
import { ViewState } from '../../../kit/view-state.js';
import { Toolbar, View, ViewBody, ViewHeader } from '../../../kit/view.js';
import { AgentBoardIcon } from '../../../shared/agents/agent-board-icon.js';
import { canResumeSession } from '../../../shared/agents/agent-sessions.js';
import { timeAgo } from '../../../shared/format/format-time.js';
import { useStoredChoice } from '../../../stores/use-stored-choice.js';
import { useWorkbench } from '../../../stores/workbench.js';
import { BoardFilterSelects, DEFAULT_BOARD_FILTERS, type BoardFilterValues } from '../BoardFilterSelects.js';
import { useBoardClock, useTimed } from './board-clock.js';
import { boardItems, isLiveState, narrowBoard, type BoardItem, type GroupBy } from './board-items.js';
import { BoardSummaryCard } from './BoardSummaryCard.js';
import { HandoffStrip } from './HandoffStrip.js';
import { NoSessions } from './NoSessions.js';
import { SessionList, type Jump } from './SessionList.js';
import { useAgentBoard, useBoardLookup } from './use-agent-board.js';

/**
 * The values are strings for the select; `onChange` turns them back with `Number`, so "30" becomes
 * 30.
 */
const BOARD_WINDOWS = [7, 14, 30].map(days => ({ value: String(days), label: `Last ${days} days` }));
const SCOPES = [
  { value: 'all', label: 'Team' },
  { value: 'mine', label: 'Me' },
] as const;
const GROUPINGS = [
  { value: 'status', label: 'Status' },
  { value: 'person', label: 'Person' },
  { value: 'agent', label: 'Agent' },
] as const;

/**
 * The default covers the time before a board has arrived, when there are no epics or stories to
 * offer yet.
 */
const optionsOf = (refs: readonly ItemRef[] = []) =>
  refs.map(({ id, key, title }) => ({ value: String(id), label: `${key} ${title}` }));

/** The agent sessions of all users in one project, from the server. */
export function TaskAgentBoard({ modeSwitch }: { modeSwitch: ReactNode }) {
  const projects = useWorkbench(state => state.projects);
  const current = useWorkbench(state => state.project);
  const [filters, setFilters] = useState(DEFAULT_BOARD_FILTERS);
  // A project chosen here wins over that of the workbench. The workbench's project is also used if
  // the chosen one is no longer in the list.
  const project = projects.find(({ uniqId }) => uniqId === filters.project) ?? current;

  // An epic or story of the previous project would hide all tasks of this one.
  const [filteredProject, setFilteredProject] = useState(project?.uniqId);
  // Set during render, so the board is not drawn with the old epic and story. Recording the new id
  // makes the condition false on the next pass. `filters.project` is kept as it is, not replaced
  // by the project in use, so a board that follows the workbench goes on following it.
  if (filteredProject !== project?.uniqId) {
    setFilteredProject(project?.uniqId);
    setFilters({ ...DEFAULT_BOARD_FILTERS, project: filters.project });
  }

  // A function, because the filters live here but the epics and stories come from the board that
  // `ProjectBoard` loads.
  const selects = (board: AgentBoardSnapshot | undefined) => (
    <BoardFilterSelects
      allProjects={false}
      values={{ ...filters, project: project?.uniqId ?? 'all' }}
      // Until the user chooses a project here, the board follows the workbench.
      onChange={next => setFilters(next.project === project?.uniqId ? { ...next, project: filters.project } : next)}
      projects={projects.map(({ uniqId, name }) => ({ value: uniqId, label: name }))}
      epics={optionsOf(board?.epics)}
      stories={optionsOf(board?.stories)}
    />
  );
  // The check for v4 comes before `ProjectBoard` is mounted, so its hooks load nothing for such a
  // project. The message below tells the two remaining cases apart: a v4 project, or none at all.
  if (project && !isV4(project)) return <ProjectBoard {...{ project, filters, selects, modeSwitch }} />;
  const reason = project
    ? 'The team Agent Board for v4 projects arrives with the Agent Board link to v4. Your own sessions are on the Workspaces view.'
    : 'Select a project to see its Agent Board.';
  return (
    <View>
      <EmptyState
        className="flex-1"
        icon={<AgentBoardIcon />}
        title={<span className="block max-w-md text-balance">{reason}</span>}
        action={modeSwitch}
      />
    </View>
  );
}

/** The narrower of the two filters, if one is set. */
function narrowingOf({ epic, story }: Pick<BoardFilterValues, 'epic' | 'story'>): 'epic' | 'story' | false {
  // With both an epic and a story chosen, the answer is 'story'. With only an epic it is 'epic',
  // and with both at 'all' it is false.
  if (story !== 'all') return 'story';
  return epic !== 'all' && 'epic';
}

interface ProjectBoardProps {
  project: ProjectSummary;
  filters: BoardFilterValues;
  /** Returns the selects that change `filters`, with the epics and stories of a board. */
  selects: (board: AgentBoardSnapshot | undefined) => ReactNode;
  modeSwitch: ReactNode;
}

function ProjectBoard({ project, filters: { epic, story }, selects, modeSwitch }: ProjectBoardProps) {
  const [scope, setScope] = useState<BoardScope>('all');
  // Must be one of the days in `BOARD_WINDOWS`, or the select has no option for it.
  const [days, setDays] = useState(14);
  const [groupBy, setGroupBy] = useStoredChoice<GroupBy>('qv.agentBoard.groupBy', GROUPINGS, 'status');
  const { board, updatedAt, error, loading, reload } = useAgentBoard(project.uniqId, days, scope);
  // The memo keeps the same array until the board or a filter changes, so the memoized
  // `SessionList` can skip renders caused by other state. No board gives an empty list.
  const items = useMemo(() => (board ? boardItems(narrowBoard(board, { epic, story })) : []), [board, epic, story]);
  // A session that needs attention is not live by `isLiveState`, but it also makes the clock tick
  // every second rather than every 30. Only the narrowed items count here.
  const live = items.some(({ status }) => isLiveState(status) || status === 'attention');
  useBoardClock(live, updatedAt);
  const narrowedTo = narrowingOf({ epic, story });

  return (
    <View>
      <ViewHeader
        title="Agent Board"
        status={updatedAt && <Updated at={updatedAt} />}
        actions={<RefreshButton size="md" loading={loading} onRefresh={reload} />}
      >
        {modeSwitch}
      </ViewHeader>
      <Toolbar aria-label="Board filters">
        <Segmented aria-label="Whose sessions" options={SCOPES} value={scope} onChange={setScope} />
        {selects(board)}
        <Select
          aria-label="Time window"
          className="w-auto"
          options={BOARD_WINDOWS}
          value={String(days)}
          onChange={value => setDays(Number(value))}
        />
        <Select
          aria-label="Group by"
          prefix="Group by"
          className="w-auto"
          options={GROUPINGS}
          value={groupBy}
          onChange={value => setGroupBy(value as GroupBy)}
        />
      </Toolbar>
      <ViewState
        value={board}
        error={error}
        loading={loading}
        reload={reload}
        placeholder={<BlocksPlaceholder heights={[280, 52, 52, 52, 52]} />}
        empty={items.length === 0 && <NoSessions {...{ narrowedTo, scope, days }} onScope={setScope} onDays={setDays} />}
      >
        {loaded => (
          <BoardBody
            board={loaded}
            items={items}
            updatedAt={updatedAt}
            projectName={loaded.project.name || project.name}
            days={days}
            groupBy={groupBy}
            onChanged={reload}
          />
        )}
      </ViewState>
    </View>
  );
}

/**
 * A component of its own, so that a new age renders this text and not the whole board.
 */
function Updated({ at }: { at: number }) {
  const age = useTimed(now => timeAgo(at, now));
  return <span title={new Date(at).toLocaleTimeString()}>Updated {age}</span>;
}

/** The sessions that can be continued on this machine, by uuid. */
async function fetchResumable(): Promise<Map<string, WorkspaceSession>> {
  const { sessions } = await window.qv.agentSessions();
  // Keyed by uuid so that the list can look up each row's session directly. A session that cannot
  // be resumed has no entry, and its row gets undefined.
  return new Map(sessions.filter(canResumeSession).map(session => [session.uuid, session]));
}

interface BoardBodyProps {
  board: AgentBoardSnapshot;
  items: readonly BoardItem[];
  updatedAt: number | undefined;
  projectName: string;
  days: number;
  groupBy: GroupBy;
  onChanged: () => void;
}

function BoardBody({ board, items, updatedAt, projectName, days, groupBy, onChanged }: BoardBodyProps) {
  // Starts as null, so nothing is scrolled or opened until the user clicks in the summary. Each
  // click stores a new object, even for the same state, and the list compares objects: that is how
  // a repeated click jumps again.
  const [jump, setJump] = useState<Jump | null>(null);
  const resumable = useBoardLookup(fetchResumable, updatedAt);
  // Built from the whole board, not from the narrowed `items`, so choosing an epic or story does
  // not shorten the tasks that `HandoffStrip` receives.
  const tasks = [...board.cards.map(({ task }) => task), ...board.epics, ...board.stories];
  return (
    <ViewBody>
      <BoardSummaryCard
        items={items}
        agents={board.agents}
        days={days}
        projectName={projectName}
        onJump={status => setJump({ status })}
      />
      <HandoffStrip tasks={tasks} refreshKey={updatedAt} />
      <SessionList items={items} groupBy={groupBy} jump={jump} resumable={resumable} onChanged={onChanged} />
    </ViewBody>
  );
}
