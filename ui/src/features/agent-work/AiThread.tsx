import { useEffect, useState } from 'react';
import { Bot, GitFork } from 'lucide-react';
import { counted } from '#contract/counted.js';
import type { WorkspaceSession } from '#contract/agents.js';
import { fetchAgentProfiles, fetchTaskThread } from '../../api/agent-board.js';
import type { ThreadSession } from '../../api/agent-board-records.js';
import { useAnswerInSight } from '../../api/answer.js';
import { onPageEvent } from '../../api/page-events.js';
import { usePoll } from '../../api/poll.js';
import { isV4 } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { Badge } from '../../kit/badge.js';
import { Button } from '../../kit/button.js';
import { InlineError } from '../../kit/inline-error.js';
import { ListHeading } from '../../kit/list.js';
import { RowsPlaceholder } from '../../kit/placeholders.js';
import { RefreshButton } from '../../kit/refresh-button.js';
import { SectionCard } from '../../kit/section-card.js';
import { profileIconId } from '../../shared/agents/agent-icons.js';
import { canResumeSession, isLiveStatus, resumeSession } from '../../shared/agents/agent-sessions.js';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';
import { TASK_AGENT_CHANGED_EVENT, TASK_AGENT_NO_RIGHTS_MESSAGE } from '../../shared/agents/task-agents.js';
import { SpinoffDialog } from './SpinoffDialog.js';
import { dayLabel, threadDays, type ThreadEntry } from './thread-days.js';
import { SessionRow, SpinoffRow } from './ThreadRows.js';
import { useToday } from '../../shared/format/use-today.js';

const THREAD_POLL_MS = 20_000;

interface AiThreadProps {
  task: TaskDetail;
  /** In a narrow pane, the button for a spin-off shows only its icon. */
  compact?: boolean;
}

async function loadThread(uniqId: string) {
  const [thread, local] = await Promise.all([fetchTaskThread(uniqId), window.qv.agentSessions().catch(() => null)]);
  const localSessions = new Map<string, WorkspaceSession>(local?.sessions.map(session => [session.uuid, session]));
  return { thread, days: threadDays(thread, Date.now()), localSessions, localFailed: local === null };
}

/** Something is about to change: an agent is working, or its session has not reached the server yet. */
const isLive = (entry: ThreadEntry) => ('session' in entry ? isLiveStatus(entry.session.status) : !entry.neverStarted);

function Thread({ task, compact = false }: AiThreadProps) {
  const { value, error, loading, reload } = useAnswerInSight(() => loadThread(task.uniq_id), [task.uniq_id]);
  const profiles = useAnswerInSight(fetchAgentProfiles, []);
  /** The dialog is open. `from` is the session that the new agent continues. */
  const [spinningOff, setSpinningOff] = useState<{ from: ThreadSession | undefined }>();
  const { thread, days = [], localSessions } = value ?? {};
  const today = useToday();
  usePoll(() => loading || reload(), { every: days.some(day => day.entries.some(isLive)) ? THREAD_POLL_MS : null });
  useEffect(() => onPageEvent(TASK_AGENT_CHANGED_EVENT, changed => changed === task.uniq_id && reload()), [task.uniq_id, reload]);

  const mayStart = thread?.can_assign_agent !== false;
  const agent = thread?.assigned_agent;
  const count = thread?.sessions.length;
  /** The session that a further agent continues. A subtask's session is excluded, since its folder has another branch. */
  const ownSession = thread?.sessions.find(session => !session.child_task_key);

  const resume = (local: WorkspaceSession) => resumeSession(local, local.title || `#${task.case_no} ${task.title}`);

  function rowOf(entry: ThreadEntry) {
    if ('spinoff' in entry) return <SpinoffRow key={`spinoff-${entry.spinoff.id}`} {...entry} />;
    const { session } = entry;
    const local = localSessions?.get(session.uuid);
    return (
      <SessionRow
        key={session.id}
        session={session}
        spinoff={thread?.spinoffs.find(({ id }) => id === session.spinoff_id)}
        onResume={local && canResumeSession(local) ? () => resume(local) : undefined}
        onSpinOff={mayStart ? () => setSpinningOff({ from: session }) : undefined}
      />
    );
  }

  return (
    <SectionCard
      title="AI work"
      icon={<Bot />}
      flush
      badges={
        <>
          {agent && <Badge icon={<AgentIcon id={profileIconId(agent)} className="size-3" />}>{agent.name}</Badge>}
          {count !== undefined && (
            <span className="text-sm whitespace-nowrap text-muted-foreground">{counted(count, 'session')}</span>
          )}
        </>
      }
      actions={
        <>
          <RefreshButton loading={loading} onRefresh={reload} />
          <Button
            kind="quiet"
            size="sm"
            icon={<GitFork />}
            folds={compact}
            disabled={!thread || !mayStart}
            title={mayStart ? undefined : TASK_AGENT_NO_RIGHTS_MESSAGE}
            onClick={() => setSpinningOff({ from: ownSession })}
          >
            Spin off
          </Button>
        </>
      }
    >
      {error && <InlineError className="m-3" message={`AI work unavailable: ${error}`} />}
      {!error && value?.localFailed && (
        <InlineError
          className="m-3"
          message="Could not read the sessions on this computer, so Resume is unavailable."
          onRetry={reload}
        />
      )}
      {!value && !error && <RowsPlaceholder rows={2} twoLines />}
      {value && days.length === 0 && (
        <p className="p-3 text-muted-foreground">
          No agent sessions on this task yet. Start an agent from the task, or spin one off.
        </p>
      )}
      {days.map(({ key, entries }) => (
        <div key={key} role="group" aria-label={dayLabel(key, today)} className="border-b last:border-b-0">
          <ListHeading>{dayLabel(key, today)}</ListHeading>
          {entries.map(rowOf)}
        </div>
      ))}
      {value && spinningOff && (
        <SpinoffDialog
          task={task}
          sessions={value.thread.sessions}
          localSessions={value.localSessions}
          fromSessionId={spinningOff.from?.id}
          profiles={profiles}
          onClose={() => setSpinningOff(undefined)}
        />
      )}
    </SectionCard>
  );
}

/** What agents have done on a task, by day. Only the desktop server has this. */
export const AiThread = (props: AiThreadProps) =>
  isV4(props.task) ? (
    <SectionCard title="AI work" icon={<Bot />}>
      <p className="text-muted-foreground">Agent activity for v4 tasks arrives with the Agent Board link to v4.</p>
    </SectionCard>
  ) : (
    <Thread key={props.task.uniq_id} {...props} />
  );
