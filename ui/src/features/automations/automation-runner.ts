// The page's part in automations: it opens a terminal for each run that the scheduler starts, and reports the run's progress.
import { useEffect } from 'react';
import type { SessionSummary } from '#contract/agents.js';
import { isLiveRun } from '#contract/automations.js';
import type { AutomationFire, AutomationRun, AutomationState, RunNowResult, RunReport } from '#contract/automations.js';
import { startPoll } from '../../api/poll.js';
import { sentenceOf } from '../../api/sentence.js';
import { liveResumeTarget, sessionTokenTotal } from '../../shared/agents/agent-sessions.js';
import { openAskedTerminal } from '../../shared/tabs/open-terminal.js';
import { userAsks, type Asked } from '../../shared/tabs/user-asks.js';
import { useAutomationsState } from '../../stores/automations.js';
import { inboxClaim } from '../../stores/inbox-account.js';
import { isFresh, useInbox } from '../../stores/inbox.js';
import { isOwnerKnown } from '../../stores/own-values.js';
import { endTerminalProgram, isTerminalSilent, terminalEnd } from '../../stores/terminal-sessions.js';
import { closeUnseenRuns, useWorkbench } from '../../stores/workbench.js';
import {
  ATTENTION_RUN_STATUSES,
  AUTOMATION_RECONCILE_MS,
  ENDED_RUN_STATUSES,
  RUN_STATUS_LABELS,
  RUN_STATUS_OF_SESSION,
  localSessions,
  matchRunSession,
} from './automation-runs.js';

/** A session is also idle before its first prompt, so it gets this long to begin. */
const FIRST_PROMPT_MS = 60_000;

/** If a report fails, the next watch repeats it. */
const report = (run: AutomationRun, patch: RunReport) => window.qv.automations.report(run.id, patch).catch(() => null);

/**
 * Ends the agents of earlier runs. A finished agent waits in its tab, and those of an hourly run would fill the memory. An agent
 * stays if it is still working, for example after a command in the background, or if the user has looked at it.
 */
async function endEarlierAgents(automationId: string): Promise<void> {
  const sessions = await localSessions();
  const runs = useAutomationsState.getState().state?.runs[automationId] ?? [];
  for (const { id, kind, params } of useWorkbench.getState().tabs) {
    const run = runs.find(({ tabId }) => tabId === id);
    if (kind !== 'terminal' || params?.unseenRun !== automationId || (run && isLiveRun(run))) continue;
    // A run whose agent waits for an answer leaves the list after many newer ones. Then only the terminal tells.
    const session = sessions.find(({ uuid }) => uuid === run?.sessionUuid);
    const isAtRest = session ? !session.midTurn : isTerminalSilent(id);
    if (isAtRest) endTerminalProgram(id);
  }
  // The output of a run can be read as long as the run is listed.
  const isListed = (id: string) => runs.some(({ tabId }) => tabId === id);
  closeUnseenRuns(({ id, params }) => params?.unseenRun === automationId && !isListed(id) && terminalEnd(id) !== null);
}

/** The last run that the user has started by hand. */
let asked: Asked | false = false;
export function runAutomationNow(automationId: string): Promise<RunNowResult> {
  asked = userAsks();
  return window.qv.automations.runNow(automationId);
}

async function openAutomationRun({ run, automation, cwd, prompt }: AutomationFire): Promise<void> {
  const { name, toolId, projectKey, model, runWithoutAsking } = automation;
  try {
    const isManual = run.trigger === 'manual';
    const tabId = openAskedTerminal(name, isManual && asked, {
      toolId,
      cwd,
      prompt,
      projectKey,
      ...(model && { model }),
      ...(!isManual && { unseenRun: automation.id }),
      ...(runWithoutAsking && { autoApprove: 1 }),
    });
    await window.qv.automations.report(run.id, { status: 'running', tabId });
  } catch (e) {
    await report(run, { status: 'failed', note: sentenceOf(e) || 'Could not open the agent terminal.' });
  }
  await endEarlierAgents(automation.id);
}

/** Null while the run's terminal exists and its agent has not exited. */
function terminalReport(tabId: string): RunReport | null {
  if (!useWorkbench.getState().tabs.some(({ id }) => id === tabId)) return { status: 'closed' };
  const end = terminalEnd(tabId);
  if (!end) return null;
  if ('error' in end) return { status: 'failed', note: `The agent could not start. ${end.error}` };
  if (end.exitCode === 0) return { status: 'finished' };
  return { status: 'failed', note: `The agent exited with code ${end.exitCode}.` };
}

function sessionReport(run: AutomationRun, session: SessionSummary | undefined): RunReport {
  // Without agent tracking, and for tools whose sessions cannot be read, only the terminal shows the state.
  if (!session) return isTerminalSilent(run.tabId!) ? { status: 'finished', note: 'Done, or stopped at a question.' } : {};
  const isNew = sessionTokenTotal(session) === 0 && Date.now() - (session.lastEventAt ?? run.startedAt) <= FIRST_PROMPT_MS;
  // A long command or an unanswered question writes nothing, so a run ends only with its turn or its terminal.
  const status = session.midTurn ? 'running' : RUN_STATUS_OF_SESSION[session.status];
  const hasChanged = status !== run.status && !(session.status === 'idle' && isNew);
  return { ...(!run.sessionUuid && { sessionUuid: session.uuid }), ...(hasChanged && { status }) };
}

async function reconcileAutomationRuns(state: AutomationState): Promise<void> {
  const runs = Object.values(state.runs).flat();
  const watched = runs.filter(run => run.tabId && isLiveRun(run)).sort((a, b) => a.startedAt - b.startedAt);
  if (watched.length === 0) return;
  const sessions = await localSessions();
  // Runs that start together in one folder must not all get the first session there.
  const taken = new Set(runs.map(run => run.sessionUuid));
  for (const run of watched) {
    const free = sessions.filter(({ uuid }) => uuid === run.sessionUuid || !taken.has(uuid));
    const session = matchRunSession(run, free);
    if (session) taken.add(session.uuid);
    const patch = terminalReport(run.tabId!) ?? sessionReport(run, session);
    if (Object.keys(patch).length > 0) await report(run, patch);
  }
}

async function automationInboxRows({ automations, runs }: AutomationState): Promise<void> {
  const isRecent = ({ status, endedAt }: AutomationRun) => ENDED_RUN_STATUSES.includes(status) && isFresh(endedAt ?? 0);
  const recent = automations.flatMap(automation =>
    (runs[automation.id] ?? []).filter(isRecent).map(run => ({ automation, run })),
  );
  const sessions = recent.some(({ run }) => run.sessionUuid) ? await localSessions() : [];
  for (const { automation, run } of recent) {
    const session = sessions.find(({ uuid }) => uuid === run.sessionUuid);
    const resume = session && liveResumeTarget(session);
    useInbox.getState().upsert({
      id: `automation-${run.id}`,
      source: 'automation',
      title: `${RUN_STATUS_LABELS[run.status]}: ${automation.name}`,
      body: [automation.projectName, run.note].filter(Boolean).join(' - ') || undefined,
      at: run.endedAt ?? run.startedAt,
      attention: ATTENTION_RUN_STATUSES.includes(run.status),
      tabId: run.tabId,
      ...(resume && { resume }),
    });
  }
}

function applyState(state: AutomationState): void {
  useAutomationsState.getState().setState(state);
  void automationInboxRows(state);
}

/** Loads the automations into the store, or the reason why that has failed. */
export async function loadAutomations(): Promise<void> {
  try {
    // After a sign-in, the server has to say first whose automations to show.
    if (!isOwnerKnown()) await inboxClaim.load();
    applyState(await window.qv.automations.list());
  } catch (e) {
    useAutomationsState.getState().setError(sentenceOf(e));
  }
}

async function watchRuns(): Promise<void> {
  const { state } = useAutomationsState.getState();
  await (state ? reconcileAutomationRuns(state) : loadAutomations());
}

/** Mount this once in the workbench. */
export function useAutomationRunner(): void {
  useEffect(() => {
    void loadAutomations();
    const stops = [
      window.qv.automations.onChanged(applyState),
      window.qv.automations.onFire(fire => void openAutomationRun(fire)),
      startPoll(watchRuns, { every: AUTOMATION_RECONCILE_MS }),
    ];
    return () => stops.forEach(stop => stop());
  }, []);
}
