// Agents' sessions as ticks: the same marks wherever an agent is at work.
import type { SessionStatus } from '#contract/agents.js';
import { tickOrder, type TickKind } from '../../kit/tick.js';
import { sessionStatusLabels } from '../format/labels.js';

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

/** The accessible text of a `Tally`, such as "1 needs attention, 2 working". */
export const tallyLabel = (ticks: readonly TickKind[]): string =>
  tickOrder
    .flatMap(kind => {
      const count = ticks.filter(tick => tick === kind).length;
      const status = statuses.find(known => kinds[known] === kind)!;
      return count > 0 && kind !== 'rests' && kind !== 'done'
        ? `${count} ${sessionStatusLabels[status].label.toLowerCase()}`
        : [];
    })
    .join(', ');
