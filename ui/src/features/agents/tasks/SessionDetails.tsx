/*
 * Shows the details of one session on the board: the reason for its state, facts about the run,
 * token counts with the cost, and the actions on offer. Nearly everything is read straight from
 * the item. Only the age and the active time also depend on the board clock, which is why they go
 * through useTimed.
 */
import { Button } from '../../../kit/button.js';
import { Callout } from '../../../kit/callout.js';
import { Fact, Facts, StatTile, StatTiles } from '../../../kit/stats.js';
import { modelLabel } from '../../../shared/agents/models.js';
import { parseServerTime } from '../../../shared/format/dates.js';
import { formatCost, formatTokenCount } from '../../../shared/format/format-number.js';
import { formatSeconds, timeAgo } from '../../../shared/format/format-time.js';
import { useTimed } from './board-clock.js';
import { STATE_LOOKS, type BoardItem } from './board-items.js';
import type { SessionAction } from './session-actions.js';
import { formatMoment, liveActiveSeconds } from './session-texts.js';
import { StateIcon } from './StateIcon.js';

interface SessionDetailsProps {
  /**
   * Becomes the id of the outer element, so it must be unique on the page.
   */
  id: string;
  item: BoardItem;
  /**
   * The labels are used as keys and must differ. With an empty list, the row of buttons is hidden.
   */
  actions: readonly SessionAction[];
}

/**
 * Missing values mostly show as a dash. The last fact takes the first filled value of purpose,
 * orchestrator and source, and is called "Purpose" only if there is one. The title of the branch
 * leaves out a missing repository: "web / main", or just "main".
 */
export function SessionDetails({ id, item: { session, status, userName, agentLabel }, actions }: SessionDetailsProps) {
  const { status_reason, cli_version, provider, branch, repo_name, purpose, cost_source } = session;
  // Counts from the end of the session, or from its last event if it has no end. The label beside
  // it goes by the status instead: "Finished" for done, otherwise "Last activity".
  const age = useTimed(now => timeAgo(parseServerTime(session.ended_at ?? session.last_event_at), now));
  // Worked out from the session and the current time together, so a stored text would not do for a
  // live session.
  const activeTime = useTimed(now => formatSeconds(liveActiveSeconds(session, now)));
  return (
    <div id={id} className="flex flex-col gap-3 px-3 pt-1.5 pb-3 @min-[600px]:pl-13">
      {status_reason && (
        <Callout tone={STATE_LOOKS[status].tone} icon={<StateIcon state={status} />}>
          {status_reason}
        </Callout>
      )}
      <Facts className="@max-[780px]:grid-cols-2">
        <Fact label="Run by">{userName}</Fact>
        <Fact label="Agent">
          {agentLabel} <span className="text-muted-foreground">{cli_version}</span>
        </Fact>
        <Fact label="Model">
          {modelLabel(session.model) || '-'}
          {provider && (
            <span className="text-muted-foreground">
              {' '}
              via <span className="capitalize">{provider}</span>
            </span>
          )}
        </Fact>
        <Fact label="Branch" title={branch ? [repo_name, branch].filter(Boolean).join(' / ') : undefined}>
          {branch ?? '-'}
        </Fact>
        <Fact label="Started">{formatMoment(session.started_at) ?? '-'}</Fact>
        <Fact label={status === 'done' ? 'Finished' : 'Last activity'}>{age}</Fact>
        <Fact label="Active time">{activeTime}</Fact>
        <Fact label={purpose ? 'Purpose' : 'Started from'}>
          <span className="capitalize">{purpose || session.orchestrator || session.source || '-'}</span>
        </Fact>
      </Facts>
      <StatTiles columns={5}>
        <StatTile label="Input" value={formatTokenCount(session.tokens_input)} />
        <StatTile label="Output" value={formatTokenCount(session.tokens_output)} />
        <StatTile label="Cache read" value={formatTokenCount(session.tokens_cache_read)} />
        <StatTile label="Cache write" value={formatTokenCount(session.tokens_cache_write)} />
        <StatTile label="Cost" title={cost_source ? `Cost ${cost_source}` : undefined} value={formatCost(session.cost_usd)} />
      </StatTiles>
      <div className="flex flex-wrap gap-1.5 empty:hidden">
        {actions.map(({ label, icon, run }) => (
          <Button key={label} size="sm" icon={icon} onClick={run}>
            {label}
          </Button>
        ))}
      </div>
    </div>
  );
}
