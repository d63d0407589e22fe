// Has the workbench start the QA agent on each pull request whose newest commit has not been tested on this machine.
// A commit counts as tested only once the page has confirmed the start.
import { sentenceOf } from '../../contract/channel.js';
import type { Handlers, Push } from '../../contract/channels.js';
import { SOURCE_DESKTOP, type ApiRequest, type ApiResult } from '../../contract/data.js';
import type { QaLaunchReport, QaStartRequest, QaStatus } from '../../contract/qa.js';
import type { TaskIdentity } from '../../contract/task.js';
import type { PullRequestView } from '../../contract/taskgit.js';
import { isRecord, listOf, numberOf, recordOf, textOf } from '../../contract/values.js';
import { fetchOrigin } from '../git/fetch.js';
import { originRef } from '../git/refs.js';
import { run } from '../git/run.js';
import { usableKey } from '../git/task/naming.js';
import { taskGitState } from '../git/task/state.js';
import type { Settings } from '../settings.js';

const FIRST_TICK_MS = 30_000;
const TICK_MS = 180_000;
/** A start that failed is sent again after this long. One that has to wait is not reported, and each check sends it again. */
const RETRY_MS = 900_000;
const MAX_RUNS_REMEMBERED = 500;
const QA_RUNS_STARTED_MAX = 20;
const QA_KIND = 'qa_agent';
/** This setting holds who has turned the runner on; null when nobody knew. */
const OWNER_KEY = 'qaAutoRunOwner';

interface AgentQueueEntry {
  task: TaskIdentity & { taskId: number; taskKey: string };
  projectKey: string;
  profileId: number;
}

function readQueueEntry(entry: unknown): AgentQueueEntry {
  const { task, profile } = recordOf(entry);
  if (!isRecord(task)) throw new Error('The QA queue holds an entry without its task.');
  const { id, uniq_id, key, title, project_uniq_id } = task;
  return {
    task: { taskId: numberOf(id) ?? 0, taskUniqId: textOf(uniq_id), taskKey: textOf(key), title: textOf(title) },
    projectKey: textOf(project_uniq_id),
    profileId: numberOf(recordOf(profile)['id']) ?? 0,
  };
}

/**
 * The task's open pull request, if its head is our own branch on origin. It may also come from a fork of the user's,
 * and the agent, which approves everything, must not start on a commit that origin does not have.
 */
async function openPullRequest(folder: string, task: TaskIdentity): Promise<{ pr: PullRequestView; sha: string } | null> {
  const state = await taskGitState(folder, task).catch(() => null);
  const pr = state?.repo ? state.pr : null;
  if (pr?.state !== 'OPEN') return null;
  const tip = await run('git', folder, ['rev-parse', '--verify', '--quiet', originRef(pr.head)]);
  return tip.ok && tip.stdout === pr.headSha ? { pr, sha: tip.stdout } : null;
}

export interface QaRunnerOptions {
  settings: Settings;
  /** Asks the desktop server. */
  request: (request: ApiRequest) => Promise<ApiResult>;
  projectFolder: (projectKey: string) => string | null;
  /** Who is signed in; null while nobody knows. */
  person: () => string | null;
  hasWindow: () => boolean;
  push: Push;
  now: () => number;
}

export type QaRunner = ReturnType<typeof createQaRunner>;

export function createQaRunner({ settings, request, projectFolder, person, hasWindow, push, now }: QaRunnerOptions) {
  const status: Omit<QaStatus, 'enabled'> = { lastCheck: null, queued: 0, started: [], error: null };
  /** By task: the start that was sent last and has not been confirmed. */
  const pending = new Map<number, QaStartRequest & { failedAt?: number }>();
  /** As the server last listed it. */
  let queue: AgentQueueEntry[] = [];
  let running = false;

  /** The agents act in the name of whoever is signed in, so they start only for the person who has turned this on. */
  function isEnabled(): boolean {
    const owner = settings.get(OWNER_KEY) ?? null;
    return settings.get('qaAutoRun') === true && (owner === null || owner === person());
  }
  const qaStatus = (): QaStatus => ({ enabled: isEnabled(), ...status });
  /** From task id to the commit that was tested last. Read it at each use: a confirmation may come in the middle of a check. */
  const qaRuns = () => recordOf(settings.get('qaRuns'));

  function isDue(taskId: number, sha: string): boolean {
    const sent = pending.get(taskId);
    const hasJustFailed = sent?.sha === sha && now() - (sent.failedAt ?? -Infinity) < RETRY_MS;
    return !hasJustFailed && qaRuns()[taskId] !== sha;
  }

  async function check(): Promise<void> {
    const answer = await request({
      method: 'GET',
      path: '/agent-board/api/agent-queue',
      source: SOURCE_DESKTOP,
      query: { kind: QA_KIND },
    });
    const listed = answer.ok ? listOf(recordOf(answer.data)['data']) : [];
    status.queued = listed.length;
    status.error = answer.ok ? null : answer.error || 'Could not read the QA queue.';
    if (!answer.ok) return;
    queue = listed.map(readQueueEntry);

    const fetched = new Set<string>();
    for (const { task, projectKey, profileId } of queue) {
      const folder = projectFolder(projectKey);
      if (!folder) continue;
      if (!fetched.has(folder)) await fetchOrigin(folder, ...queue.flatMap(({ task }) => usableKey(task) ?? []));
      fetched.add(folder);
      const found = await openPullRequest(folder, task);
      if (!found || !isDue(task.taskId, found.sha)) continue;
      if (!hasWindow()) throw new Error('Open the Quorvel window so QA agents can start.');
      const start = { taskId: task.taskId, taskKey: task.taskKey, profileId, ...found };
      pending.set(task.taskId, start);
      void push('qa:start', start);
    }
  }

  /** Never fails, and does not wait for a check that is under way. */
  async function runQaCheckNow(): Promise<void> {
    if (running || !isEnabled() || settings.get('signedIn') !== true) return;
    running = true;
    status.lastCheck = new Date(now()).toISOString();
    try {
      await check();
    } catch (error) {
      status.error = sentenceOf(error);
    }
    running = false;
  }

  return {
    qaStatus,
    runQaCheckNow,

    /** Once. The timers run until the app quits. */
    startQaRunner(): void {
      setTimeout(() => void runQaCheckNow(), FIRST_TICK_MS).unref();
      setInterval(() => void runQaCheckNow(), TICK_MS).unref();
    },

    setQaAutoRun(on: boolean): QaStatus {
      settings.set({ qaAutoRun: on, [OWNER_KEY]: person() });
      void runQaCheckNow();
      return qaStatus();
    },

    qaLaunched({ taskId, sha, ok, error }: QaLaunchReport): QaStatus {
      const sent = pending.get(taskId);
      if (sent?.sha !== sha) return qaStatus(); // a late report, of a head that has been replaced
      if (ok) {
        pending.delete(taskId);
        const runs = Object.entries({ ...qaRuns(), [taskId]: sha });
        // Whole numbers as keys are listed in ascending order, so the lowest task ids go. What is queued would be tested again.
        const old = runs.filter(([id]) => !queue.some(({ task }) => task.taskId === Number(id)));
        const forgotten = old.slice(0, Math.max(0, runs.length - MAX_RUNS_REMEMBERED));
        settings.set({ qaRuns: Object.fromEntries(runs.filter(run => !forgotten.includes(run))) });
        const started = { taskId, taskKey: sent.taskKey, pr: sent.pr, at: new Date(now()).toISOString() };
        status.started = [started, ...status.started].slice(0, QA_RUNS_STARTED_MAX);
      } else sent.failedAt = now();
      status.error = ok ? null : error || 'The QA agent could not start.';
      return qaStatus();
    },
  };
}

export const qaHandlers = (runner: QaRunner): Handlers<'qa'> => ({
  'qa:status': runner.qaStatus,
  'qa:set-auto': runner.setQaAutoRun,
  'qa:check-now': () => runner.runQaCheckNow().then(runner.qaStatus),
  'qa:started': runner.qaLaunched,
});
