// What the page shows of automations: their labels, and the agent's session of a run.
import { CLAUDE_SESSIONS } from '#contract/agent-tools.js';
import type { SessionStatus, SessionSummary, WorkspaceSession } from '#contract/agents.js';
import type { AutomationRun, AutomationSchedule, RunReport, RunStatus, DaySchedule } from '#contract/automations.js';
import { toast } from '../../kit/toaster.js';
import { terminalOfProcess } from '../../stores/terminal-sessions.js';
import { resumeKey, useWorkbench } from '../../stores/workbench.js';
import { resumeSession, sameFolder, toolIdForCli } from '../../shared/agents/agent-sessions.js';

export const AUTOMATION_RECONCILE_MS = 15_000;
/** A session may begin a little before its run is recorded, or some minutes after. */
const RUN_SESSION_EARLY_MS = 10_000;
const RUN_SESSION_LATE_MS = 600_000;

/** The ends that the inbox reports. A skipped run is not reported. */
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
export const RUN_STATUS_OF_SESSION: Record<SessionStatus, NonNullable<RunReport['status']>> = {
  working: 'running',
  needs_attention: 'attention',
  idle: 'finished',
  done: 'finished',
  error: 'failed',
};

const DAY_LABELS: Record<DaySchedule['kind'], string> = { daily: 'Every day', weekdays: 'Weekdays' };

export function scheduleLabel(schedule: AutomationSchedule): string {
  if (schedule.kind === 'interval') return schedule.hours === 1 ? 'Every hour' : `Every ${schedule.hours} hours`;
  return `${DAY_LABELS[schedule.kind]} at ${schedule.time}`;
}

/** Such as "Mon, Jan 5, 09:00 AM", in the machine's locale. */
export const formatRunTime = (time: number): string =>
  new Date(time).toLocaleString(undefined, {
    weekday: 'short',
    day: 'numeric',
    month: 'short',
    hour: '2-digit',
    minute: '2-digit',
  });

type RunFacts = Pick<AutomationRun, 'sessionUuid' | 'toolId' | 'cwd' | 'startedAt' | 'tabId'>;

/** Whether the session is open in a terminal other than the run's. The details pane may have continued it since. */
function isInOtherTerminal({ uuid, cli, pid }: SessionSummary, { tabId }: RunFacts): boolean {
  // Only Claude Code reports its process. That of any other agent is a guess, which fails if several start together.
  const terminal = cli === CLAUDE_SESSIONS && pid !== null ? terminalOfProcess(pid) : undefined;
  return terminal !== undefined && terminal !== tabId && terminal !== resumeKey(uuid);
}

/** The session that the run has named, else the most likely one of the same tool in the same folder. */
export function matchRunSession<Session extends SessionSummary>(
  run: RunFacts,
  sessions: readonly Session[],
): Session | undefined {
  if (run.sessionUuid) return sessions.find(({ uuid }) => uuid === run.sessionUuid);
  const delay = ({ startedAt }: Session) => (startedAt === null ? NaN : startedAt - run.startedAt);
  return sessions
    .filter(session => !session.parentUuid && toolIdForCli(session.cli) === run.toolId && sameFolder(session.startCwd, run.cwd))
    .filter(session => delay(session) >= -RUN_SESSION_EARLY_MS && delay(session) <= RUN_SESSION_LATE_MS)
    .filter(session => !isInOtherTerminal(session, run))
    .sort((a, b) => Number(delay(a) < 0) - Number(delay(b) < 0) || delay(a) - delay(b))[0];
}

/** Empty if the sessions cannot be listed. Callers then do nothing, and ask again later. */
export const localSessions = (): Promise<WorkspaceSession[]> =>
  window.qv.agentSessions().then(
    answer => answer.sessions,
    () => [],
  );

/** Opens the terminal tab with the run's session, or else the session in the details pane of the Agent Board. */
export async function openRunSession(run: RunFacts): Promise<void> {
  const { openTab, setResumeTarget } = useWorkbench.getState();
  openTab({ kind: 'agents' });
  const session = matchRunSession(run, await localSessions());
  if (session && resumeSession(session)) return;
  setResumeTarget(null);
  toast('The agent session for this run is not on the Agent Board yet.');
}
