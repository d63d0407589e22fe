/*
 * Shows a task's agent as an icon with a name that is cut off when space runs out, or a dash if
 * there is none. An agent that was not assigned is muted, and its tooltip adds the caller's hint
 * to the name.
 */
import { isolated } from '#contract/text.js';
import type { TaskAgent } from '../../api/agent-board-records.js';
import { cx } from '../../kit/cx.js';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';
import { profileIconId } from '../../shared/agents/agent-icons.js';

export interface AgentCellProps {
  agent: TaskAgent | null | undefined;
  /** The tooltip for an agent that has worked on the task without being assigned to it. */
  hint: string;
}

export function AgentCell({ agent, hint }: AgentCellProps) {
  if (!agent) return <span className="text-muted-foreground">-</span>;
  const worked = !agent.assigned;
  return (
    <span
      title={worked ? `${isolated(agent.name)} ${hint}` : agent.name}
      className={cx('flex min-w-0 items-center gap-1.5', worked && 'text-muted-foreground')}
    >
      <AgentIcon id={profileIconId(agent)} className="size-3.5" />
      <span className="truncate">{agent.name}</span>
    </span>
  );
}
