// Makes the workbench start the QA agent on each pull request whose newest commit has not been tested on this machine. A commit
// counts as tested only once the page has confirmed the start.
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
/** A failed start is tried again after this time. If the start only has to wait, the page reports nothing, and each check asks again. */
const RETRY_MS = 900_000;
const MAX_RUNS_REMEMBERED = 500;
const QA_RUNS_STARTED_MAX = 20;
const QA_KIND = 'qa_agent';
/** The setting for the user who has turned the runner on; null if that was not known. */
const OWNER_KEY = 'qaAutoRunOwner';

interface AgentQueueEntry {
  task: TaskIdentity & { taskId: number; taskKey: string };
  projectKey: string;
  profileId: number;
}

/** Null for an entry without its task. */
function readQueueEntry(entry: unknown): AgentQueueEntry | null {
  const { task, profile } = recordOf(entry);
  if (!isRecord(task)) return null;
  const { id, uniq_id, key, title, project_uniq_id } = task;
  return {
    task: { taskId: numberOf(id) ?? 0, taskUniqId: textOf(uniq_id), taskKey: textOf(key), title: textOf(title) },
    projectKey: textOf(project_uniq_id),
    profileId: numberOf(recordOf(profile)['id']) ?? 0,
  };
}

/**
 * The task's open pull request, if its head is a branch on our origin. It may also come from a fork, and an agent that works
 * without asking must not start on a commit that origin does not have.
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
  /** Sends a request to the desktop server. */
  request: (request: ApiRequest) => Promise<ApiResult>;
  projectFolder: (projectKey: string) => string | null;
  /** The signed-in user; null while that is not known. */
  person: () => string | null;
  hasWindow: () => boolean;
  push: Push;
  now: () => number;
}

export type QaRunner = ReturnType<typeof createQaRunner>;

export function createQaRunner({ settings, request, projectFolder, person, hasWindow, push, now }: QaRunnerOptions) {
  const status: Omit<QaStatus, 'enabled'> = { lastCheck: null, queued: 0, started: [], error: null };
  /** The last start of each task that the page has not confirmed yet, by the task's id, oldest first. */
  const pending = new Map<number, QaStartRequest & { failedAt?: number }>();
  /** The queue as the server last listed it, without the entries that cannot be read. */
  let queue: AgentQueueEntry[] = [];
  const queueError = () => (queue.length < status.queued ? 'The QA queue holds an entry without its task.' : null);
  let running = false;

  /** The agents act in the name of the signed-in user, so they start only for the user who has turned this on. */
  function isEnabled(): boolean {
    const owner = settings.get(OWNER_KEY) ?? null;
    return settings.get('qaAutoRun') === true && (owner === null || owner === person());
  }
  const qaStatus = (): QaStatus => ({ enabled: isEnabled(), ...status });
  /** The commit that was last tested, by the task's id. Read it again at each use, since the page may confirm a start during a check. */
  const qaRuns = () => recordOf(settings.get('qaRuns'));

  function isDue(taskId: number, sha: string): boolean {
    const sent = pending.get(taskId);
    const hasJustFailed = sent?.sha === sha && Math.abs(now() - (sent.failedAt ?? -Infinity)) < RETRY_MS;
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
    if (!answer.ok) throw new Error(answer.error || 'Could not read the QA queue.');
    queue = listed.flatMap(entry => readQueueEntry(entry) ?? []);
    status.error = queueError();
    // The page starts only a few agents at a time, so the tasks that have waited longest are sent first.
    const waiting = [...pending.keys()].toReversed();
    queue.sort((a, b) => waiting.indexOf(b.task.taskId) - waiting.indexOf(a.task.taskId));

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

  /** Never fails. Does nothing while a check is running. */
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

    /** Call this once. The timers run until the app quits. */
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
      if (sent?.sha !== sha) return qaStatus(); // a late report for a commit that is no longer the newest
      if (ok) {
        pending.delete(taskId);
        const runs = Object.entries({ ...qaRuns(), [taskId]: sha });
        // Numeric keys are in ascending order, so the lowest task ids are forgotten, but no queued ones: those would be tested
        // again.
        const old = runs.filter(([id]) => !queue.some(({ task }) => task.taskId === Number(id)));
        const forgotten = old.slice(0, Math.max(0, runs.length - MAX_RUNS_REMEMBERED));
        settings.set({ qaRuns: Object.fromEntries(runs.filter(run => !forgotten.includes(run))) });
        const started = { taskId, taskKey: sent.taskKey, pr: sent.pr, at: new Date(now()).toISOString() };
        status.started = [started, ...status.started].slice(0, QA_RUNS_STARTED_MAX);
      } else sent.failedAt = now();
      status.error = ok ? queueError() : error || 'The QA agent could not start.';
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
