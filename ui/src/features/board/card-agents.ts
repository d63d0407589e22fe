// The agents that work on the board's tasks, from the desktop server and from this machine.
import type { WorkspaceSession } from '#contract/agents.js';
import { fetchBoard } from '../../api/agent-board.js';
import type { AgentBoardSnapshot } from '../../api/agent-board-records.js';
import { useAnswerInSight } from '../../api/answer.js';

const BOARD_AGENT_POLL_MS = 20_000;
const BOARD_AGENT_DAYS = 7;
/** Most urgent first. All other statuses come last. */
const AGENT_SESSION_ORDER = ['needs_attention', 'error', 'working', 'idle'];

export interface CardAgentSession {
  uuid: string;
  userName: string;
  cli: string;
  model: string | null;
  status: string;
  lastEventAt: string | null;
  /** The same session on this machine, if it runs here. */
  local: WorkspaceSession | null;
}
/** By task id; tasks without sessions are missing. */
export type CardAgents = ReadonlyMap<number, readonly CardAgentSession[]>;

const urgency = ({ status }: CardAgentSession) => {
  const place = AGENT_SESSION_ORDER.indexOf(status);
  return place < 0 ? AGENT_SESSION_ORDER.length : place;
};

export function cardAgentsOf({ cards, users }: AgentBoardSnapshot, local: readonly WorkspaceSession[]): CardAgents {
  const people = new Map(users.map(({ id, name }) => [id, name]));
  const agents = new Map<number, CardAgentSession[]>();
  for (const { task, sessions } of cards) {
    const awake = sessions
      .filter(({ status }) => status !== 'done')
      .map(session => ({
        uuid: session.uuid,
        userName: people.get(session.user_id) ?? 'Someone',
        cli: session.cli,
        model: session.model,
        status: session.status,
        lastEventAt: session.last_event_at,
        local: local.find(({ uuid }) => uuid === session.uuid) ?? null,
      }))
      .sort((a, b) => urgency(a) - urgency(b));
    if (awake.length > 0) agents.set(task.id, awake);
  }
  return agents;
}

const NOBODY: CardAgents = new Map();

async function fetchCardAgents(projectUniqId: string): Promise<CardAgents> {
  const local = window.qv.agentSessions().then(
    ({ sessions }) => sessions,
    () => [],
  );
  return cardAgentsOf(await fetchBoard(projectUniqId, BOARD_AGENT_DAYS, 'all'), await local);
}

/** Empty without a project. After a failed request, the last agents stay. */
export function useBoardAgentSessions(projectUniqId: string | null): CardAgents {
  const ask = projectUniqId !== null && (() => fetchCardAgents(projectUniqId));
  return useAnswerInSight(ask, [projectUniqId], { every: BOARD_AGENT_POLL_MS }).value ?? NOBODY;
}
