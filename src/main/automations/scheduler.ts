// Starts the automations that are due. It starts no process itself: the page opens a terminal for each run, and reports back.
import { randomUUID } from 'node:crypto';
import { isLiveRun } from '../../contract/automations.js';
import type { Automation, AutomationRun, AutomationState, RunNowResult, RunReport } from '../../contract/automations.js';
import { realPath } from '../../system/real-path.js';
import type { ProjectFolders } from '../project-folders.js';
import { armed, createAutomationStore, type StoreOptions } from './automation-store.js';
import { trustAutomationFolder } from './folder-trust.js';
import { ended, failedWhenOverdue, interrupted, reported } from './run-changes.js';
import { runPrompt } from './run-prompt.js';
import { causeOf, dueSlots, isAheadOfClock, type RunCause } from './slots.js';

const TICK_MS = 30_000;
const FIRST_TICK_MS = 15_000;
const WINDOW_CLOSED = 'The app window was closed.';

export interface SchedulerOptions extends StoreOptions {
  resolveProjectFolder: ProjectFolders['resolveProjectFolder'];
  hasWindow: () => boolean;
  /** The app's own environment, not a copy: changes of the time zone take effect through it. */
  env: NodeJS.ProcessEnv;
  /** The environment of agent tools: it may name the folder in which they store the trusted folders. */
  agentEnv: NodeJS.ProcessEnv;
  home: string;
}

export type Scheduler = ReturnType<typeof createScheduler>;

export function createScheduler(options: SchedulerOptions) {
  const { push, now, projectFolders, resolveProjectFolder, hasWindow, env, agentEnv, home } = options;
  const store = createAutomationStore(options);
  let timers: NodeJS.Timeout[] = [];
  /** Until the page can open runs, none is started: it would fail, and its slot would be lost. */
  let pageListens = false;

  const linkedFolder = ({ projectKey }: Automation) => new Map(Object.entries(projectFolders())).get(projectKey);

  function changeRun(id: string, next: (run: AutomationRun) => AutomationRun): AutomationRun | null {
    return store.changeRuns(run => (run.id === id ? next(run) : run))[0] ?? null;
  }

  async function trustThenOpen(automation: Automation, run: AutomationRun, cwd: string): Promise<void> {
    const { id, name, toolId, projectKey, projectName, model, runWithoutAsking } = automation;
    await trustAutomationFolder({ toolId, folder: cwd, linkedFolder: linkedFolder(automation), env: agentEnv, home });
    if (!hasWindow()) {
      changeRun(run.id, stored => (stored.status === 'starting' ? ended(stored, 'failed', WINDOW_CLOSED, now()) : stored));
      return;
    }
    const facts = { id, name, toolId, projectKey, projectName, model, runWithoutAsking };
    await push('automations:fire', { run, automation: facts, cwd, prompt: runPrompt(automation, run) });
  }

  /** Starts a run, and records it. A run that cannot start is also recorded, with the reason as its note. */
  async function fire(automation: Automation, cause: RunCause): Promise<AutomationRun> {
    const { folder, missing } = await resolveProjectFolder(automation.projectKey);
    store.existing(automation.id); // git may have taken seconds, in which the user has deleted it
    // Nothing may wait from here until the run is stored, or two starts at the same time would both find no other run.
    const run: AutomationRun = {
      id: randomUUID(),
      automationId: automation.id,
      ...cause,
      startedAt: now(),
      endedAt: null,
      toolId: automation.toolId,
      runWithoutAsking: automation.runWithoutAsking,
      tabId: null,
      cwd: folder ? realPath(folder) : null, // the agent's session will have this path
      sessionUuid: null,
      status: 'starting',
    };
    function refuse(status: 'skipped' | 'failed', reason: string): AutomationRun {
      const refused = ended(run, status, reason, run.startedAt);
      store.addRun(refused);
      return refused;
    }
    if (store.runs()[automation.id]?.some(isLiveRun)) return refuse('skipped', 'Skipped: the previous run is still going.');
    if (!folder) return refuse('failed', missing ?? `Link a code folder to ${automation.projectName} first.`);
    if (!hasWindow()) return refuse('failed', WINDOW_CLOSED);
    store.addRun(run);
    void trustThenOpen(automation, run, folder);
    return run;
  }

  async function tickOne(automation: Automation): Promise<void> {
    const time = now();
    if (isAheadOfClock(automation, time)) store.change(automation.id, armed(time));
    const due = dueSlots(automation, time);
    if (!due) return;
    // The slot is marked first, so that it is handled only once, even if the start fails.
    store.change(automation.id, { lastSlotAt: due.latest });
    await fire(automation, causeOf(due, time));
  }

  /** Does nothing without a page. Slots that become due meanwhile are handled when there is one again. */
  function tick(): void {
    // Node.js reads the system's time zone again only when this variable is changed. If the user has set it, it stays.
    if (env['TZ'] === undefined) delete env['TZ'];
    if (!hasWindow() || !pageListens) return;
    store.changeRuns(run => failedWhenOverdue(run, now()));
    for (const automation of store.activeAutomations()) {
      tickOne(automation).catch(e => console.error(`Automation ${automation.id} could not be scheduled:`, e));
    }
  }

  return {
    automationState: store.automationState,
    /** The page calls this as soon as it can open runs. */
    pageLoaded(): AutomationState {
      pageListens = true;
      return store.automationState();
    },
    saveAutomation: store.saveAutomation,
    setAutomationEnabled: store.setAutomationEnabled,
    deleteAutomation: store.deleteAutomation,

    async runAutomationNow(id: string): Promise<RunNowResult> {
      const run = await fire(store.existing(id), { trigger: 'manual', slotAt: null, note: null });
      const ok = run.status === 'starting';
      return { ok, note: ok ? null : run.note, state: store.automationState() };
    },

    /** Null when the report changes nothing. */
    reportRun: (id: string, report: RunReport) => changeRun(id, run => reported(run, report, now())),

    /** Terminals end with their page, so their runs have ended. */
    pageEnded(): void {
      pageListens = false;
      store.changeRuns(run => (run.tabId ? interrupted(run, now()) : run));
    },

    startAutomations(): void {
      if (timers.length > 0) return;
      store.changeRuns(run => interrupted(run, now()));
      timers = [setTimeout(tick, FIRST_TICK_MS), setInterval(tick, TICK_MS)];
    },

    stopAutomations(): void {
      for (const timer of timers) clearTimeout(timer);
      timers = [];
    },
  };
}
