// The lane and the status of a workspace, and the user's arrangement of the board.
import { listOf, recordOf } from '#contract/values.js';
import { readStoredJson, writeStoredJson } from '../../../stores/stored-values.js';
import { lastPathSegment } from '../../../shared/agents/agent-sessions.js';
import type { Workspace } from './group-workspaces.js';

export const WORKSPACE_LANES = ['todo', 'in_progress', 'in_review', 'done'] as const;
export type WorkspaceLane = (typeof WORKSPACE_LANES)[number];
export const WORKSPACE_LANE_LABELS: Record<WorkspaceLane, string> = {
  todo: 'Todo',
  in_progress: 'In progress',
  in_review: 'In review',
  done: 'Done',
};

export const WORKSPACE_STATUSES = ['needs_you', 'working', 'idle', 'done'] as const;
export type WorkspaceStatus = (typeof WORKSPACE_STATUSES)[number];
export const WORKSPACE_STATUS_LABELS: Record<WorkspaceStatus, string> = {
  needs_you: 'Needs you',
  working: 'Working',
  idle: 'Idle',
  done: 'Done',
};

const WORKSPACE_DONE_AFTER_MS = 604_800_000;

/** The user's arrangement of the board, by the workspaces' keys. */
export interface WorkspaceBoardState {
  lanes: Record<string, WorkspaceLane>;
  pinned: string[];
  /** The uniq id of the linked task. */
  links: Record<string, string>;
}
export interface WorkspaceBoardFilters {
  statuses: WorkspaceStatus[];
  agents: string[];
  repos: string[];
}

const isOver = ({ sessions, lastEventAt }: Workspace) =>
  sessions.every(({ status }) => status === 'done' || status === 'error') || Date.now() - lastEventAt > WORKSPACE_DONE_AFTER_MS;

/** Only the user puts a workspace into "Todo" or "In review". */
export const workspaceLane = (workspace: Workspace, { lanes }: WorkspaceBoardState): WorkspaceLane =>
  lanes[workspace.key] ?? (isOver(workspace) ? 'done' : 'in_progress');

export function workspaceStatus(workspace: Workspace): WorkspaceStatus {
  if (workspace.needsAttention) return 'needs_you';
  if (workspace.live) return 'working';
  return isOver(workspace) ? 'done' : 'idle';
}

export const workspaceName = ({ repo, root }: Workspace): string => repo || lastPathSegment(root);

/** The task that the collector has found comes before a link by the user. */
export const workspaceRef = ({ key, taskRef }: Workspace, links: WorkspaceBoardState['links']): string | null =>
  taskRef || links[key] || null;

/** Where a card can be dropped. */
export type DropTarget = WorkspaceLane | 'pinned';

/** A pinned workspace keeps its stored lane, and returns there when it is unpinned. */
export function afterDrop(board: WorkspaceBoardState, key: string, target: DropTarget): WorkspaceBoardState {
  const { lanes, pinned } = board;
  if (target === 'pinned') return { ...board, pinned: pinned.includes(key) ? pinned : [...pinned, key] };
  return { ...unpinned(board, key), lanes: { ...lanes, [key]: target } };
}

export const unpinned = (board: WorkspaceBoardState, key: string): WorkspaceBoardState => ({
  ...board,
  pinned: board.pinned.filter(other => other !== key),
});

const BOARD_KEY = 'qv.workspaceBoard';
const FILTERS_KEY = 'qv.workspaceBoard.filters';

const storedRecord = (key: string) => recordOf(readStoredJson(key));
const isLane = (value: unknown): value is WorkspaceLane => WORKSPACE_LANES.some(lane => lane === value);
const isText = (value: unknown): value is string => typeof value === 'string';
const textsOf = (value: unknown): string[] => listOf(value).filter(isText);

/** The entries of a stored record whose values have the right type. */
const entriesThat = <T>(fits: (value: unknown) => value is T, stored: unknown): Record<string, T> =>
  Object.fromEntries(Object.entries(recordOf(stored)).filter((entry): entry is [string, T] => fits(entry[1])));

export function loadWorkspaceBoard(): WorkspaceBoardState {
  const { lanes, pinned, links } = storedRecord(BOARD_KEY);
  return { lanes: entriesThat(isLane, lanes), pinned: textsOf(pinned), links: entriesThat(isText, links) };
}
export const saveWorkspaceBoard = (state: WorkspaceBoardState): void => writeStoredJson(BOARD_KEY, state);

export function loadWorkspaceFilters(): WorkspaceBoardFilters {
  const { statuses, agents, repos } = storedRecord(FILTERS_KEY);
  const known = textsOf(statuses);
  return { statuses: WORKSPACE_STATUSES.filter(id => known.includes(id)), agents: textsOf(agents), repos: textsOf(repos) };
}
export const saveWorkspaceFilters = (filters: WorkspaceBoardFilters): void => writeStoredJson(FILTERS_KEY, filters);
