// Reads automations and their runs from the page and from the settings file, which users may edit.
import type { AgentWith } from '../../contract/agent-tools.js';
import { fieldProblems, scheduleProblem } from '../../contract/automation-problems.js';
import { DEFAULT_AUTOMATION_LIMITS as LIMITS, ID_PATTERN } from '../../contract/automations.js';
import type {
  Automation,
  AutomationFields,
  AutomationLimits,
  AutomationRun,
  AutomationSchedule,
} from '../../contract/automations.js';
import type { ChatModel, ChatModelLists } from '../../contract/chat.js';
import { isSource } from '../../contract/data.js';
import { cut } from '../../contract/text.js';
import { CLAUDE_MODELS, MODEL_PATTERN } from '../../contract/tools.js';
import { listOf, numberOf, recordOf, textOf } from '../../contract/values.js';

export const PROJECT_NAME_MAX_CHARS = 200;
const MODEL_LABEL_MAX_CHARS = 120;

/** The runs of each automation, newest first, by the automation's id. */
export type RunHistory = Record<string, AutomationRun[]>;

/** Takes the fields of each kind of schedule, and no others. */
const SCHEDULES: Record<AutomationSchedule['kind'], (given: Record<string, unknown>) => AutomationSchedule> = {
  daily: ({ time }) => ({ kind: 'daily', time: textOf(time) }),
  weekdays: ({ time }) => ({ kind: 'weekdays', time: textOf(time) }),
  interval: ({ hours }) => ({ kind: 'interval', hours: Number(hours) }),
};

/** Fails with a sentence for the user. */
function validSchedule(schedule: unknown): AutomationSchedule {
  // The check comes first because the table has a function only for the known kinds, and these
  // judge nothing themselves.
  const problem = scheduleProblem(schedule, LIMITS);
  if (problem) throw new Error(problem);
  const given = recordOf(schedule);
  return SCHEDULES[given['kind'] as AutomationSchedule['kind']](given);
}

/**
 * Shared by drafts from the page and entries of the settings file. It tidies values but never
 * fails: `validAutomation` judges the result, while `readAutomations` has sorted out bad entries
 * beforehand. The schedule is left to the callers, since reading it can fail.
 */
function fieldsOf(input: Record<string, unknown>): Omit<AutomationFields, 'schedule'> {
  const projectKey = textOf(input['projectKey']);
  const template = textOf(input['template']);
  const source = input['projectSource'];
  // A project name of spaces only falls back to the project's key, and an empty model becomes
  // null. `runWithoutAsking` takes nothing but a real `true`; the text 'true' in an edited
  // settings file leaves it off.
  return {
    name: textOf(input['name']).trim(),
    prompt: textOf(input['prompt']).trim(),
    toolId: textOf(input['toolId']),
    projectKey,
    projectName: cut(textOf(input['projectName']).trim() || projectKey, PROJECT_NAME_MAX_CHARS),
    projectSource: isSource(source) ? source : null,
    template: ID_PATTERN.test(template) ? template : null,
    model: textOf(input['model']).trim() || null,
    runWithoutAsking: input['runWithoutAsking'] === true,
  };
}

/** Fails with a sentence for the user. */
export function validAutomation(draft: unknown, limits: AutomationLimits, folders: Record<string, string>): AutomationFields {
  // Tidied before the check, so instructions made of spaces count as empty.
  const fields = fieldsOf(recordOf(draft));
  const { name, prompt, tool, project, model } = fieldProblems(fields, limits, folders);
  // Only the first problem is reported, in this order; one in the schedule comes up when these
  // fields are fine.
  const problem = name ?? prompt ?? tool ?? project ?? model;
  if (problem) throw new Error(problem);
  return { ...fields, schedule: validSchedule(recordOf(draft)['schedule']) };
}

/**
 * Uses the same schedule check and limits as `validSchedule`, which therefore cannot fail after
 * this filter; otherwise one damaged entry would make the whole list unreadable. The model has to
 * fit only the pattern, so an automation stays when its tool no longer lists that model. Whether
 * the project has a linked folder is not asked here either.
 */
const storedAutomationOk = ({ id, projectKey, name, prompt, toolId, model, schedule }: Record<string, unknown>): boolean =>
  ID_PATTERN.test(textOf(id)) &&
  ID_PATTERN.test(textOf(projectKey)) &&
  typeof name === 'string' &&
  typeof prompt === 'string' &&
  LIMITS.tools.includes(textOf(toolId)) &&
  (model === undefined || model === null || MODEL_PATTERN.test(textOf(model))) &&
  scheduleProblem(schedule, LIMITS) === null;

/** Leaves out entries that cannot be scheduled. One without a start time counts from `now`. */
export const readAutomations = (stored: unknown, now: number): Automation[] =>
  listOf(stored)
    .map(recordOf)
    .filter(storedAutomationOk)
    .map(entry => ({
      id: textOf(entry['id']),
      ...fieldsOf(entry),
      schedule: validSchedule(entry['schedule']),
      enabled: entry['enabled'] === true,
      createdAt: numberOf(entry['createdAt']) ?? now,
      updatedAt: numberOf(entry['updatedAt']) ?? now,
      armedAt: numberOf(entry['armedAt']) ?? now,
      lastSlotAt: numberOf(entry['lastSlotAt']),
      owner: textOf(entry['owner']) || null,
    }));

/**
 * Looks at the id and the status only; the other fields are taken as stored.
 */
function isRun(value: unknown): value is AutomationRun {
  const { id, status } = recordOf(value);
  return typeof id === 'string' && typeof status === 'string';
}

/**
 * For example, `{ a: 'x', b: [null, run] }` becomes `{ b: [run] }`. An automation whose runs are
 * all damaged keeps an empty list.
 */
export const readRuns = (stored: unknown): RunHistory =>
  Object.fromEntries(
    Object.entries(recordOf(stored))
      .filter(([, runs]) => Array.isArray(runs))
      .map(([id, runs]) => [id, listOf(runs).filter(isRun)]),
  );

/**
 * Puts a new run in front and drops the oldest beyond `maxRuns`. It does not look for a run with
 * the same id, so it cannot serve to update one.
 */
export const withRun = (history: RunHistory, run: AutomationRun): RunHistory => ({
  ...history,
  [run.automationId]: [run, ...(history[run.automationId] ?? [])].slice(0, LIMITS.maxRuns),
});

const usableModels = (models: ChatModel[] = []): ChatModel[] =>
  models
    .filter(({ value }) => MODEL_PATTERN.test(value))
    .map(({ value, label }) => ({ value, label: cut(label || value, MODEL_LABEL_MAX_CHARS) }));

/** The models that an automation can use, by tool. Cursor Agent always uses its own default. */
export function knownModels(listModels?: () => ChatModelLists): AutomationLimits['models'] {
  // Also the answer when listing fails, so Claude's models stay available then.
  const builtIn: Record<AgentWith<'promptArg'>, ChatModel[]> = {
    claude: [...CLAUDE_MODELS],
    codex: [],
    opencode: [],
    cursor: [],
  };
  try {
    // Without `listModels`, or without a list for a tool, that tool gets no models.
    const listed = listModels?.();
    return { ...builtIn, codex: usableModels(listed?.codex), opencode: usableModels(listed?.acp.opencode) };
  } catch {
    return builtIn;
  }
}
