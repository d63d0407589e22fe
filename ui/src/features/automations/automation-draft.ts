// An automation while it is being edited.
import { countProblem, fieldProblems, scheduleProblem } from '#contract/automation-problems.js';
import type { AutomationDraft, AutomationLimits, AutomationSchedule } from '#contract/automations.js';
import type { ProjectSummary } from '../../api/projects.js';
import type { AutomationTemplate } from './templates.js';

const DEFAULT_TIME = '09:00';
const DEFAULT_HOURS = 4;

/** The linked code folders, by the projects' uniq ids. */
export type LinkedFolders = Record<string, string>;

export function newAutomationDraft(
  template: AutomationTemplate | null,
  current: ProjectSummary | null,
  folders: LinkedFolders,
): AutomationDraft {
  const project = current && folders[current.uniqId] ? current : null;
  return {
    name: template?.name ?? '',
    schedule: template?.schedule ?? { kind: 'weekdays', time: DEFAULT_TIME },
    projectKey: project?.uniqId ?? '',
    projectName: project?.name ?? '',
    projectSource: project?.source ?? null,
    toolId: 'claude',
    prompt: template?.steps.join('\n') ?? '',
    template: template?.id ?? null,
    model: null,
    runWithoutAsking: false,
  };
}

/** Keeps the time or the hours if the new kind has them, too. */
export function withKind(schedule: AutomationSchedule, kind: AutomationSchedule['kind']): AutomationSchedule {
  if (kind === 'interval') return { kind, hours: schedule.kind === 'interval' ? schedule.hours : DEFAULT_HOURS };
  return { kind, time: schedule.kind === 'interval' ? DEFAULT_TIME : schedule.time };
}

/** The first problem of a draft, or null. `count` is the number of saved automations. */
export function automationFormError(
  draft: AutomationDraft,
  limits: AutomationLimits,
  { count, folders }: { count: number; folders: LinkedFolders },
): string | null {
  const { name, prompt, tool, model, project } = fieldProblems(draft, limits, folders);
  const tooMany = draft.id ? null : countProblem(count, limits);
  return name ?? prompt ?? tool ?? model ?? project ?? scheduleProblem(draft.schedule, limits) ?? tooMany;
}
