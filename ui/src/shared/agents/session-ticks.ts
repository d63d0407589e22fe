// Agents' sessions as ticks: the same marks wherever an agent is at work.
import type { SessionStatus } from '#contract/agents.js';
import type { TickKind } from '../../kit/tick.js';

const kinds: Record<SessionStatus, TickKind> = {
  needs_attention: 'asks',
  error: 'failed',
  working: 'works',
  idle: 'rests',
  done: 'done',
};
const statuses = Object.keys(kinds) as SessionStatus[];

/** A status that this version does not know looks idle. */
export const knownStatus = (status: string): SessionStatus => statuses.find(known => known === status) ?? 'idle';
export const tickOf = (status: string): TickKind => kinds[knownStatus(status)];
