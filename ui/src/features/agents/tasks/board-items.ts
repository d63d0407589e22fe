// The sessions of a project's board as the Tasks mode lists them, with their states, order, search and groups.
import { CircleAlert, CircleCheck, CirclePause, CircleX, LoaderCircle, ScanEye, type LucideIcon } from 'lucide-react';
import { grouped } from '#contract/grouped.js';
import { compareNames, searchFor } from '#contract/text.js';
import type { AgentBoardSnapshot, BoardSession, BoardTask } from '../../../api/agent-board-records.js';
import type { Tone } from '../../../kit/tone.js';
import { agentSourceName } from '../../../shared/format/labels.js';
import type { BoardFilterValues } from '../BoardFilterSelects.js';

/** The order of chips, groups and rows. */
export const BOARD_STATES = ['attention', 'error', 'working', 'review', 'idle', 'done'] as const;
export type BoardState = (typeof BOARD_STATES)[number];

export const STATE_LOOKS: Record<BoardState, { label: string; tone: Tone; Icon: LucideIcon }> = {
  attention: { label: 'Needs you', tone: 'warning', Icon: CircleAlert },
  error: { label: 'Error', tone: 'danger', Icon: CircleX },
  working: { label: 'Working', tone: 'info', Icon: LoaderCircle },
  review: { label: 'In review', tone: 'info', Icon: ScanEye },
  idle: { label: 'Idle', tone: 'muted', Icon: CirclePause },
  done: { label: 'Done', tone: 'ok', Icon: CircleCheck },
};

export interface BoardItem {
  session: BoardSession;
  task: BoardTask | null;
  /** On a task, in the project's folder without a task, or in a folder outside all projects. */
  place: 'task' | 'project' | 'outside';
  status: BoardState;
  userName: string;
  agentLabel: string;
  tokens: number;
  canLink: boolean;
}

function boardState({ status, purpose }: BoardSession): BoardState {
  if (status === 'needs_attention') return 'attention';
  if (status === 'error' || status === 'done') return status;
  if (purpose === 'qa' || purpose === 'review') return 'review';
  return status === 'working' ? 'working' : 'idle';
}

export const isLiveState = (state: BoardState): boolean => state === 'working' || state === 'review';

/** Only the user who ran a session can link it. Sessions outside a project always belong to the present user. */
function canLinkSession(session: BoardSession, place: BoardItem['place'], viewerId: number | null): boolean {
  if (place === 'task') return false;
  return viewerId === null ? place === 'outside' : session.user_id === viewerId;
}

export function boardItems({ cards, project_sessions, unlinked, users, viewer_user_id }: AgentBoardSnapshot): BoardItem[] {
  const names = new Map(users.map(({ id, name }) => [id, name]));
  const itemOf = (session: BoardSession, place: BoardItem['place'], task: BoardTask | null = null): BoardItem => ({
    session,
    task,
    place,
    status: boardState(session),
    userName: names.get(session.user_id) || 'Someone',
    agentLabel: agentSourceName(session.cli),
    tokens: session.tokens_input + session.tokens_output + session.tokens_cache_read + session.tokens_cache_write,
    canLink: canLinkSession(session, place, viewer_user_id),
  });
  return [
    ...cards.flatMap(({ task, sessions }) => sessions.map(session => itemOf(session, 'task', task))),
    ...project_sessions.map(session => itemOf(session, 'project')),
    ...unlinked.map(session => itemOf(session, 'outside')),
  ];
}

/** The board with only the cards of the chosen epic and story, and all sessions without a task. */
export function narrowBoard(board: AgentBoardSnapshot, { epic, story }: Omit<BoardFilterValues, 'project'>): AgentBoardSnapshot {
  const isAmong = (chosen: string, ...ids: (number | null)[]) => chosen === 'all' || ids.includes(Number(chosen));
  const cards = board.cards.filter(
    ({ task }) => isAmong(epic, task.id, task.epic_id) && isAmong(story, task.id, task.parent_task_id),
  );
  return { ...board, cards };
}

function latestFirst(one: BoardItem, other: BoardItem): number {
  const [first, second] = [one.session.last_event_at ?? '', other.session.last_event_at ?? ''];
  return Number(first < second) - Number(first > second);
}

export const sortBoardItems = (items: readonly BoardItem[]): BoardItem[] =>
  items.toSorted(
    (one, other) =>
      BOARD_STATES.indexOf(one.status) - BOARD_STATES.indexOf(other.status) ||
      Number(!one.task) - Number(!other.task) ||
      latestFirst(one, other),
  );

export function matchesBoardQuery({ task, session, agentLabel, userName }: BoardItem, query: string): boolean {
  const isFound = searchFor(query);
  return isFound(task?.key, task?.title, agentLabel, session.model, userName, session.branch, session.repo_name);
}

export type GroupBy = 'status' | 'person' | 'agent';

export interface BoardGroup {
  key: string;
  label: string;
  /** Only for a group by status. */
  status: BoardState | null;
  /** Only for a group by agent. */
  cli: string | null;
  items: BoardItem[];
}

/** A grouping by status leaves out the sessions without a task, which have a list of their own. */
export function groupBoardItems(items: readonly BoardItem[], groupBy: GroupBy): BoardGroup[] {
  const sorted = sortBoardItems(items);
  if (groupBy === 'status') {
    const onTasks = sorted.filter(({ place }) => place === 'task');
    return [...grouped(onTasks, ({ status }) => status)].map(([status, members]) => ({
      key: status,
      label: STATE_LOOKS[status].label,
      status,
      cli: null,
      items: members,
    }));
  }
  return [...grouped(sorted, item => (groupBy === 'person' ? item.userName : item.agentLabel))]
    .map(([label, members]) => ({
      key: label,
      label,
      status: null,
      cli: groupBy === 'agent' ? members[0]!.session.cli : null,
      items: members,
    }))
    .sort((one, other) => other.items.length - one.items.length || compareNames(one.label, other.label));
}
