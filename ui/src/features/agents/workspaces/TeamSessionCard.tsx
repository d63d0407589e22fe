/*
 * Draws one teammate's session as a card whose whole surface is a button that opens the session's
 * task. Nothing here registers the card for dragging. It is memoized, so it is drawn again only
 * for a new `session` object, while the age inside still follows the board's clock, because a
 * context reaches `Age` past the memo.
 */
import { memo } from 'react';
import { SOURCE_DESKTOP } from '#contract/data.js';
import { Card } from '../../../kit/lane.js';
import { AgentIcon } from '../../../shared/agents/AgentIcon.js';
import { modelLabel } from '../../../shared/agents/models.js';
import { SessionStatusDot } from '../../../shared/agents/SessionStatus.js';
import { parseServerTime } from '../../../shared/format/dates.js';
import { formatAgo } from '../../../shared/format/format-time.js';
import { agentSourceName, knownStatus, sessionStatusLabels } from '../../../shared/format/labels.js';
import { openTaskTab } from '../../../shared/tabs/open-task.js';
import { Age } from './Age.js';
import type { TeamSession } from './team-sessions.js';

/** A teammate's session. Its dashed border shows that it cannot be moved. A click opens its task. */
export const TeamSessionCard = memo(({ session }: { session: TeamSession }) => {
  // The session carries its task's id and title itself, so the tab can be opened without looking
  // the task up.
  const { uuid, taskId, taskKey, taskTitle, userName, cli, model, status } = session;
  // Null for a missing or unreadable time, in which case the age is left out. The check below
  // compares with null, so a time of 0 would still be shown.
  const lastEventAt = parseServerTime(session.lastEventAt);
  return (
    <Card className="border-dashed p-0!">
      <button
        type="button"
        data-card={uuid}
        onClick={() => openTaskTab({ id: taskId, title: taskTitle }, SOURCE_DESKTOP)}
        className="flex flex-col gap-1.5 rounded-lg p-2.5 text-left focus-inset"
      >
        <span className="flex w-full items-center gap-1.5 text-sm">
          <AgentIcon id={cli} className="size-3.5" />
          <span className="flex-none">{agentSourceName(cli)}</span>{' '}
          <span className="flex-1 truncate text-muted-foreground">{modelLabel(model)}</span>
          <SessionStatusDot status={status} />
        </span>
        <span title={taskTitle} className="line-clamp-2 break-words">
          <span className="mr-0.5 font-mono text-sm text-muted-foreground">{taskKey}</span>{' '}
          <bdi className="font-medium">{taskTitle}</bdi>
        </span>
        <span className="flex w-full gap-1 text-sm text-muted-foreground">
          <span className="truncate text-foreground">{userName}</span>{' '}
          <span className="flex-none">· {sessionStatusLabels[knownStatus(status)].label}</span>
          {lastEventAt !== null && <Age text={() => formatAgo(lastEventAt)} />}
        </span>
      </button>
    </Card>
  );
});
