/*
 * Sums up the board's sessions in one card: a sentence on the current state, buttons to sessions
 * that wait or failed, four totals, and the share of each agent in the tokens. The card takes the
 * time from the board clock and passes it to the tally with the items, and badge, sentence and
 * totals all come from that one tally. The list of agents is worked out separately, from the items
 * and agents alone.
 */
import { memo, useState } from 'react';
import { counted } from '#contract/counted.js';
import type { AgentIdentity } from '../../../api/agent-board-records.js';
import { Badge } from '../../../kit/badge.js';
import { Button } from '../../../kit/button.js';
import { ShowAll } from '../../../kit/disclosure.js';
import { Meter } from '../../../kit/meter.js';
import { SectionCard } from '../../../kit/section-card.js';
import { StatTile, StatTiles } from '../../../kit/stats.js';
import { AgentBoardIcon } from '../../../shared/agents/agent-board-icon.js';
import { toolIdForCli } from '../../../shared/agents/agent-sessions.js';
import { AgentIcon } from '../../../shared/agents/AgentIcon.js';
import { formatCost, formatTokenCount, formatTokensAndCost } from '../../../shared/format/format-number.js';
import { formatSeconds } from '../../../shared/format/format-time.js';
import { useTimed } from './board-clock.js';
import { STATE_LOOKS, type BoardItem, type BoardState } from './board-items.js';
import { agentShares, summarySentence, tallyBoard } from './board-tally.js';
import { StateIcon } from './StateIcon.js';

/**
 * Also decides whether the "Show all" button appears: with 3 agents there is none, with 4 there
 * is.
 */
const SHARES_SHOWN = 3;

interface AgentShareListProps {
  items: readonly BoardItem[];
  agents: readonly AgentIdentity[];
}

/**
 * The memo matters because the card above renders again as its clock moves. This list does not
 * depend on the time, so it is skipped as long as items and agents are the same objects.
 */
const AgentShareList = memo(function AgentShareList({ items, agents }: AgentShareListProps) {
  const [all, setAll] = useState(false);
  // The folded list takes the first three in the order given here. The identity is the key of a
  // row, with "none" in its place if it is null, so there may be no more than one share without an
  // identity.
  const shares = agentShares(items, agents);
  // Covers the folded agents too, so the meters in view need not add up to 100. An agent with 300
  // of 1,200 tokens gets 25. The meter falls back to 0 when the total is 0, since the division
  // would give NaN.
  const total = shares.reduce((sum, { tokens }) => sum + tokens, 0);
  return (
    <section aria-label="By agent" className="mt-2">
      <header className="flex h-7 items-center justify-between">
        <h3 className="text-sm text-muted-foreground">By agent</h3>
        {shares.length > SHARES_SHOWN && (
          <ShowAll className="-mr-2" expanded={all} onClick={() => setAll(!all)}>
            Show all {shares.length} agents
          </ShowAll>
        )}
      </header>
      <ul className="flex flex-col gap-2">
        {(all ? shares : shares.slice(0, SHARES_SHOWN)).map(
          ({ agentIdentityId, cli, label, owner, sessionCount, live, tokens, costUsd }) => (
            <li key={agentIdentityId ?? 'none'}>
              <div className="mb-1 flex items-center gap-1.5">
                <AgentIcon id={toolIdForCli(cli)} className="size-3.5" />
                <span className="truncate font-medium">{label}</span>
                <span className="min-w-0 flex-1 truncate text-sm text-muted-foreground">
                  <bdi>{owner}</bdi>, {counted(sessionCount, 'session')}
                  {live > 0 && `, ${live} live`}
                </span>
                <span className="flex-none text-sm text-muted-foreground tabular-nums">
                  {formatTokenCount(tokens)} tokens, {formatCost(costUsd)}
                </span>
              </div>
              <Meter tone="accent" label={`${label} share of tokens`} value={total > 0 ? (tokens / total) * 100 : 0} />
            </li>
          ),
        )}
      </ul>
    </section>
  );
});

interface BoardSummaryCardProps extends AgentShareListProps {
  /**
   * Only shown in the heading. The card does not filter by it, so the items have to match this
   * window already.
   */
  days: number;
  projectName: string;
  /** Called to open the first session with a state. */
  onJump: (state: BoardState) => void;
}

export function BoardSummaryCard({ items, agents, days, projectName, onJump }: BoardSummaryCardProps) {
  // Takes the clock's time unchanged, since the whole tally depends on it and not just one text.
  const now = useTimed(time => time);
  const tally = tallyBoard(items, now);
  // These two counts decide on the buttons and on the tint of the card. If both are 0, the card
  // has no tone, while its badge keeps the one from the summary.
  const { attention, error } = tally.counts;
  const { tone, icon, label, sentence } = summarySentence(tally);
  // Tone and icon come from the looks of the state. One waiting session gives "Go to the waiting
  // session", three give "Go to 3 waiting".
  const jumpButton = (state: BoardState, text: string) => (
    <Button size="sm" tone={STATE_LOOKS[state].tone} icon={<StateIcon state={state} />} onClick={() => onJump(state)}>
      {text}
    </Button>
  );
  return (
    <SectionCard
      aria-label="Agent summary"
      aria-labelledby={undefined}
      title="Right now"
      icon={<AgentBoardIcon />}
      tone={attention > 0 || error > 0 ? tone : undefined}
      badges={
        <span className="ml-1 truncate text-sm @max-[480px]:hidden">
          <bdi>{projectName}</bdi>, last {days} days
        </span>
      }
      actions={
        <Badge tone={tone} icon={<StateIcon state={icon} />} className="mr-1.5">
          {label}
        </Badge>
      }
    >
      <div className="mb-3 flex min-h-6 flex-wrap items-center justify-between gap-x-4 gap-y-2">
        <p>{sentence}</p>
        <div className="flex flex-wrap gap-1.5 empty:hidden">
          {attention > 0 && jumpButton('attention', attention === 1 ? 'Go to the waiting session' : `Go to ${attention} waiting`)}
          {error > 0 && jumpButton('error', error === 1 ? 'See the error' : `See ${error} errors`)}
        </div>
      </div>
      <StatTiles>
        <StatTile
          label="Agent time"
          title="Active time across these sessions, counting live agents as they run"
          value={formatSeconds(tally.activeSeconds)}
        />
        <StatTile
          label="Tokens and cost"
          title="Every token processed, prompt cache included; cost is an estimate"
          value={<span className="whitespace-normal">{formatTokensAndCost(tally.tokens, tally.cost)}</span>}
        />
        <StatTile
          label="Sessions"
          value={counted(items.length, 'session')}
          hint={`by ${counted(tally.people, 'person', 'people')}`}
        />
        <StatTile
          label="Done today"
          tone={tally.doneToday > 0 ? 'ok' : 'muted'}
          value={tally.doneToday > 0 ? `${tally.doneToday} finished` : 'None yet'}
        />
      </StatTiles>
      <AgentShareList items={items} agents={agents} />
    </SectionCard>
  );
}
