// What the teammates' agents are doing in the current project, for the Team view of the workspace board.
import type { SessionStatus } from '#contract/agents.js';
import { fetchBoard } from '../../../api/agent-board.js';
import type { AgentBoardSnapshot } from '../../../api/agent-board-records.js';
import { useAnswerInSight } from '../../../api/answer.js';
import { isV4 } from '../../../api/source.js';
import { useWorkbench } from '../../../stores/workbench.js';
import type { WorkspaceLane } from './workspace-board.js';

const TEAM_POLL_MS = 30_000;
const TEAM_WINDOW_DAYS = 14;

export interface TeamSession {
  uuid: string;
  taskId: number;
  taskKey: string;
  taskTitle: string;
  userName: string;
  cli: string;
  model: string | null;
  status: SessionStatus;
  purpose: string | null;
  lastEventAt: string | null;
}

/** The sessions on tasks that are not the user's own, newest first. */
function teamSessionsOf({ project, users, cards }: AgentBoardSnapshot, mine: AgentBoardSnapshot): TeamSession[] {
  const uuidsOfMine = new Set(mine.cards.flatMap(({ sessions }) => sessions.map(({ uuid }) => uuid)));
  const names = new Map(users.map(({ id, name }) => [id, name]));
  return cards
    .flatMap(({ task, sessions }) =>
      sessions.map(({ uuid, user_id, cli, model, status, purpose, last_event_at }) => ({
        uuid,
        taskId: task.id,
        taskKey: project.short_name ? `${project.short_name}-${task.case_no}` : task.key,
        taskTitle: task.title,
        userName: names.get(user_id) ?? 'Someone',
        cli,
        model,
        status,
        purpose,
        lastEventAt: last_event_at,
      })),
    )
    .filter(({ uuid }) => !uuidsOfMine.has(uuid))
    .sort((a, b) => (b.lastEventAt ?? '').localeCompare(a.lastEventAt ?? ''));
}

async function fetchTeamSessions(project: string): Promise<TeamSession[]> {
  const [all, mine] = await Promise.all([
    fetchBoard(project, TEAM_WINDOW_DAYS, 'all'),
    fetchBoard(project, TEAM_WINDOW_DAYS, 'mine'),
  ]);
  return teamSessionsOf(all, mine);
}

const NONE: readonly TeamSession[] = [];

/** Empty for a v4 project, since only the desktop server has a board. After a failed poll, the last list stays. */
export function useTeamSessions(enabled: boolean): readonly TeamSession[] {
  const project = useWorkbench(state => (enabled && !isV4(state.project) ? state.project?.uniqId : undefined));
  const ask = project ? () => fetchTeamSessions(project) : null;
  return useAnswerInSight(ask, [project], { every: ask && TEAM_POLL_MS }).value ?? NONE;
}

export function teamSessionLane({ status, purpose }: TeamSession): WorkspaceLane {
  if (status === 'done' || status === 'error') return 'done';
  return purpose === 'qa' || purpose === 'review' ? 'in_review' : 'in_progress';
}
