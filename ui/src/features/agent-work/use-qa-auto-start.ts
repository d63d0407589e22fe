// Starts the QA agents for pull requests that the QA runner has found, and reports the result.
import { useEffect } from 'react';
import { SOURCE_DESKTOP } from '#contract/data.js';
import { promptName } from '#contract/prompt-data.js';
import type { QaStartRequest } from '#contract/qa.js';
import { sentenceOf } from '../../api/sentence.js';
import { toast, UNTIL_DISMISSED } from '../../kit/toaster.js';
import type { TabParams } from '../../stores/tabs.js';
import { isTerminalSilent, terminalEnd, terminalOfProcess } from '../../stores/terminal-sessions.js';
import { closeUnseenRuns, useWorkbench } from '../../stores/workbench.js';
import { AGENT_UNAVAILABLE, launchTaskAgent, profileWithId } from './launch-task-agent.js';
import { startOnce, taskStartKey } from './start-once.js';

/** Each agent gets a checkout of its own, and dozens of pull requests may be waiting. */
const STARTS_MAX = 4;
const STARTS_WITHIN_MS = 900_000;
/** The starts that count towards this limit. */
const latestStarts = new Set<QaStartRequest>();

/** For agents of other tasks: they may still be waiting for a long test, and nothing hurries them. */
const OTHERS_SILENT_AFTER_MS = 1_800_000;

/** The commit and the reason of the last failure that the user was told, by task. The same start fails again every few minutes. */
const lastTold = new Map<number, string>();

/** Returns a function that tells whether the agent in a terminal tab has finished. */
async function finishedCheck(): Promise<(tabId: string, silentAfter?: number) => boolean> {
  const { sessions } = await window.qv.agentSessions();
  const asking = sessions.flatMap(({ asks, pid }) => (asks && pid && terminalOfProcess(pid)) || []);
  // A session is also idle before its first prompt, and while tests run in the background. So the terminal has to be silent, too.
  return (tabId, silentAfter) => terminalEnd(tabId) !== null || (isTerminalSilent(tabId, silentAfter) && !asking.includes(tabId));
}

/** The tabs of the task's QA agents, including those that the user has started. */
function qaTabsOf(taskId: number): string[] {
  const isOfTask = (params: TabParams<'terminal'>) => params.taskId === taskId && params.source === SOURCE_DESKTOP;
  const { tabs } = useWorkbench.getState();
  return tabs
    .filter(({ kind, params }) => kind === 'terminal' && params?.purpose === 'qa' && isOfTask(params))
    .map(({ id }) => id);
}

async function startQa(request: QaStartRequest): Promise<void> {
  const { taskId, taskKey, profileId, pr, sha } = request;
  // Without a report, the runner's next check sends the commit again.
  const report = (error: string | null) => void window.qv.qa.started({ taskId, sha, ok: error === null, error }).catch(() => {});
  const failure = `qa-${taskId}`;
  try {
    const hasFinished = await finishedCheck();
    const own = qaTabsOf(taskId);
    if (!own.every(id => hasFinished(id))) return; // a second agent would check out another commit in their folder
    if (latestStarts.size >= STARTS_MAX) return;
    latestStarts.add(request);
    setTimeout(() => latestStarts.delete(request), STARTS_WITHIN_MS);
    const mayClose = (id: string) => own.includes(id) || hasFinished(id, OTHERS_SILENT_AFTER_MS);
    closeUnseenRuns(({ id, params }) => params?.unseenRun === 'qa' && mayClose(id));
    const ready = `Pull request #${pr.number} (${promptName(pr.head)} into ${promptName(pr.base)}, commit ${sha}) is ready for testing`;
    const extra = pr.url ? `${ready}: ${promptName(pr.url)}` : `${ready}.`;
    await launchTaskAgent({
      task: { id: taskId, source: SOURCE_DESKTOP },
      choose: profileWithId(profileId),
      purpose: 'qa',
      extra,
      autoApprove: true,
      asked: false,
      commit: sha,
    });
    report(null);
    toast.dismiss(failure);
    toast.success(`QA agent started for ${taskKey} (pull request #${pr.number})`);
  } catch (e) {
    latestStarts.delete(request);
    const reason = sentenceOf(e);
    const isUnavailable = reason === AGENT_UNAVAILABLE;
    report(isUnavailable ? 'The QA Agent profile is inactive or has no CLI.' : reason);
    const why = isUnavailable ? 'its agent is not available.' : reason;
    const news = `${sha}: ${why}`;
    if (lastTold.get(taskId) === news) return;
    lastTold.set(taskId, news);
    toast.error(`QA for ${taskKey} not started: ${why}`, { id: failure, ...UNTIL_DISMISSED });
  }
}

export function useQaAutoStart(): void {
  useEffect(
    () =>
      window.qv?.qa.onStart(request => {
        void startOnce(taskStartKey({ id: request.taskId, source: SOURCE_DESKTOP }), () => startQa(request));
      }),
    [],
  );
}
