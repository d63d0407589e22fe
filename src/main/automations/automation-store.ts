// The automations and their runs in the settings. Every change is pushed to the page, so that it shows what the scheduler uses.
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { countProblem } from '../../contract/automation-problems.js';
import { DEFAULT_AUTOMATION_LIMITS } from '../../contract/automations.js';
import type { Automation, AutomationDraft, AutomationRun, AutomationState } from '../../contract/automations.js';
import type { Push } from '../../contract/channels.js';
import type { ChatModelLists } from '../../contract/chat.js';
import { recordOf } from '../../contract/values.js';
import type { Settings } from '../settings.js';
import { knownModels, readAutomations, readRuns, validAutomation, withRun, type RunHistory } from './records.js';
import { nextRunAt } from './slots.js';

const AUTOMATIONS_KEY = 'automations';
const RUNS_KEY = 'automationRuns';

export interface StoreOptions {
  settings: Settings;
  push: Push;
  now: () => number;
  /** The linked code folders, by the project's uniq id. */
  projectFolders: () => Record<string, string>;
  listModels?: () => ChatModelLists;
  /** The signed-in user, as the owner of an automation; null while that is not known. */
  person: () => string | null;
}

/** The scheduler ignores all slots up to this moment. */
export const armed = (now: number) => ({ armedAt: now, lastSlotAt: null });

export function createAutomationStore({ settings, push, now, projectFolders, listModels, person }: StoreOptions) {
  const automations = () => readAutomations(settings.get(AUTOMATIONS_KEY), now());
  const runs = () => readRuns(settings.get(RUNS_KEY));
  const limits = () => ({ ...DEFAULT_AUTOMATION_LIMITS, models: knownModels(listModels) });

  // Agents act in the name of the signed-in user, so an automation is paused for everybody but its owner.
  const isActive = ({ enabled, owner }: Automation) => enabled && (owner === null || owner === person());
  const asSeen = (automation: Automation): Automation => ({ ...automation, enabled: isActive(automation) });

  const automationState = (): AutomationState => ({
    automations: automations()
      .map(asSeen)
      .map(automation => ({ ...automation, nextRunAt: nextRunAt(automation, now()) })),
    runs: runs(),
    now: now(),
    limits: limits(),
  });

  function write(list: Automation[], history: RunHistory): AutomationState {
    settings.set({ [AUTOMATIONS_KEY]: list, [RUNS_KEY]: history });
    const state = automationState();
    void push('automations:changed', state);
    return state;
  }

  function existing(id: unknown): Automation {
    const automation = automations().find(each => each.id === id);
    if (!automation) throw new Error('That automation no longer exists.');
    return automation;
  }

  /** The user who changes an automation becomes its owner. */
  function change(id: string, patch: Partial<Automation>): AutomationState {
    const changed = automations().map(each => (each.id === id ? { ...asSeen(each), owner: person(), ...patch } : each));
    return write(changed, runs());
  }

  return {
    activeAutomations: () => automations().filter(isActive),
    runs,
    automationState,
    existing,
    change,

    saveAutomation(draft: AutomationDraft): AutomationState {
      const fields = validAutomation(draft, limits(), projectFolders());
      const { id } = recordOf(draft);
      const time = now();
      if (id) {
        const stored = existing(id);
        const keepsSchedule = isDeepStrictEqual(stored.schedule, fields.schedule);
        return change(stored.id, { ...fields, updatedAt: time, ...(!keepsSchedule && armed(time)) });
      }
      const problem = countProblem(automations().length, DEFAULT_AUTOMATION_LIMITS);
      if (problem) throw new Error(problem);
      const dates = { createdAt: time, updatedAt: time, ...armed(time) };
      const made = { id: randomUUID(), ...fields, enabled: true, ...dates, owner: person() };
      return write([...automations(), made], runs());
    },

    setAutomationEnabled: (id: string, enabled: boolean): AutomationState =>
      change(id, { enabled, updatedAt: now(), ...(enabled && armed(now())) }),

    deleteAutomation(id: string): AutomationState {
      const { [id]: _, ...history } = runs();
      const others = automations().filter(each => each.id !== id);
      return write(others, history);
    },

    addRun: (run: AutomationRun): void => void write(automations(), withRun(runs(), run)),

    /** Passes every run to the function, and returns the runs that it has changed. Without a change, nothing is written. */
    changeRuns(next: (run: AutomationRun) => AutomationRun): AutomationRun[] {
      const before = runs();
      const history = Object.fromEntries(Object.entries(before).map(([id, list]) => [id, list.map(next)]));
      const old = Object.values(before).flat();
      const changed = Object.values(history)
        .flat()
        .filter((run, i) => !isDeepStrictEqual(run, old[i]));
      if (changed.length > 0) write(automations(), history);
      return changed;
    },
  };
}
