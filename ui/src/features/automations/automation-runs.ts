// Automations as the page sees them: limits, labels, and the agent's session that belongs to a run.
import type { SessionStatus, SessionSummary } from '#contract/agents.js';
import type { AutomationLimits, AutomationRun, AutomationSchedule, RunStatus } from '#contract/automations.js';
import { toast } from '../../kit/toaster.js';
import { useWorkbench } from '../../stores/workbench.js';
import { runResumeTarget, sameFolder, toolIdForCli } from '../../shared/agents/agent-sessions.js';

/** Until the main process has sent its own. */
export const DEFAULT_AUTOMATION_LIMITS: AutomationLimits = {
  maxAutomations: 20,
  nameMaxChars: 80,
  promptMaxChars: 8000,
  intervalMinHours: 1,
  intervalMaxHours: 24,
  maxRuns: 20,
  tools: ['claude', 'codex', 'cursor', 'opencode'],
  models: {},
};
export const AUTOMATION_TIME_PATTERN = /^([01]\d|2[0-3]):[0-5]\d$/;
export const AUTOMATION_PROJECT_KEY_PATTERN = /^[A-Za-z0-9_-]{1,64}$/;

export const AUTOMATION_RECONCILE_MS = 15_000;
/** A session may begin a little before its run is noted, or some minutes after. */
export const RUN_SESSION_EARLY_MS = 10_000;
export const RUN_SESSION_LATE_MS = 600_000;
/** Ended runs stay in the inbox for a day. */
export const RECENT_RUN_MS = 86_400_000;

export const ACTIVE_RUN_STATUSES: readonly RunStatus[] = ['starting', 'running', 'attention'];
export const ENDED_RUN_STATUSES: readonly RunStatus[] = ['finished', 'failed', 'interrupted', 'closed'];
export const ATTENTION_RUN_STATUSES: readonly RunStatus[] = ['failed', 'interrupted'];
export const RUN_STATUS_LABELS: Record<RunStatus, string> = {
  starting: 'Starting',
  running: 'Running',
  attention: 'Needs you',
  finished: 'Finished',
  failed: 'Failed',
  closed: 'Tab closed',
  skipped: 'Skipped',
  interrupted: 'Interrupted',
};
export const RUN_STATUS_OF_SESSION: Record<SessionStatus, RunStatus> = {
  working: 'running',
  needs_attention: 'attention',
  idle: 'finished',
  done: 'finished',
  error: 'failed',
};

export function scheduleLabel(schedule: AutomationSchedule): string {
  if (schedule.kind === 'interval') return schedule.hours === 1 ? 'Every hour' : `Every ${schedule.hours} hours`;
  return `${schedule.kind === 'weekdays' ? 'Weekdays' : 'Every day'} at ${schedule.time}`;
}

type RunFacts = Pick<AutomationRun, 'sessionUuid' | 'toolId' | 'cwd' | 'startedAt'>;

/** The session that a run is known by, else the likeliest of its tool and folder. */
export function matchRunSession<Session extends SessionSummary>(
  run: RunFacts,
  sessions: readonly Session[],
): Session | undefined {
  if (run.sessionUuid) return sessions.find(({ uuid }) => uuid === run.sessionUuid);
  const delay = ({ startedAt }: Session) => (startedAt === null ? NaN : startedAt - run.startedAt);
  return sessions
    .filter(session => toolIdForCli(session.cli) === run.toolId && sameFolder(session.cwd, run.cwd))
    .filter(session => delay(session) >= -RUN_SESSION_EARLY_MS && delay(session) <= RUN_SESSION_LATE_MS)
    .sort((a, b) => Number(delay(a) < 0) - Number(delay(b) < 0) || delay(a) - delay(b))[0];
}

/** Shows the Agent Board, and the run's session beside it. */
export async function openRunSession(run: RunFacts): Promise<void> {
  const { openTab, setResumeTarget } = useWorkbench.getState();
  openTab({ kind: 'agents', title: 'Agent Board' });
  const sessions = await window.qv.agentSessions().then(
    answer => answer.sessions,
    () => [],
  );
  const session = matchRunSession(run, sessions);
  const target = session && runResumeTarget(session);
  if (target) setResumeTarget(target);
  else toast('The agent session for this run is not on the Agent Board yet.');
}
