/*
 * Shows which agents work on a card's task: a chip with the status of the first session, and a
 * popover with a row for each. The sessions must arrive with the most urgent first, since nothing
 * is sorted here. The chip holds the popover's open state, so that a row can close it when its CLI
 * is opened.
 */
import { useState } from 'react';
import { Button } from '../../kit/button.js';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover.js';
import { SessionStatusDot } from '../../shared/agents/SessionStatus.js';
import { canResumeSession, resumeSession } from '../../shared/agents/agent-sessions.js';
import { formatAgo } from '../../shared/format/format-time.js';
import { agentSourceName, knownStatus, sessionStatusLabels } from '../../shared/format/labels.js';
import { modelLabel } from '../../shared/agents/models.js';
import { showProcess, tabOfProcess } from '../../stores/workbench.js';
import type { CardAgentSession } from './card-agents.js';

function SessionRow({ session, onOpened }: { session: CardAgentSession; onOpened: () => void }) {
  const { userName, cli, model, status, lastEventAt, local } = session;
  const { label } = sessionStatusLabels[knownStatus(status)];
  // Needs a local record of the session, and then either a way to resume it or a tab that already
  // has its process. The second case covers a session that runs here but cannot be resumed.
  const canOpen = local !== null && (canResumeSession(local) || tabOfProcess(local.pid) !== undefined);
  // Shown only without the button. It starts with a comma because it continues the line with the
  // status and time.
  const whyNot = local ? ', not resumable here' : ', on their machine';
  function open(): void {
    onOpened();
    // The order matters: an existing tab is shown first, and the session is resumed only if
    // `showProcess` reports that there was none.
    if (local && !showProcess(local.pid)) resumeSession(local);
  }
  return (
    <li className="flex items-center gap-2.5 rounded-md px-2 py-1">
      <SessionStatusDot status={status} />
      <span className="min-w-0 flex-1">
        <span className="block truncate">
          <bdi>{userName}</bdi> · {agentSourceName(cli)}
          {model && ` · ${modelLabel(model)}`}
        </span>
        <span className="block text-sm text-muted-foreground">
          {label}
          {lastEventAt && `, ${formatAgo(lastEventAt)}`}
          {!canOpen && whyNot}
        </span>
      </span>
      {canOpen && (
        <Button size="sm" onClick={open}>
          Open CLI
        </Button>
      )}
    </li>
  );
}

/** The agents that work on a task: the most urgent session, and a list of all. */
export function TaskAgentsChip({ sessions }: { sessions: readonly CardAgentSession[] }) {
  const [open, setOpen] = useState(false);
  // An empty array is truthy, so the card still renders this chip for it. `first` is then
  // undefined and nothing is drawn.
  const [first] = sessions;
  if (!first) return null;
  // The status goes through `knownStatus` first because it serves as a key of the labels.
  const { label } = sessionStatusLabels[knownStatus(first.status)];
  // The raised `z-10` keeps the chip above the card's button, which covers the whole card and
  // would otherwise take its clicks.
  return (
    // A press in here must not start a drag of the card. React also passes on events from the popover's portal.
    <div onPointerDown={event => event.stopPropagation()} className="relative z-10 flex min-w-0 self-start">
      <Popover open={open} onOpenChange={setOpen}>
        <PopoverTrigger
          aria-label={`Agents on this task: ${label}`}
          className="-ml-1 flex h-6 min-w-0 items-center gap-1.5 rounded-md px-1 text-sm hover:bg-hover data-[state=open]:bg-selected"
        >
          <SessionStatusDot status={first.status} />
          <span className="truncate">{label}</span>
          {sessions.length > 1 && <span className="text-muted-foreground">{sessions.length}</span>}
        </PopoverTrigger>
        <PopoverContent aria-label="Agents on this task" className="w-80 p-1">
          <h3 className="flex h-6 items-center px-2 text-xs font-medium text-muted-foreground">Agents on this task</h3>
          <ul>
            {sessions.map(session => (
              <SessionRow key={session.uuid} session={session} onOpened={() => setOpen(false)} />
            ))}
          </ul>
        </PopoverContent>
      </Popover>
    </div>
  );
}
