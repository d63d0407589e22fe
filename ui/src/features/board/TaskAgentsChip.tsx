import { useState } from 'react';
import type { BacklogTask } from '../../api/backlog.js';
import { Button } from '../../kit/button.js';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover.js';
import { SessionStatusDot } from '../../shared/agents/SessionStatus.js';
import { canResumeSession, resumeSession } from '../../shared/agents/agent-sessions.js';
import { formatAgo } from '../../shared/format/format-time.js';
import { agentSourceName, knownStatus, sessionStatusLabels } from '../../shared/format/labels.js';
import { modelLabel } from '../../shared/agents/models.js';
import { showAgent, showProcess, useWorkbench } from '../../stores/workbench.js';
import type { CardAgentSession } from './card-agents.js';

/** Moves the user to the agent: to its terminal if one is open, else into the session in the context pane. */
function openCli(session: CardAgentSession, terminalId: string | undefined) {
  if (showProcess(session.local?.pid)) return;
  if (terminalId) showAgent(terminalId);
  else if (session.local) resumeSession(session.local);
}

function SessionRow({ session, terminalId, onOpened }: { session: CardAgentSession; terminalId?: string; onOpened: () => void }) {
  const { userName, cli, model, status, lastEventAt, local } = session;
  const { label } = sessionStatusLabels[knownStatus(status)];
  const resumable = Boolean(terminalId || (local && canResumeSession(local)));
  const whyNot = local ? ', not resumable here' : ', on their machine';
  const open = () => {
    onOpened();
    openCli(session, terminalId);
  };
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
          {!resumable && whyNot}
        </span>
      </span>
      {resumable && (
        <Button size="sm" onClick={open}>
          Open CLI
        </Button>
      )}
    </li>
  );
}

/** Who works on the task: the most urgent session, and all of them in a list. */
export function TaskAgentsChip({ task, sessions }: { task: BacklogTask; sessions: readonly CardAgentSession[] }) {
  const [open, setOpen] = useState(false);
  const terminalId = useWorkbench(
    ({ tabs }) =>
      tabs.find(
        ({ kind, params }) =>
          kind === 'terminal' &&
          params?.taskId === task.id &&
          // Task ids can be the same on both servers.
          (params.taskUniqId ?? task.uniq_id) === task.uniq_id,
      )?.id,
  );
  const [first] = sessions;
  if (!first) return null;
  const { label } = sessionStatusLabels[knownStatus(first.status)];
  return (
    // A press in here must not start a drag of the card; React also bubbles events from the popover's portal.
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
              <SessionRow
                key={session.uuid}
                session={session}
                {...(terminalId && { terminalId })}
                onOpened={() => setOpen(false)}
              />
            ))}
          </ul>
        </PopoverContent>
      </Popover>
    </div>
  );
}
