// Counts and sums for the sessions of a board.
import { counted } from '#contract/counted.js';
import { grouped } from '#contract/grouped.js';
import type { AgentIdentity } from '../../../api/agent-board-records.js';
import type { Tone } from '../../../kit/tone.js';
import { parseServerTime, today } from '../../../shared/format/dates.js';
import { BOARD_STATES, isLiveState, type BoardItem, type BoardState } from './board-items.js';
import { liveActiveSeconds } from './session-texts.js';

const sumOf = (items: readonly BoardItem[], value: (item: BoardItem) => number) =>
  items.reduce((sum, item) => sum + value(item), 0);
const tokensOf = (items: readonly BoardItem[]) => sumOf(items, ({ tokens }) => tokens);
const costOf = (items: readonly BoardItem[]) => sumOf(items, ({ session }) => session.cost_usd);
/**
 * Live covers sessions in review as well as working ones, so this can exceed `counts.working`.
 */
const liveAmong = (items: readonly BoardItem[]) => items.filter(({ status }) => isLiveState(status)).length;

/**
 * Starts from the list of states rather than from the items, so a state without sessions is 0
 * instead of missing.
 */
export function countStates(items: readonly BoardItem[]): Record<BoardState, number> {
  const counts = BOARD_STATES.map(state => [state, items.filter(({ status }) => status === state).length]);
  return Object.fromEntries(counts) as Record<BoardState, number>;
}

export interface BoardTally {
  counts: Record<BoardState, number>;
  doneToday: number;
  /**
   * Includes the running time of working sessions up to `now`, so it can grow without a new answer
   * from the server.
   */
  activeSeconds: number;
  tokens: number;
  cost: number;
  /**
   * Distinct user ids, however many sessions each has.
   */
  people: number;
  liveAgents: number;
}

/**
 * `now` is in milliseconds, and the same value serves the day check and the running times.
 */
export function tallyBoard(items: readonly BoardItem[], now: number): BoardTally {
  const midnight = today(now).getTime();
  const isDoneToday = ({ status, session }: BoardItem) => {
    // The last event stands in only if no end is recorded. A finished session without a readable
    // time is not counted.
    const end = status === 'done' ? parseServerTime(session.ended_at ?? session.last_event_at) : null;
    // Compares calendar days, not a span of 24 hours: at 00:01, a session that ended at 23:59 is
    // no longer today's.
    return end !== null && today(end).getTime() === midnight;
  };
  return {
    counts: countStates(items),
    doneToday: items.filter(isDoneToday).length,
    activeSeconds: sumOf(items, ({ session }) => liveActiveSeconds(session, now)),
    tokens: tokensOf(items),
    cost: costOf(items),
    people: new Set(items.map(({ session }) => session.user_id)).size,
    liveAgents: liveAmong(items),
  };
}

interface Summary {
  tone: Tone;
  /** The state whose icon it shows. */
  icon: BoardState;
  label: string;
  sentence: string;
}

/**
 * The first match wins: attention or errors, then live agents, then quiet.
 */
export function summarySentence({ counts: { attention, error }, liveAgents, doneToday }: BoardTally): Summary {
  const running = `${liveAgents > 0 ? counted(liveAgents, 'agent is', 'agents are') : 'No agent is'} working right now`;
  const finished = doneToday > 0 ? `, ${doneToday} finished today` : '';
  if (attention > 0 || error > 0) {
    // A count of 0 makes its entry 0, which the filter below removes, so no separator is left
    // dangling. With 2 and 1 the label is "2 need you, 1 error".
    const labels = [attention && counted(attention, 'needs you', 'need you'), error && counted(error, 'error')];
    const clauses = [
      attention && counted(attention, 'session needs you', 'sessions need you'),
      error && `${counted(error, 'session')} hit an error`,
    ];
    return {
      tone: error > 0 ? 'danger' : 'warning',
      icon: attention > 0 ? 'attention' : 'error',
      label: labels.filter(Boolean).join(', '),
      sentence: `${clauses.filter(Boolean).join(' and ')}. ${running}${finished}.`,
    };
  }
  // Reached only if nothing needs attention and nothing failed.
  if (liveAgents > 0)
    return {
      tone: 'info',
      icon: 'working',
      label: `${liveAgents} working`,
      sentence: `Nothing needs you. ${running}${finished}.`,
    };
  return { tone: 'ok', icon: 'done', label: 'All quiet', sentence: `Nothing needs you and no agent is running${finished}.` };
}

/** One entry per agent identity, with the most tokens first. Sessions without an identity share one entry. */
export function agentShares(items: readonly BoardItem[], agents: readonly AgentIdentity[]) {
  return [...grouped(items, ({ session }) => session.agent_identity_id)]
    .map(([agentIdentityId, members]) => {
      // A group has at least one member. The first one supplies the tool and the fallback names
      // for the whole entry, so in the entry without an identity these depend on the order of the
      // items.
      const { session, agentLabel, userName } = members[0]!;
      // Finds nothing for an identity that is not in `agents`; the label and owner then come from
      // the session.
      const identity = agents.find(({ id }) => id === agentIdentityId);
      return {
        agentIdentityId,
        cli: session.cli,
        label: identity?.display_name || agentLabel,
        owner: identity?.owner.name || userName,
        sessionCount: members.length,
        live: liveAmong(members),
        tokens: tokensOf(members),
        costUsd: costOf(members),
      };
    })
    .sort((one, other) => other.tokens - one.tokens || other.sessionCount - one.sessionCount);
}
