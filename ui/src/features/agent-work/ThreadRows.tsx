// The rows of a task's AI work.
import { CircleDashed, GitFork, PanelRightOpen } from 'lucide-react';
import { counted } from '#contract/counted.js';
import type { Spinoff, ThreadSession } from '../../api/agent-board-records.js';
import { Badge } from '../../kit/badge.js';
import { IconButton } from '../../kit/icon-button.js';
import { ListRow } from '../../kit/list.js';
import { toolIdForCli } from '../../shared/agents/agent-sessions.js';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';
import { modelLabel } from '../../shared/agents/models.js';
import { SessionStatusIcon } from '../../shared/agents/SessionStatus.js';
import { parseServerTime } from '../../shared/format/dates.js';
import { formatTokenCount } from '../../shared/format/format-number.js';
import { formatClock, formatSeconds } from '../../shared/format/format-time.js';
import { agentSourceName } from '../../shared/format/labels.js';
import { purposeLabel } from './purposes.js';

/**
 * Falsy parts vanish together with their separator, so callers can pass null, an empty string or
 * the result of a failed condition.
 */
const joined = (parts: unknown[]) => parts.filter(Boolean).join(' · ');

interface SessionRowProps {
  session: ThreadSession;
  /** The session's spin-off. */
  spinoff: Spinoff | undefined;
  /**
   * Undefined where the session cannot be resumed from here; the button is then left out. The same
   * goes for onSpinOff.
   */
  onResume: (() => void) | undefined;
  onSpinOff: (() => void) | undefined;
}

export function SessionRow({ session, spinoff, onResume, onSpinOff }: SessionRowProps) {
  const { cli, model, user_name, status, active_seconds, tokens, branch, subagent_count, child_task_key } = session;
  // Builds the same facts twice, for the visible line and for its tooltip, which differ only in
  // the wording of the tokens. With no subagents the last part is false, and `joined` drops it.
  const factsWith = (tokenCount: string) =>
    joined([formatSeconds(active_seconds), tokenCount, branch, subagent_count > 0 && counted(subagent_count, 'subagent')]);
  const tokenCount = `${formatTokenCount(tokens)} tokens`;
  // The actions are left out when neither callback is given. Otherwise they are only transparent
  // until the row is hovered or has the focus within it, so the keyboard can still reach them.
  return (
    <ListRow
      mark={<SessionStatusIcon status={status} />}
      title={
        <span className="flex items-center gap-1.5">
          <AgentIcon id={toolIdForCli(cli)} className="size-3.5" />
          <span className="truncate">
            <bdi className="mr-1.5 font-medium">{user_name}</bdi>{' '}
            <span className="text-muted-foreground">{joined([agentSourceName(cli), modelLabel(model)])}</span>
          </span>
          {spinoff && <Badge className="flex-none">{purposeLabel(spinoff.purpose)}</Badge>}
          {child_task_key && <Badge className="flex-none font-mono">{child_task_key}</Badge>}
        </span>
      }
      detail={<span title={factsWith(`${tokenCount}, cached ones included`)}>{factsWith(tokenCount)}</span>}
      time={formatClock(parseServerTime(session.started_at))}
      actions={
        (onResume ?? onSpinOff) && (
          <span className="flex gap-0.5 opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100">
            {onResume && <IconButton size="xs" label="Resume in the right pane" icon={<PanelRightOpen />} onClick={onResume} />}
            {onSpinOff && <IconButton size="xs" label="Spin off from this session" icon={<GitFork />} onClick={onSpinOff} />}
          </span>
        )
      }
    />
  );
}

/**
 * Shows a spin-off that has no session to show yet. The caller decides when the wait has been too
 * long and passes neverStarted; the row only words it.
 */
export function SpinoffRow({ spinoff, at, neverStarted }: { spinoff: Spinoff; at: number; neverStarted: boolean }) {
  const { purpose, created_by_name, model } = spinoff;
  // Begins with a space, since it directly follows "set up" or "started". For Bo without a model
  // the row says "started by Bo, waiting for its session".
  const by = ` by ${created_by_name}${model ? ` with ${modelLabel(model)}` : ''}`;
  const story = neverStarted ? `set up${by}, never started` : `started${by}, waiting for its session`;
  return (
    <ListRow
      mark={<CircleDashed />}
      title={
        <span className="whitespace-normal text-muted-foreground">
          <span className="font-medium text-foreground">{purposeLabel(purpose)}</span> {story}
        </span>
      }
      time={formatClock(at)}
    />
  );
}
