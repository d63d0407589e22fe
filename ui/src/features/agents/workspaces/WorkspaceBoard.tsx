/*
 * Turns the agent sessions of this computer into the cards of a board. A poll answers with
 * sessions, which are grouped into workspaces, joined with their linked work items and filtered by
 * search, menu filters and scope. What remains goes to WorkspaceLanes together with the sessions
 * of the team. The search, filter, scope and link choices are held here, while lanes, pins and
 * links are in the useArrangement store. A card asks for a link through its onLink, which opens
 * the dialog at the end of the view.
 */
import { useEffect, useMemo, useRef, useState, type ReactNode } from 'react';
import type { WorkItem } from '../../../api/agent-board-records.js';
import { useAnswerInSight } from '../../../api/answer.js';
import { sentenceOf } from '../../../api/sentence.js';
import { useTools } from '../../../api/tools.js';
import { Button } from '../../../kit/button.js';
import { Callout } from '../../../kit/callout.js';
import { InlineError } from '../../../kit/inline-error.js';
import { SearchField } from '../../../kit/search-field.js';
import { Segmented } from '../../../kit/segmented.js';
import { toast } from '../../../kit/toaster.js';
import { StatusLine, View, ViewHeader } from '../../../kit/view.js';
import { onShortcut } from '../../../shared/shortcuts/dispatch.js';
import { MOD_KEY_LABEL } from '../../../shared/shortcuts/platform-keys.js';
import { useStoredChoice } from '../../../stores/use-stored-choice.js';
import { LinkWorkItemDialog } from '../../agent-work/index.js';
import { BoardFilterSelects, DEFAULT_BOARD_FILTERS } from '../BoardFilterSelects.js';
import { groupWorkspaces, workspaceTitle, type Workspace } from './group-workspaces.js';
import { useTeamSessions } from './team-sessions.js';
import { useArrangement } from './use-arrangement.js';
import { useResolvedItems } from './use-resolved-items.js';
import { linkWorkspace } from './workspace-actions.js';
import { loadWorkspaceFilters, saveWorkspaceFilters, workspaceRef, type WorkspaceBoardFilters } from './workspace-board.js';
import { filterCounts, isVisible, itemLabel, scopeOptions } from './workspace-filters.js';
import { WorkspaceFilterMenu } from './WorkspaceFilterMenu.js';
import { WorkspaceLanes } from './WorkspaceLanes.js';

const WORKSPACE_POLL_MS = 5000;
const TEAM_KEY = 'qv.workspaces.team';
const WHOSE = [
  { value: '0', label: 'Me' },
  { value: '1', label: 'Team' },
] as const;

function BoardSearch({ value, onChange }: { value: string; onChange: (text: string) => void }) {
  const field = useRef<HTMLInputElement>(null);
  // The return value of onShortcut becomes the cleanup of the effect. The empty dependency list is
  // enough because the handler reads the field through the ref when it runs.
  useEffect(
    () =>
      onShortcut('board.search', () => {
        field.current?.focus();
        // With the old text selected, the next key typed replaces it.
        field.current?.select();
      }),
    [],
  );
  return (
    <SearchField
      ref={field}
      label="Search worktree, project, or agent"
      shortcut={`${MOD_KEY_LABEL}+K`}
      value={value}
      onChange={onChange}
      className="max-w-80 min-w-56 flex-1 grow-[3]"
    />
  );
}

function TrackingOff({ onTurnedOn }: { onTurnedOn: () => void }) {
  // The error handler is the second argument of then, not a later catch, so it reports only a
  // failed change of the setting and nothing thrown by onTurnedOn.
  const turnOn = () => window.qv.setAgentTracking(true).then(onTurnedOn, (e: unknown) => toast.error(sentenceOf(e)));
  const action = (
    <Button size="sm" onClick={() => void turnOn()}>
      Turn on
    </Button>
  );
  return (
    <Callout strip tone="warning" action={action}>
      Agent tracking is off, so no sessions are collected on this computer.
    </Callout>
  );
}

/** The agent sessions of this computer, one card for each folder and branch, in lanes that the user arranges. */
export function WorkspaceBoard({ modeSwitch }: { modeSwitch: ReactNode }) {
  // The value is undefined until the first answer, hence the optional reads of local below.
  const {
    value: local,
    error,
    loading,
    reload,
  } = useAnswerInSight(() => window.qv.agentSessions(), [], { every: WORKSPACE_POLL_MS });
  const workspaces = useMemo(() => groupWorkspaces(local?.sessions ?? []), [local]);
  const [whose, setWhose] = useStoredChoice(TEAM_KEY, WHOSE, '0');
  // With "Me" chosen the hook gets no project, so it has nothing to ask for and no team request is
  // made.
  const team = useTeamSessions(whose === '1');
  const orcaInstalled = useTools()?.workspaces.some(({ id, installed }) => id === 'orca' && installed) ?? false;

  // The loader is passed, not called, so the stored filters are read once, at the first render.
  // Search and scope are plain state and start afresh with each mount.
  const [filters, setFilters] = useState(loadWorkspaceFilters);
  const [search, setSearch] = useState('');
  const [scope, setScope] = useState(DEFAULT_BOARD_FILTERS);
  // Both the target of the dialog and whether it is open: null means closed.
  const [linking, setLinking] = useState<Workspace | null>(null);

  const links = useArrangement(board => board.links);
  // References are taken from all workspaces, not from the visible ones, because isVisible needs
  // the item to decide. Workspaces without a reference add nothing to the list.
  const items = useResolvedItems(workspaces.flatMap(workspace => workspaceRef(workspace, links) ?? []));
  const counts = useMemo(() => filterCounts(workspaces), [workspaces]);
  const cards = useMemo(
    () =>
      workspaces.flatMap(workspace => {
        const ref = workspaceRef(workspace, links);
        const item = ref ? items.get(ref) : undefined;
        if (!isVisible(workspace, item, { search, filters, scope })) return [];
        // The label has three cases: the item's own label once it is resolved, "Task" while a
        // reference has no item, and null without a reference.
        return { workspace, linkedLabel: item ? itemLabel(item) : ref && 'Task', orcaInstalled, onLink: setLinking };
      }),
    [workspaces, links, items, search, filters, scope, orcaInstalled],
  );

  function link(item: WorkItem): void {
    setLinking(null);
    // Reads linking from the current render, so it still holds the workspace although the state
    // was just cleared.
    if (linking) void linkWorkspace(linking, item);
  }
  function chooseFilters(chosen: WorkspaceBoardFilters): void {
    setFilters(chosen);
    // Saves the argument, since filters keeps its old value until the next render.
    saveWorkspaceFilters(chosen);
  }

  // Team sessions suppress the note only if there are no local workspaces. With 0 workspaces and 3
  // team sessions this is false. With 5 workspaces, all filtered out, it is true even if team
  // cards are on the board.
  const isEmpty = cards.length === 0 && (workspaces.length > 0 || team.length === 0);
  const note = local?.tracking && !error && isEmpty && (
    <Callout className="mx-2 mt-2">
      {workspaces.length > 0
        ? 'No workspace matches your search or filters.'
        : 'No agent sessions yet. Start one from a task with Start agent, or run Claude Code or Codex in any folder.'}
    </Callout>
  );
  // The status line adds team sessions only while nothing is filtered out: 8 of 8 cards and 3 team
  // sessions give "11 total", but 5 of 8 cards give "5 of 8".
  return (
    <View>
      <ViewHeader title="Workspace board">
        <Segmented aria-label="Whose sessions" options={WHOSE} value={whose} onChange={setWhose} />
        <StatusLine>
          {cards.length === workspaces.length ? `${cards.length + team.length} total` : `${cards.length} of ${workspaces.length}`}
        </StatusLine>
        <BoardSearch value={search} onChange={setSearch} />
        <WorkspaceFilterMenu {...counts} filters={filters} onChange={chooseFilters} />
        {/* The switch would stand alone in a second row if it did not take the selects along. */}
        <div className="flex grow flex-wrap items-center gap-x-2 gap-y-1.5">
          <BoardFilterSelects {...scopeOptions([...items.values()], scope.project)} values={scope} onChange={setScope} />
          <div className="ml-auto">{modeSwitch}</div>
        </div>
      </ViewHeader>
      {error && (
        <InlineError strip message="Could not read agent sessions on this computer." onRetry={reload} retrying={loading} />
      )}
      {local?.tracking === false && <TrackingOff onTurnedOn={reload} />}
      <WorkspaceLanes cards={cards} team={team} note={note} />
      <LinkWorkItemDialog
        open={linking !== null}
        title={linking ? `Link ${workspaceTitle(linking)}` : 'Link'}
        onOpenChange={() => setLinking(null)}
        onPick={link}
      />
    </View>
  );
}
