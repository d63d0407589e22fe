import type { BoardSession } from '../../api/agent-board-records.js';
import { Badge, type BadgeProps } from '../../kit/badge.js';
import { parseServerTime } from '../../shared/format/dates.js';
import { formatClock } from '../../shared/format/format-time.js';
import { modelLabel } from '../../shared/agents/models.js';

/** "1h 1m", "12m" */
export function formatActiveTime(seconds: number | null | undefined): string {
  if (!seconds) return '-';
  const minutes = Math.floor(seconds / 60);
  return minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}

/** "999", "1.5k" */
export function formatSessionTokens(count: number): string {
  if (!count) return '-';
  return count < 1000 ? String(count) : `${(count / 1000).toFixed(1)}k`;
}

function toneOf(status: BoardSession['status']): NonNullable<BadgeProps['tone']> {
  if (status === 'needs_attention' || status === 'error') return 'danger';
  if (status === 'working') return 'primary';
  return status === 'done' ? 'outline' : 'muted';
}

function AgentSessionCard({ session }: { session: BoardSession }) {
  const { cli, provider, status, model, started_at, active_seconds, tokens_input, tokens_output } = session;
  const cost = Number(session.cost_usd);
  return (
    <li>
      <p className="flex items-center gap-2">
        <span className="min-w-0 flex-1 truncate font-medium">{cli || provider || 'agent'}</span>
        <Badge tone={toneOf(status)} className="capitalize">
          {status.replaceAll('_', ' ')}
        </Badge>
      </p>
      {model && (
        <p title={model} className="truncate text-sm">
          {modelLabel(model)}
        </p>
      )}
      <p className="flex flex-wrap gap-x-2.5 text-sm text-muted-foreground tabular-nums">
        <span>Started {formatClock(parseServerTime(started_at)) || '-'}</span>
        <span>{formatActiveTime(active_seconds)}</span>
        <span title="Input and output tokens, without cached ones">
          {formatSessionTokens((tokens_input || 0) + (tokens_output || 0))} tok
        </span>
        {cost > 0 && <span>${cost.toFixed(2)}</span>}
      </p>
    </li>
  );
}

export const AgentSessionList = ({ sessions }: { sessions: readonly BoardSession[] }) =>
  sessions.length === 0 ? (
    <p className="text-muted-foreground">No agent sessions for this task yet.</p>
  ) : (
    <ul className="flex flex-col gap-3">
      {sessions.map(session => (
        <AgentSessionCard key={session.id} session={session} />
      ))}
    </ul>
  );
